// A JSON object whose keys keep their order: what the model wrote goes back to it as it came.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json/json.h"

namespace omap {

// Remembers the order in which its keys were first set. A new Map is null, which is not the same as one
// without pairs: it is written as null, the other one as {}. V may still be incomplete where a Map<V> is a
// field. Not to be changed while another thread uses it.
template <typename V>
class Map {
public:
    // A known key keeps its place.
    void Set(std::string_view key, V value) {
        made = true;
        if (auto known = places.find(key); known != places.end()) {
            pairs[known->second].second = std::move(value);
            return;
        }
        places.emplace(key, pairs.size());
        pairs.emplace_back(key, std::move(value));
    }

    // Null when there is no such key; valid until the next Set.
    const V* Get(std::string_view key) const {
        auto known = places.find(key);
        return known == places.end() ? nullptr : &pairs[known->second].second;
    }

    std::size_t Len() const { return pairs.size(); }
    bool IsNull() const { return !made; }
    // The pairs, the oldest first: for (const auto& [key, value] : map.All())
    const std::vector<std::pair<std::string, V>>& All() const { return pairs; }
    // None for a null Map.
    std::optional<std::map<std::string, V>> ToMap() const {
        if (!made) return std::nullopt;
        return std::map<std::string, V>(pairs.begin(), pairs.end());
    }

    friend bool operator==(const Map& a, const Map& b) { return a.made == b.made && a.pairs == b.pairs; }

    // Whatever was in `out` is gone, also when this fails; null is refused.
    friend bool ReadJson(json::Reader& in, Map& out) {
        out = Map();
        out.made = true;
        return in.Members([&](std::string_view key) {
            V value{};
            if (!json::ReadValue(in, value)) return false;
            out.Set(key, std::move(value));
            return true;
        });
    }

    friend void WriteJson(json::Writer& out, const Map& map) {
        if (!map.made) return out.Null();
        out.BeginObject();
        for (const auto& [key, value] : map.pairs) {
            out.Key(key);
            json::WriteValue(out, value);
        }
        out.EndObject();
    }

private:
    bool made = false;
    std::vector<std::pair<std::string, V>> pairs;
    std::map<std::string, std::size_t, std::less<>> places;  // of each key in `pairs`
};

}  // namespace omap
