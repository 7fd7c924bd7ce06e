// How json::Read and json::Write find their way through records and containers. Include base/json/json.h.
#pragma once
#include "base/json/json.h"

namespace base::json {
namespace internal {

// The unqualified call finds JsonFields by argument-dependent lookup, so the function has to stand
// in the namespace of the record and be declared before the record is first read or written.
template <typename T>
concept HasFields = requires(const T& value) {
    JsonFields(value);
};
template <typename T>
concept ReadsItself = requires(Reader& in, T& value) {
    { ReadJson(in, value) } -> std::same_as<bool>;
};
template <typename T>
concept WritesItself = requires(Writer& out, const T& value) {
    WriteJson(out, value);
};

template <typename T>
inline constexpr bool isVector = false;
template <typename T>
inline constexpr bool isVector<std::vector<T>> = true;
template <typename T>
inline constexpr bool isArray = false;
template <typename T, std::size_t N>
inline constexpr bool isArray<std::array<T, N>> = true;
template <typename T>
inline constexpr bool isMap = false;
template <typename T, typename Order>
inline constexpr bool isMap<std::map<std::string, T, Order>> = true;
template <typename T>
inline constexpr bool isPointer = false;  // absent or one value
template <typename T>
inline constexpr bool isPointer<std::optional<T>> = true;
template <typename T>
inline constexpr bool isPointer<std::unique_ptr<T>> = true;
template <typename T>
inline constexpr bool isPointer<std::shared_ptr<T>> = true;

// Declared ahead because readMember below calls it. Lookup through the arguments searches
// base::json and the namespace of T, not internal, so for an int field the later definition would
// not be found.
template <typename T>
bool read(Reader& in, T& out);
template <typename T>
void write(Writer& out, const T& value);

// Decides what WhenSet leaves out and NullWhenEmpty writes as null. A pointer or optional is set
// as soon as it holds something: an optional<bool> with false in it is written. A std::array goes
// by its length, so one full of zeros is set too.
template <typename T>
bool isSet(const T& value) {
    if constexpr (std::is_arithmetic_v<T>)
        return value != T{};
    else if constexpr (std::is_same_v<T, Value>)
        return !value.is_null();
    else if constexpr (std::is_same_v<T, Raw>)
        return !value.Text.empty();
    else if constexpr (requires { value.IsZero(); })
        return !value.IsZero();
    else if constexpr (requires { value == T::zero(); })
        return value != T::zero();
    else if constexpr (isPointer<T>)
        return static_cast<bool>(value);
    else if constexpr (requires { value.empty(); })
        return !value.empty();
    else
        return true;
}

// Folds the letters A to Z and nothing else: "Name" equals "NAME", but "É" and "é" stay different.
// Keys of unequal length never match.
inline bool sameKey(std::string_view a, std::string_view b, bool fold) {
    if (a.size() != b.size()) return false;
    if (!fold) return a == b;
    for (std::size_t i = 0; i < a.size(); i++) {
        auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; };
        if (lower(a[i]) != lower(b[i])) return false;
    }
    return true;
}

// No means that the value has not been taken yet, so the caller may try again or must dispose of
// it. After Read or Failed it must not touch the value again.
enum class Found { No, Read, Failed };

// Gives the value to the first field whose key matches, in listed order, and looks into embedded
// records where they stand in that order.
template <typename Record>
Found readMember(Reader& in, Record& record, std::string_view key, bool fold) {
    auto found = Found::No;
    auto tryField = [&]<typename F>(const F& field) {
        if constexpr (requires { field.Key; }) {
            if (!sameKey(field.Key, key, fold)) return false;
            found = read(in, record.*field.Member) ? Found::Read : Found::Failed;
        } else if constexpr (requires { field.Rest; }) {
            return false;
        } else {
            found = readMember(in, record.*field.Member, key, fold);
        }
        return found != Found::No;
    };
    // The || stops at the first field that took the value. Going on could make a second field with
    // the same key read whatever follows it.
    JsonFields(record).Apply([&](const auto&... fields) { (void)(tryField(fields) || ...); });
    return found;
}

// Takes a member that no field wanted. Only a Rest listed by the record itself counts, not one
// inside an embedded record. Without a Rest the value still has to be skipped, or the reader would
// not stand at the next key.
template <typename Record>
bool readUnlisted(Reader& in, Record& record, std::string_view key) {
    Unlisted* rest = nullptr;
    auto look = [&](const auto& field) {
        if constexpr (requires { field.Rest; }) rest = &(record.*field.Rest);
    };
    JsonFields(record).Apply([&](const auto&... fields) { (look(fields), ...); });
    return rest ? in.Read(rest->emplace_back(key, Raw{}).second) : in.Skip();
}

template <typename T>
bool read(Reader& in, T& out) {
    // A type's own ReadJson comes before everything else, so it also has to deal with null itself.
    if constexpr (ReadsItself<T>) {
        return ReadJson(in, out);
    } else if constexpr (isPointer<T>) {
        if (in.Null()) {
            out.reset();
            return true;
        }
        // A value that is already there is read into, not replaced: fields that the text does not
        // name keep their contents, and other owners of a shared_ptr see the change.
        if (!out) {
            // An optional has no element_type of its own. std::pointer_traits falls back to its
            // first template argument, which keeps this comparison valid for all three kinds of
            // pointer.
            if constexpr (std::is_same_v<T, std::unique_ptr<typename std::pointer_traits<T>::element_type>>)
                out = std::make_unique<typename T::element_type>();
            else if constexpr (requires { typename T::element_type; })
                out = std::make_shared<typename T::element_type>();
            else
                out.emplace();
        }
        return read(in, *out);
    } else if constexpr (std::is_same_v<T, Value> || std::is_same_v<T, Raw>) {
        return in.Read(out);
    } else if constexpr (std::is_same_v<T, Object>) {
        if (in.Null()) {
            out.clear();
            return true;
        }
        // Members are added to what the object holds already. A key that comes again overwrites
        // the earlier value.
        return in.Members([&](std::string_view key) { return in.Read(out[key]); });
    } else if constexpr (isVector<T>) {
        // A list is replaced, never added to, unlike the objects and maps here.
        out.clear();
        if (in.Null()) return true;
        return in.Elements([&] {
            if constexpr (std::is_same_v<T, std::vector<bool>>) {
                // std::vector<bool> hands out proxies instead of a bool&, so there is no element
                // to read into directly.
                bool element = false;
                if (!read(in, element)) return false;
                out.push_back(element);
                return true;
            } else {
                return read(in, out.emplace_back());
            }
        });
    } else if constexpr (isArray<T>) {  // what the text has too many of is dropped, what it lacks is zero
        out = {};
        if (in.Null()) return true;
        return in.Elements(
            [&, at = out.begin()]() mutable { return at == out.end() ? in.Skip() : read(in, *at++); });
    } else if constexpr (isMap<T>) {
        if (in.Null()) {
            out.clear();
            return true;
        }
        return in.Members([&](std::string_view key) {
            // A new value for each member, so that a repeated key replaces the earlier record
            // whole instead of filling in some of its fields.
            typename T::mapped_type value{};
            if (!read(in, value)) return false;
            out.insert_or_assign(std::string(key), std::move(value));
            return true;
        });
    } else if (in.Null()) {
        // Null leaves records, texts, numbers and times as they were, whereas it empties the
        // pointers and containers above.
        return true;
    } else if constexpr (HasFields<T>) {
        // ReadFields is defined further down, in base::json. The call finds it on instantiation
        // through the type of `in`, which lives there.
        return ReadFields(in, out);
    } else if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, std::string>) {
        return in.Read(out);
    } else if constexpr (std::is_floating_point_v<T>) {
        double number = 0;
        if (!in.Read(number)) return false;
        out = static_cast<T>(number);
        return true;
    } else if constexpr (std::is_integral_v<T>) {
        // Read at full width first, so that the range check sees the number itself: 256 for a
        // std::uint8_t fails below instead of turning into 0.
        std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t> number = 0;
        if (!in.Read(number)) return false;
        if (!std::in_range<T>(number)) return in.Fail("the number does not fit");
        out = static_cast<T>(number);
        return true;
    } else if constexpr (std::is_same_v<T, Time>) {
        std::string_view text;
        // `text` may point into this, so it has to live until the time is parsed.
        std::string scratch;
        if (!in.Read(text, scratch)) return false;
        auto time = Time::Parse(text);
        if (!time) return in.Fail(time.error().Text());
        out = *time;
        return true;
    } else {
        // What no branch above took ends here, so a type that cannot be made from a 64-bit integer
        // does not compile.
        std::int64_t count = 0;  // a duration
        if (!in.Read(count)) return false;
        out = T(count);
        return true;
    }
}

