// The system's store for the person's secrets.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/context.h"

namespace platform {

struct KeychainItem {
    std::string Service, Account;
};

// Any call may wait for the person to unlock the store. A secret is never on a command line.
class Keychain {
public:
    virtual ~Keychain() = default;
    virtual std::string Name() const = 0;  // as the person knows it: "the macOS Keychain"
    virtual bool Available(base::Context& ctx) = 0;
    // None only when the store says that it has no such item. A store that stays locked is an error.
    virtual base::Result<std::optional<std::string>> Find(base::Context& ctx, const KeychainItem& item) = 0;
    virtual base::Result<> Store(base::Context& ctx, const KeychainItem& item, const std::string& secret) = 0;
    virtual base::Result<> Remove(base::Context& ctx, const KeychainItem& item) = 0;
};

std::unique_ptr<Keychain> SystemKeychain();

}  // namespace platform
