#include "orchestrator/relay/text_event.h"

#include <array>

#include "base/text.h"

namespace orchestrator {
namespace {

constexpr std::string_view opening = R"("content":")";

bool needsNoEscapes(std::string_view word) {
    constexpr auto plain = [] {
        std::array<bool, 256> plain{};
        for (std::size_t c = 0x20; c < 256; c++) plain[c] = true;
        for (unsigned char c : {'"', '\\', '<', '>', '&'}) plain[c] = false;
        return plain;
    }();
    unsigned char all = 0;
    for (unsigned char c : word) {
        if (!plain[c]) return false;
        all |= c;
    }
    return all < 0x80 || text::IsUtf8(word);
}

}  // namespace

void textEventShape::Learn(std::string_view event, std::string_view text) {
    auto at = event.find(opening);
    if (at == event.npos || event.find(opening, at + 1) != event.npos || !needsNoEscapes(text)) return;
    at += opening.size();
    auto rest = event.substr(at);
    if (!rest.starts_with(text) || !rest.substr(text.size()).starts_with('"')) return;
    before = event.substr(0, at);
    after = rest.substr(text.size());
}

std::optional<std::string_view> textEventShape::Match(std::string_view event) const {
    if (before.empty() || event.size() <= before.size() + after.size() || !event.starts_with(before) ||
        !event.ends_with(after))
        return std::nullopt;
    auto word = event.substr(before.size(), event.size() - before.size() - after.size());
    return needsNoEscapes(word) ? std::optional(word) : std::nullopt;
}

}  // namespace orchestrator