// Writes the members without the braces, which lets an embedded record call it again and have its
// fields stand among those of its holder. Unlisted members come where Rest stands in the list.
template <typename Record>
void writeMembers(Writer& out, const Record& record) {
    auto writeField = [&]<typename F>(const F& field) {
        if constexpr (requires { field.Rest; }) {
            for (const auto& [key, value] : record.*field.Rest) {
                // These keys came from a document and may need escapes, unlike the names in a
                // field list, which go through PlainKey.
                out.Key(key);
                out.Write(value);
            }
        } else if constexpr (requires { field.Key; }) {
            const auto& value = record.*field.Member;
            if (field.When == WhenSet && !isSet(value)) return;
            out.PlainKey(field.Key);
            // An empty optional ends up as null under Always as well; the case matters for lists
            // and maps, which would give [] or {}.
            if (field.When == NullWhenEmpty && !isSet(value))
                out.Null();
            else
                write(out, value);
        } else {
            writeMembers(out, record.*field.Member);
        }
    };
    JsonFields(record).Apply([&](const auto&... fields) { (writeField(fields), ...); });
}

template <typename T>
void write(Writer& out, const T& value) {
    // As in read, a type's own function wins. If it wants the listed fields, it has to call
    // WriteFields, since WriteValue on the same type would come back here without end.
    if constexpr (WritesItself<T>) {
        WriteJson(out, value);
    } else if constexpr (HasFields<T>) {
        WriteFields(out, value);
    } else if constexpr (isPointer<T>) {
        if (value)
            write(out, *value);
        else
            out.Null();
    } else if constexpr (isVector<T> || isArray<T>) {
        out.BeginArray();
        for (const auto& element : value) {
            out.Element();
            // An element of a std::vector<bool> may be a proxy. The cast names the real type, so
            // that the branch for bool is chosen.
            write(out, static_cast<const typename T::value_type&>(element));
        }
        out.EndArray();
    } else if constexpr (isMap<T>) {
        out.BeginObject();
        for (const auto& [key, member] : value) {
            out.Key(key);
            write(out, member);
        }
        out.EndObject();
    } else if constexpr (std::is_same_v<T, Time>) {
        out.Write(std::string_view(value.Text()));
    } else if constexpr (requires { value.count(); }) {  // a duration, in its own unit
        out.Write(static_cast<std::int64_t>(value.count()));
    } else if constexpr (std::is_same_v<T, bool> || std::is_floating_point_v<T>) {
        // Float and double keep their own overloads: 0.1f is written as 0.1, not as
        // 0.10000000149011612.
        out.Write(value);
    } else if constexpr (std::is_integral_v<T>) {
        out.Write(static_cast<std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>>(value));
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        out.Write(std::string_view(value));
    } else {
        out.Write(value);  // Value, Object and Raw
    }
}

}  // namespace internal

