// An update's archive: a ZIP file with one bundle in it, and a stranger's until its signature is checked.
#pragma once
#include <string>

#include "base/context.h"

namespace updater {

// Makes the folder `bundle` of what the archive holds in KovoWenlo.app. Nothing is written outside it, and no
// link leads out of it. After a failure a part of it may be there.
base::Result<> Unpack(base::Context& ctx, const std::string& archive, const std::string& bundle);

// Unpacks it on trial, and checks its signature against the `running` bundle's, and its version (empty: any).
base::Result<> VerifyBundleZip(base::Context& ctx, const std::string& archive, const std::string& version,
                               const std::string& running);

}  // namespace updater
