// JSON: json::Read<Record>(text) and json::Write(record). A record lists its fields once, in wire order:
//
//   struct Message {
//       std::string Role;
//       std::vector<ToolCall> ToolCalls;
//   };
//   constexpr auto JsonFields(const Message&) {
//       return json::Fields{
//           json::Field("role", &Message::Role),
//           json::Field("tool_calls", &Message::ToolCalls, json::WhenSet),
//       };
//   }
//
// A type that looks different says so in its own namespace:
//   bool ReadJson(json::Reader& in, T& out);          // false after in.Fail(...) or a failed read
//   void WriteJson(json::Writer& out, const T& value);
//
// Reading ignores unknown keys, matches keys without regard to letter case, and leaves what is missing
// or null as it was. Integers are exact over 64 bits; one that does not fit its field is an error.
#pragma once
#include <array>
#include <boost/json/value.hpp>
#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/time.h"

namespace boost::json {
class value_stack;
}

namespace base::json {

// Any JSON. A plain value's object has no order of its own: it is written with its keys sorted.
// Where the order of keys matters, use omap::Map.
using Value = boost::json::value;
using Object = boost::json::object;
using Array = boost::json::array;

// A piece of JSON that is passed on byte for byte. Empty: there is none (written as null). What is not exactly
// one JSON value is written as a text, so that it cannot add keys to the document around it.
struct Raw {
    std::string Text;
    bool operator==(const Raw&) const = default;
};

inline constexpr ErrorKind ErrEndsEarly{"unexpected end of JSON input"};  // the text was cut off

struct WriteOptions {
    int Indent = 0;           // blanks for each level; 0: everything on one line
    bool EscapeHtml = false;  // <, > and & as \u003c…, for text that ends up in a page
};

enum class Kind { Null, Bool, Number, String, Array, Object, Invalid };

// Reads one document from front to back. After a function has answered false the reader stays failed.
class Reader {
public:
    // `text` must outlive the reader.
    explicit Reader(std::string_view text)
        : start(text.data()), at(text.data()), end(text.data() + text.size()) {}

    Kind Next();           // what comes next, without taking it
    bool Null();           // takes a null when one is next; false, without failing, for anything else
    bool Read(bool& out);  // each of these takes the next value
    bool Read(std::int64_t& out);
    bool Read(std::uint64_t& out);
    bool Read(double& out);
    bool Read(std::string& out);
    // Without a copy: `out` points into the document, or into `scratch` when something had to be decoded.
    bool Read(std::string_view& out, std::string& scratch);
    bool Read(Value& out);  // in the storage that `out` was made with
    bool Read(Raw& out);
    bool Skip();

    // Calls member(key) for each member; it reads the value and answers false to stop.
    template <typename Member>
    bool Members(Member member) {
        std::string scratch;
        std::string_view key;
        if (!open('{')) return false;
        for (bool first = true; nextKey(first, key, scratch); first = false)
            if (!member(key)) return fail("stopped");
        return close();
    }
    // Calls element() for each element, in the same way.
    template <typename Element>
    bool Elements(Element element) {
        if (!open('[')) return false;
        for (bool first = true; nextElement(first); first = false)
            if (!element()) return fail("stopped");
        return close();
    }

    // The first failure is the one reported, in these words; always answers false.
    bool Fail(std::string text);
    bool AtEnd();  // nothing but white space is left
    Error Failure() const;

private:
    bool open(char bracket);
    bool close();
    bool nextKey(bool first, std::string_view& key, std::string& scratch);
    bool nextElement(bool first);
    bool fail(std::string_view text);
    bool failAtEnd();
    bool unexpected(const char* wanted);
    void skipSpace() {
        while (at != end && *at <= ' ' && (*at == ' ' || *at == '\n' || *at == '\r' || *at == '\t')) at++;
    }
    bool readString(std::string_view& out, std::string& scratch);
    bool readEscape(std::string& out);
    struct number {
        std::string_view Text;  // empty: it is none
        bool Whole = false;
    };
    number readNumber();
    bool pushValue(boost::json::value_stack& stack);
    bool literal(std::string_view word);

