// `kovowenlo update`: only the desktop application installs updates; this asks it to.
#pragma once
#include <functional>
#include <string>

#include "base/context.h"
#include "internal/updatecheck/updatecheck.h"

namespace cli {

std::string updateDescription();

// Tells every outcome in words, so that nothing is left to report.
void Update(base::Context& ctx, bool checkOnly);

// The application that holds the program at `path`; empty when none does.
std::string appBundleOf(const std::string& path);
std::string updateMessage(const std::string& installed, const base::Result<updatecheck::Newest>& newest);

}  // namespace cli
