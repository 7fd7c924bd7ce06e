// A keychain in memory, so that no test touches the person's.
#pragma once
#include <map>
#include <memory>
#include <string>

#include "platform/keychain.h"

namespace test {

struct Secrets {
    std::map<std::string, std::string> ByAccount;
    bool Locked = false;
    bool ReadOnly = false;
};

// Over secrets that outlive it. Without any, it is a system that has no keychain.
class Keychain : public platform::Keychain {
public:
    explicit Keychain(Secrets* secrets = nullptr) : secrets(secrets) {}

    std::string Name() const override { return "the test's keychain"; }
    bool Available(base::Context&) override { return secrets != nullptr; }

    base::Result<std::optional<std::string>> Find(base::Context&, const platform::KeychainItem& item) override {
        if (secrets->Locked) return base::Error("locked");
        if (!secrets->ByAccount.contains(item.Account)) return std::nullopt;
        return secrets->ByAccount.at(item.Account);
    }
    base::Result<> Store(base::Context&, const platform::KeychainItem& item,
                         const std::string& secret) override {
        if (secrets->ReadOnly) return base::Error("read-only");
        secrets->ByAccount[item.Account] = secret;
        return {};
    }
    base::Result<> Remove(base::Context&, const platform::KeychainItem& item) override {
        secrets->ByAccount.erase(item.Account);
        return {};
    }

private:
    Secrets* const secrets;
};

}  // namespace test
