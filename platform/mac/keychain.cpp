/*
 * Keeps secrets as generic passwords in the macOS Keychain by running the security tool. Finding
 * and removing name the item in the arguments, while storing feeds a whole command through
 * standard input, which keeps the secret off the command line.
 */
#include "platform/keychain.h"

#include <fmt/format.h>

#include "base/process/process.h"
#include "base/random.h"
#include "base/text.h"

namespace platform {
namespace {

constexpr int statusNotFound = 44;

base::Result<base::ProcessResult> ask(base::Context& ctx, const char* command, const KeychainItem& item,
                                      std::vector<std::string> more = {}) {
    more.insert(more.begin(), {"security", command, "-s", item.Service, "-a", item.Account});
    return base::Run(ctx, {.Arguments = std::move(more)});
}

base::Result<> check(const base::ProcessResult& result) {
    if (result.Status == 0) return {};
    return base::Error(std::string(text::Trim(result.Errors)));
}

class macKeychain : public Keychain {
public:
    std::string Name() const override { return "the macOS Keychain"; }
    bool Available(base::Context&) override { return base::FindProgram("security").has_value(); }

    base::Result<std::optional<std::string>> Find(base::Context& ctx, const KeychainItem& item) override {
        const auto found = TRY(ask(ctx, "find-generic-password", item, {"-w"}));
        // Has to come before check, which would make an error of a missing item.
        if (found.Status == statusNotFound) return std::nullopt;
        TRY(check(found));
        return std::string(text::Trim(found.Output));
    }

    base::Result<> Store(base::Context& ctx, const KeychainItem& item, const std::string& secret) override {
        // The tool reads one command a line, so the names are quoted and the line break ends the
        // command. -U replaces an item that is already there. -X takes the secret as hex digits,
        // so that none of its bytes can break up the line: "key" becomes 6B6579.
        const auto line = fmt::format("add-generic-password -s {} -a {} -U -X {}\n", text::Quote(item.Service),
                                      text::Quote(item.Account), text::Upper(base::Hex(secret)));
        return check(TRY(base::Run(ctx, {.Arguments = {"security", "-i"}, .Input = line})));
    }

    base::Result<> Remove(base::Context& ctx, const KeychainItem& item) override {
        return check(TRY(ask(ctx, "delete-generic-password", item)));
    }
};

}  // namespace

std::unique_ptr<Keychain> SystemKeychain() { return std::make_unique<macKeychain>(); }

}  // namespace platform
