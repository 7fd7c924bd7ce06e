// Header fields in their order; names are compared without regard to letter case.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace net {

class Headers {
public:
    Headers() = default;
    Headers(std::initializer_list<std::pair<std::string, std::string>> fields) : fields(fields) {}

    std::string_view Get(std::string_view name) const;  // the first one's value; empty when there is none
    bool Has(std::string_view name) const;
    void Set(std::string_view name, std::string_view value);  // replaces
    void Add(std::string_view name, std::string_view value);
    void Remove(std::string_view name);

    bool empty() const { return fields.empty(); }
    auto begin() const { return fields.begin(); }
    auto end() const { return fields.end(); }

private:
    std::vector<std::pair<std::string, std::string>> fields;
};

// The standard words for a status: "Not Found"; empty for an unknown one.
std::string_view StatusText(int status);
std::string StatusLine(int status);  // "404 Not Found"

}  // namespace net
