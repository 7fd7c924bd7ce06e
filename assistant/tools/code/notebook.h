// A Jupyter notebook, taken apart as far as its cells. Everything else stays as it was written.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace tools {

class Notebook {
public:
    // `path` names it in errors.
    static base::Result<Notebook> Parse(const std::string& path, std::string_view text);
    base::Result<std::string> Text() const;

    std::size_t Count() const { return cells.size(); }
    void Delete(std::size_t index);
    void Insert(std::size_t index, std::string_view source, std::string_view type);
    // An empty type: the one it has. A code cell loses its outputs, which belong to the old source.
    void Replace(std::size_t index, std::string_view source, std::string_view type);

private:
    using members = std::map<std::string, json::Raw>;
    bool wantsIds() const;

    members top;
    std::vector<std::optional<members>> cells;
};

}  // namespace tools
