// The application's bundle, the folder KovoWenlo.app: where it is, and what only the system can do with one.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"

namespace updater {

inline constexpr std::string_view BundleName = "KovoWenlo.app";
inline constexpr std::string_view BundleIdentifier = "ai.orvanta.kovowenlo";
inline const std::string SystemWidePath = "/Applications/KovoWenlo.app";

// The bundle that `program` runs from; empty when there is none. The build lays its output out like a bundle,
// but without a property list: that is none either.
std::string BundleOf(const std::string& program, const std::string& installed = SystemWidePath);
std::string ProgramOf(const std::string& bundle);
std::string PropertyListOf(const std::string& bundle);
std::string BundleShortVersion(const std::string& bundle);  // empty when it can't be read

std::string SystemDescription();  // "Linux/6.1.0"

// Why an administrator is asked.
struct Purpose {
    std::string_view Prompt, Right;
};
inline constexpr Purpose ToInstall{
    "KovoWenlo needs additional permission to move or update itself as a system-wide Application",
    "systemApplication",
};
inline constexpr base::ErrorKind ErrNotAuthorized{"no administrator agreed"};

// Asks once, then runs the commands with an administrator's rights, until one fails.
using Command = std::vector<std::string>;
base::Result<> RunWithAuthorization(base::Context& ctx, Purpose purpose, const std::vector<Command>& commands);

// The rest is filled in by linux/ and mac/.

base::Result<> RunScriptWithAuthorization(base::Context& ctx, Purpose purpose, const std::string& script);
// Lets this user replace the system-wide bundle.
base::Result<> ChownWithAuthorization(base::Context& ctx, const std::string& user);

// Whether `bundle` is whole, and signed by whoever signed the `running` one.
base::Result<> VerifyExtractedBundle(const std::string& bundle, const std::string& running);

base::Result<> Exchange(const std::string& one, const std::string& other);  // of their names, in one step
base::Result<std::string> UserCacheFolder();

}  // namespace updater
