// `kovowenlo list` and `kovowenlo show`.
#pragma once
#include <cstdio>
#include <string>

#include "base/context.h"
#include "sdk/models.h"

namespace cli {

base::Result<> ListEndpoint(base::Context& ctx, const std::string& prefix);  // of the names; empty: all
base::Result<> ShowEndpoint(base::Context& ctx, const std::string& model, bool verbose);
void showInfo(const sdk::ShowResponse& model, bool verbose, std::FILE* to);

}  // namespace cli