    const char* const start;
    const char* at;
    const char* const end;
    int depth = 0;
    bool failed = false;
    bool endsEarly = false;
    std::string failure;
};

// Appends JSON to a text. Broken UTF-8 is replaced, never refused.
class Writer {
public:
    explicit Writer(std::string& out, WriteOptions options = {}) : out(out), options(options) {}

    void Null() { out += "null"; }
    void Write(bool value) { out += value ? "true" : "false"; }
    void Write(std::int64_t value);
    void Write(std::uint64_t value);
    void Write(double value);  // the shortest digits that read back the same; not a number: null
    void Write(float value);
    void Write(std::string_view value);
    void Write(const Value& value);
    void Write(const Object& value);
    void Write(const Raw& value);

    void BeginObject() { begin('{'); }
    void Key(std::string_view key);
    void PlainKey(std::string_view key);  // one that is known to need no escapes
    void EndObject() { finish('}'); }
    void BeginArray() { begin('['); }
    void Element();  // before each element
    void EndArray() { finish(']'); }

private:
    void appendPlain(std::string_view text, bool high);
    void begin(char bracket);
    void finish(char bracket);
    void separate();

    std::string& out;
    const WriteOptions options;
    int depth = 0;
    bool first = true;
};

enum Written {
    Always,
    WhenSet,        // not when empty, zero, false or absent; a record is always set
    NullWhenEmpty,  // an empty list or map is written as null instead of [] or {}
};

template <typename Record, typename T>
struct FieldOf {
    std::string_view Key;
    T Record::*Member;
    Written When;
};
template <typename Record, typename T>
constexpr auto Field(std::string_view key, T Record::*member, Written when = Always) {
    return FieldOf<Record, T>{key, member, when};
}

// A record whose fields stand among those of the record that holds it.
template <typename Record, typename T>
struct EmbeddedOf {
    T Record::*Member;
};
template <typename Record, typename T>
constexpr auto Embed(T Record::*member) {
    return EmbeddedOf<Record, T>{member};
}

// The members that no listed field takes: kept as they came and written after the listed ones. For files that
// somebody else writes to as well.
using Unlisted = std::vector<std::pair<std::string, Raw>>;
template <typename Record>
struct RestOf {
    Unlisted Record::*Rest;
};
template <typename Record>
constexpr auto Rest(Unlisted Record::*member) {
    return RestOf<Record>{member};
}

namespace internal {
template <std::size_t Index, typename Field>
struct place {
    Field Value;
};
template <typename Indexes, typename... Each>
struct places;
template <std::size_t... Index, typename... Each>
struct places<std::index_sequence<Index...>, Each...> : place<Index, Each>... {
    template <typename Function>
    constexpr decltype(auto) Apply(Function&& function) const {
        return function(static_cast<const place<Index, Each>&>(*this).Value...);
    }
};
}  // namespace internal

// What JsonFields answers. Apply calls a function with all of them. A std::tuple could do the same, but its
// many constructors took a tenth of the whole build.
template <typename... Each>
struct Fields : internal::places<std::index_sequence_for<Each...>, Each...> {
    constexpr Fields(Each... each)
        : internal::places<std::index_sequence_for<Each...>, Each...>{{std::move(each)}...} {}

    // These and some more, for a record that is derived from another.
    template <typename... More>
    constexpr auto With(More... more) const {
        return this->Apply([&](const Each&... each) { return Fields<Each..., More...>(each..., more...); });
    }
};

// The whole text as a T.
template <typename T>
Result<T> Read(std::string_view text);
// Into a record that exists: what the text does not name stays as it was.
template <typename T>
Result<> ReadInto(std::string_view text, T& out);
inline Result<Value> Parse(std::string_view text);

template <typename T>
std::string Write(const T& value, WriteOptions options = {});
template <typename T>
void Append(std::string& out, const T& value, WriteOptions options = {});

// The member of that name, when `value` is an object that has it; else null.
const Value* Find(const Value& value, std::string_view key);
// The text that a value holds; empty for anything else.
std::string_view Text(const Value* value);

}  // namespace base::json

namespace json = base::json;

#include "base/json/fields.h"
