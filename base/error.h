// Errors as values: Error, Result and TRY. Every function that can fail returns a Result.
#pragma once
#include <any>
#include <expected>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace base {

// A particular failure that callers test for with Error::Is. Defined once, at namespace scope:
//   inline constexpr base::ErrorKind ErrModelRequired{"model is required"};
struct ErrorKind {
    std::string_view Text;
    ErrorKind(const ErrorKind&) = delete;  // the object itself is the identity
    constexpr explicit ErrorKind(std::string_view text) : Text(text) {}
};

// Why something failed: a text for people, the kinds it is of, and perhaps data. Cheap to copy.
class [[nodiscard]] Error {
public:
    explicit Error(std::string text);
    Error(const ErrorKind& kind);  // NOLINT: `return ErrModelRequired;` should read like that
    Error(const ErrorKind& kind, std::string text);

    // An error that carries data, found again with As<Data>(). Its text is data.Text().
    template <typename Data>
    static Error Of(Data data) {
        auto text = data.Text();
        return Error(std::move(text), std::any(std::move(data)));
    }

    // The error of a failed system call: "open /x: no such file or directory". ENOENT, EEXIST and EACCES
    // are of the kinds ErrNotExist, ErrExist and ErrPermission.
    static Error System(std::string_view step, int number);

    // Several failures as one: a line for each, kinds and data stay to be found. There must be one at least.
    static Error Join(const std::vector<Error>& errors);

    // The same failure, told by the step that met it: "read settings: no such file".
    Error Wrap(std::string_view step) const;
    // The same failure with another text; kinds and data stay to be found.
    Error WithText(std::string text) const;
    // The same failure, of one more kind.
    Error WithKind(const ErrorKind& kind) const;

    const std::string& Text() const;
    bool Is(const ErrorKind& kind) const;
    template <typename Data>
    const Data* As() const {
        for (auto* at = self.get(); at; at = at->Cause.get())
            if (auto* data = std::any_cast<Data>(&at->Data)) return data;
        return nullptr;
    }

private:
    struct node {
        std::string Text;
        const ErrorKind* Kind = nullptr;
        std::any Data{};
        std::shared_ptr<const node> Cause{};
    };
    Error(std::string text, std::any data);
    explicit Error(std::shared_ptr<const node> self) : self(std::move(self)) {}

    std::shared_ptr<const node> self;
};

inline constexpr ErrorKind ErrNotExist{"no such file or directory"};
inline constexpr ErrorKind ErrExist{"file exists"};
inline constexpr ErrorKind ErrPermission{"permission denied"};

// A value, or the Error that kept it from being made. `return Error(...)` and `return value` both work.
template <typename T = void>
class [[nodiscard]] Result : public std::expected<T, Error> {
public:
    using std::expected<T, Error>::expected;
    Result(Error error) : std::expected<T, Error>(std::unexpect, std::move(error)) {}  // NOLINT
    Result(const ErrorKind& kind) : Result(Error(kind)) {}                             // NOLINT
};

namespace internal {
inline Error failed(Error error) { return error; }
inline Error failed(const Error& error, std::string_view step) { return error.Wrap(step); }
template <typename T>
T take(Result<T>& result) {
    if constexpr (!std::is_void_v<T>) return *std::move(result);
}
}  // namespace internal

}  // namespace base

// The value of a Result; on failure leaves the function with its error, told by `step` when one is given:
//   auto text = TRY(files::Read(path), "read settings");
#define TRY(expression, ...)                                                                         \
    ({                                                                                               \
        auto tryResult = (expression);                                                               \
        if (!tryResult) [[unlikely]]                                                                 \
            return ::base::internal::failed(std::move(tryResult).error() __VA_OPT__(, __VA_ARGS__)); \
        ::base::internal::take(tryResult);                                                           \
    })
