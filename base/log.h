// The process's log: base::log::Info("config changed", {{"retired", count}, {"error", error}}).
#pragma once
#include <concepts>
#include <functional>
#include <initializer_list>
#include <memory>
#include <source_location>
#include <string>
#include <string_view>

#include "base/error.h"

namespace base::log {

// Numbers between the names are levels too; a smaller one lets more through.
enum Level : int { LevelDebug = -4, LevelInfo = 0, LevelWarn = 4, LevelError = 8 };

struct Attribute {
    std::string_view Key;
    std::string Value;

    Attribute(std::string_view key, std::string_view value) : Key(key), Value(value) {}
    Attribute(std::string_view key, const char* value) : Key(key), Value(value) {}
    Attribute(std::string_view key, const std::string& value) : Key(key), Value(value) {}
    Attribute(std::string_view key, const Error& error) : Key(key), Value(error.Text()) {}
    Attribute(std::string_view key, bool value) : Key(key), Value(value ? "true" : "false") {}
    template <typename Number>
    requires std::integral<Number> || std::floating_point<Number> Attribute(std::string_view key, Number value)
        : Key(key), Value(std::to_string(value)) {}
};
using Attributes = std::initializer_list<Attribute>;

// A message that remembers where it was written.
struct Message {
    std::string_view Text;
    std::source_location Where;
    template <typename T>
    requires std::convertible_to<T, std::string_view> Message(
        const T& text, std::source_location where = std::source_location::current())  // NOLINT
        : Text(text), Where(where) {}
};

void Write(int level, const Message& message, Attributes attributes = {});
inline void Debug(const Message& message, Attributes attributes = {}) {
    Write(LevelDebug, message, attributes);
}
inline void Info(const Message& message, Attributes attributes = {}) { Write(LevelInfo, message, attributes); }
inline void Warn(const Message& message, Attributes attributes = {}) { Write(LevelWarn, message, attributes); }
inline void Error(const Message& message, Attributes attributes = {}) {
    Write(LevelError, message, attributes);
}
bool Enabled(int level);
std::string LevelText(int level);  // "INFO", "DEBUG-4", "INFO+2"

struct Options {
    int Level = LevelInfo;
    bool Source = false;  // adds source=FILE:LINE
    // Gets each finished line with its line feed; may be called from any thread, one at a time.
    std::function<void(std::string_view line)> Sink;  // none: standard error
};
// time=… level=INFO msg="…" key=value, a line each. For the whole process; a line that is being written
// ends first.
void Configure(Options options);

}  // namespace base::log
