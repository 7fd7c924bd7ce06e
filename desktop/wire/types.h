// Writes the TypeScript types of records, from their JsonFields. Begin with Types::Add.
#pragma once
#include <map>
#include <string>
#include <typeindex>
#include <vector>

#include "base/json/json.h"

namespace wire {

// A record of the namespace ui keeps its name; the others begin with theirs: store::Chat is StoreChat.
class Types {
public:
    // With all the records that they hold.
    template <typename... Records>
    void Add() {
        (typeOf<Records>(), ...);
    }
    // For a type with a WriteJson of its own; before the records that hold it.
    template <typename T>
    void Spell(std::string type) {
        known[typeid(T)] = std::move(type);
    }

    // Sorted by name. Fails for a type that is not spelled, and for two records of one name.
    base::Result<std::string> Text() const;

private:
    template <typename T>
    std::string typeOf();
    template <typename Record>
    std::string membersOf();
    template <typename T>
    std::string member(std::string_view key, json::Written when);

    std::string declare(std::type_index record);
    std::string unspelled(std::type_index type);
    static std::string listOf(const std::string& element);
    static std::string line(std::string_view key, bool optional, const std::string& type);

    std::map<std::type_index, std::string> known;
    std::map<std::string, std::string> interfaces;  // their members, by name
    std::vector<base::Error> faults;
};

template <typename T>
std::string Types::typeOf() {
    using namespace json::internal;
    if (const auto found = known.find(typeid(T)); found != known.end()) return found->second;
    if constexpr (HasFields<T>) {
        const auto name = declare(typeid(T));  // first, for a record that holds its like
        interfaces[name] = membersOf<T>();
        return name;
    } else if constexpr (WritesItself<T>) {
        return unspelled(typeid(T));
    } else if constexpr (isPointer<T>) {
        return typeOf<std::remove_cvref_t<decltype(*T())>>() + " | null";
    } else if constexpr (isVector<T> || isArray<T>) {
        return listOf(typeOf<typename T::value_type>());
    } else if constexpr (isMap<T>) {
        return "Record<string, " + typeOf<typename T::mapped_type>() + ">";
    } else if constexpr (std::is_same_v<T, bool>) {
        return "boolean";
    } else if constexpr (std::is_arithmetic_v<T> || requires(T duration) { duration.count(); }) {
        return "number";
    } else if constexpr (std::is_convertible_v<T, std::string_view> || std::is_same_v<T, base::Time>) {
        return "string";
    } else if constexpr (std::is_same_v<T, json::Object>) {
        return "Record<string, unknown>";
    } else if constexpr (std::is_same_v<T, json::Value> || std::is_same_v<T, json::Raw>) {
        return "unknown";
    } else {
        return unspelled(typeid(T));
    }
}

template <typename Record>
std::string Types::membersOf() {
    std::string lines;
    const auto add = [&](const auto& field) {
        if constexpr (!requires { field.Rest; }) {
            using T = std::remove_cvref_t<decltype(std::declval<Record>().*field.Member)>;
            if constexpr (requires { field.Key; })
                lines += member<T>(field.Key, field.When);
            else
                lines += membersOf<T>();
        }
    };
    JsonFields(Record{}).Apply([&](const auto&... fields) { (add(fields), ...); });
    return lines;
}

template <typename T>
std::string Types::member(std::string_view key, json::Written when) {
    using namespace json::internal;
    if constexpr (isPointer<T>) {
        const bool optional = when == json::WhenSet;
        return line(key, optional, optional ? typeOf<std::remove_cvref_t<decltype(*T())>>() : typeOf<T>());
    } else {
        const bool optional = when == json::WhenSet && !isSet(T{});
        return line(key, optional, typeOf<T>() + (when == json::NullWhenEmpty ? " | null" : ""));
    }
}

}  // namespace wire
