// Patterns for paths, as the model writes them: "*.go", "src/**/*_test.go".
#pragma once
#include <memory>
#include <string_view>

namespace re2 {
class RE2;
}

namespace tools {

// "{a,b}" is either. "*", "?" and "[a-z]" stay within one element, and match the whole path or its last
// element. A pattern with "**" spans elements, must match the whole path and knows no classes. A malformed one
// matches nothing.
class Glob {
public:
    explicit Glob(std::string_view pattern);
    bool IsValid() const { return expression != nullptr; }
    bool Matches(std::string_view path) const;

private:
    std::shared_ptr<const re2::RE2> expression;  // null: malformed
};

}  // namespace tools
