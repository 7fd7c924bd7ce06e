/*
 * Keeps secrets in the desktop's keyring by running secret-tool, with each item marked by its
 * service and account. The operations go through ask, which builds the command line, and check,
 * which turns a failing status into an error. A secret goes in through the tool's standard input
 * and comes back through its output.
 */
#include "platform/keychain.h"

#include <fmt/format.h>

#include "base/process/process.h"
#include "base/text.h"

namespace platform {
namespace {

// The command and its options come first and the attributes last: {"lookup"} becomes "secret-tool
// lookup service S account A".
base::Result<base::ProcessResult> ask(base::Context& ctx, std::vector<std::string> command,
                                      const KeychainItem& item, const std::string& input = {}) {
    command.insert(command.begin(), "secret-tool");
    command.insert(command.end(), {"service", item.Service, "account", item.Account});
    return base::Run(ctx, {.Arguments = std::move(command), .Input = input});
}

base::Result<> check(const base::ProcessResult& result) {
    if (result.Status == 0) return {};
    const std::string said(text::Trim(result.Errors));
    // Without a message, the status is all there is to report.
    return base::Error(said.empty() ? fmt::format("secret-tool ended with status {}", result.Status) : said);
}

bool busLists(base::Context& ctx, const std::string& method) {
    const auto names =
        base::Run(ctx, {.Arguments = {"dbus-send", "--session", "--print-reply", "--dest=org.freedesktop.DBus",
                                      "/org/freedesktop/DBus", "org.freedesktop.DBus." + method}});
    // The quotes make sure that it is the whole name and not the beginning of a longer one.
    return names && names->Output.contains("\"org.freedesktop.secrets\"");
}

class desktopKeyring : public Keychain {
public:
    std::string Name() const override { return "the desktop's keyring"; }

    // The tool alone says nothing: servers and containers have it, and nobody who would answer it.
    bool Available(base::Context& ctx) override {
        // A keyring will do that is on the bus now, or that the bus can start when it is needed.
        return base::FindProgram("secret-tool") &&
               (busLists(ctx, "ListNames") || busLists(ctx, "ListActivatableNames"));
    }

    base::Result<std::optional<std::string>> Find(base::Context& ctx, const KeychainItem& item) override {
        const auto found = TRY(ask(ctx, {"lookup"}, item));
        // Only status 1 without a message may mean that there is no such item. Of the rest, check
        // sorts out the failures, and what remains is a secret, returned untrimmed because blanks
        // may belong to it.
        if (found.Status != 1 || !text::Trim(found.Errors).empty()) {
            TRY(check(found));
            return found.Output;
        }
        // It is just as silent when the keyring stayed locked. A search lists locked items too.
        const auto listed = TRY(ask(ctx, {"search"}, item));
        TRY(check(listed));
        // The search lists what the lookup did not give, so the item exists but cannot be read.
        if (!text::Trim(listed.Output).empty()) return base::Error("the keyring is locked");
        return std::nullopt;
    }

    base::Result<> Store(base::Context& ctx, const KeychainItem& item, const std::string& secret) override {
        return check(TRY(ask(ctx, {"store", "--label=" + item.Service}, item, secret)));
    }

    base::Result<> Remove(base::Context& ctx, const KeychainItem& item) override {
        return check(TRY(ask(ctx, {"clear"}, item)));
    }
};

}  // namespace

std::unique_ptr<Keychain> SystemKeychain() { return std::make_unique<desktopKeyring>(); }

}  // namespace platform