// For a ReadJson of your own that only adds to the listed fields.
template <typename Record>
bool ReadFields(Reader& in, Record& record) {
    return in.Members([&](std::string_view key) {
        // The exact spelling is tried on all fields, embedded ones included, before letter case is
        // ignored. With fields "a" and "A", the key "A" thus goes to the second.
        auto found = internal::readMember(in, record, key, false);
        if (found == internal::Found::No) found = internal::readMember(in, record, key, true);
        return found == internal::Found::No ? internal::readUnlisted(in, record, key)
                                            : found == internal::Found::Read;
    });
}
template <typename Record>
void WriteFields(Writer& out, const Record& record) {
    out.BeginObject();
    internal::writeMembers(out, record);
    out.EndObject();
}
// Any type that json::Read and json::Write know, inside a ReadJson or WriteJson of your own.
template <typename T>
bool ReadValue(Reader& in, T& out) {
    // Not for the T whose ReadJson is running, which would be called again without end; ReadFields
    // is meant for that.
    return internal::read(in, out);
}
template <typename T>
void WriteValue(Writer& out, const T& value) {
    internal::write(out, value);
}

// Reads straight into `out`, so after a failure it may hold part of the new values. Anything but
// white space after the value is a failure too: "{} {}" is refused.
template <typename T>
Result<> ReadInto(std::string_view text, T& out) {
    Reader in(text);
    if (!internal::read(in, out) || !in.AtEnd()) return in.Failure();
    return {};
}

template <typename T>
Result<T> Read(std::string_view text) {
    // Missing fields keep the defaults that the record's own initializers give them.
    T out{};
    TRY(ReadInto(text, out));
    return out;
}

inline Result<Value> Parse(std::string_view text) { return Read<Value>(text); }

// Adds to the end of `out` and leaves what stands there alone.
template <typename T>
void Append(std::string& out, const T& value, WriteOptions options) {
    Writer writer(out, options);
    internal::write(writer, value);
}

template <typename T>
std::string Write(const T& value, WriteOptions options) {
    std::string out;
    out.reserve(500);  // most records need no more
    Append(out, value, options);
    return out;
}

}  // namespace base::json
