// JSON that people write by hand: a slip of the pen costs the entry that it stands in, not the file.
//
//   struct Settings {
//       json::Entry<std::string> Style;
//       json::Entries<std::string> Deny;
//   };
//   const auto settings = TRY(json::ReadHandwritten<Settings>(text));
//   for (const auto& rule : settings.Deny)
//       if (!rule.Value) report(rule);
#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json/json.h"

namespace base::json {

// One value, also one that can't be read. It goes back as it stood.
template <typename T>
struct Entry {
    Raw Written{};  // empty: it is new, and written as its Value says
    Result<T> Value{T{}};

    Entry() = default;
    Entry(T value) : Value(std::move(value)) {}  // NOLINT
    bool IsZero() const { return Written.Text.empty() && !internal::isSet(*Value); }
    friend bool operator==(const Entry& entry, const T& value) { return entry.Value && *entry.Value == value; }
};
template <typename T>
bool ReadJson(Reader& in, Entry<T>& out) {
    if (!in.Read(out.Written)) return false;
    out.Value = json::Read<T>(out.Written.Text);
    return true;
}
template <typename T>
void WriteJson(Writer& out, const Entry<T>& entry) {
    if (entry.Written.Text.empty())
        WriteValue(out, *entry.Value);
    else
        out.Write(entry.Written);
}

// A list of them. A value that stands where a list belongs is its only entry.
template <typename T>
class Entries : public std::vector<Entry<T>> {
public:
    using std::vector<Entry<T>>::vector;

    std::vector<T> Readable() const {
        std::vector<T> out;
        for (const auto& entry : *this)
            if (entry.Value) out.push_back(*entry.Value);
        return out;
    }
    bool Contains(const T& value) const {
        return std::ranges::any_of(*this, [&](const auto& entry) { return entry == value; });
    }

private:
    friend bool ReadJson(Reader& in, Entries& out) {
        out.clear();
        if (in.Null()) return true;
        out.bare = in.Next() != Kind::Array;
        const auto read = [&] { return ReadJson(in, out.emplace_back()); };
        return out.bare ? read() : in.Elements(read);
    }
    friend void WriteJson(Writer& out, const Entries& entries) {
        if (entries.bare && entries.size() == 1) return WriteJson(out, entries.front());
        out.BeginArray();
        for (const auto& entry : entries) {
            out.Element();
            WriteJson(out, entry);
        }
        out.EndArray();
    }

    bool bare = false;  // it stood there without brackets
};

// The whole text as a T. Some editors put a byte order mark before it.
template <typename T>
Result<T> ReadHandwritten(std::string_view text) {
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
    return Read<T>(text);
}

}  // namespace base::json
