// The ZIP archive that a workbook is. Parts that nobody replaces are saved byte for byte.
#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/error.h"

struct zip;

namespace xlsx {

class Package {
public:
    Package() = default;  // without parts
    static base::Result<Package> Open(std::string bytes);

    // Names count from the root, without a first "/".
    bool Has(const std::string& name) const;
    base::Result<std::string> Read(const std::string& name) const;
    void Put(const std::string& name, std::string content) { changes[name] = std::move(content); }
    void Remove(const std::string& name) { changes[name] = std::nullopt; }

    // Of all parts but that one, as the file has them.
    std::uint32_t Checksum(std::string_view except) const;

    base::Result<std::string> Save() const;

private:
    std::shared_ptr<const std::string> bytes;  // the archive reads from them
    std::shared_ptr<zip> archive;
    std::map<std::string, std::optional<std::string>> changes;
};

}  // namespace xlsx
