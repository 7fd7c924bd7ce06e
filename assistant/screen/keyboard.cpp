#include "assistant/screen/keyboard.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/screen/access/applications.h"
#include "base/text.h"

namespace screen {
namespace {

using Clock = base::Context::Clock;

constexpr std::size_t chunkCharacters = 24;

constexpr struct modifier {
    std::string_view Word;
    bool Chord::*Flag;
} modifiers[] = {
    {"shift", &Chord::Shift},   {"ctrl", &Chord::Control},    {"control", &Chord::Control},
    {"alt", &Chord::Option},    {"opt", &Chord::Option},      {"option", &Chord::Option},
    {"cmd", &Chord::Command},   {"command", &Chord::Command}, {"meta", &Chord::Command},
    {"super", &Chord::Command},
};

std::string_view nextChunk(std::string_view text) {
    auto chunk = text::CutRunes(text, chunkCharacters);
    // Apart, the two halves of one line end would press Return twice.
    if (text.substr(chunk.size() - 1).starts_with("\r\n")) chunk.remove_suffix(1);
    return chunk;
}

struct interruption {
    std::string Why;
    bool PersonTookOver = false;
};

// Keys are not watched: on a Mac our own look the same as the person's.
std::optional<interruption> typingStops(base::Context& ctx, Controller& control, int pid,
                                        Clock::time_point since) {
    if (const auto cause = ctx.Cause())
        return interruption{cause->Is(base::ErrDeadline) ? "it took too long for one call"
                                                         : "the task was stopped"};
    if (control.Stopped()) return interruption{"computer control was stopped by the user"};
    if (control.HeldByPerson()) return interruption{"the person has taken the computer"};

    const auto& ports = control.Computer.Ports;
    const auto cameSince = [&](IdlePort::Duration ago) { return Clock::now() - ago > since; };
    const bool clicked = cameSince(ports.Idle->SinceClick());
    if (const int frontPID = control.Computer.Driver.FrontPID(); pid > 0 && frontPID > 0 && frontPID != pid) {
        const auto front = Frontmost(*ports.Applications);
        const auto name = front.Name.empty() ? "another application" : front.Name;
        // Elsewhere the person's keys are told from ours, and they may have changed programs by them.
        const bool byPerson =
            clicked || (ports.System != System::Mac && cameSince(ports.Idle->SinceClickOrKey()));
        return interruption{
            (front.IsSelf ? "Kovo Wenlo" : name) + " came to the front, so the rest would have gone there",
            byPerson && !front.IsSelf};
    }
    if (!clicked) return std::nullopt;
    return interruption{"the person clicked, so the computer is theirs until they hand it back", true};
}

}  // namespace

base::Result<> PressKeys(InputPort& input, std::string_view combination) {
    const auto lower = text::Lower(text::Trim(combination));
    auto parts = text::Split(lower, "+");
    const auto key = text::Trim(parts.back());
    parts.pop_back();

    Chord chord;
    for (const auto part : parts) {
        const auto* found = std::ranges::find(modifiers, text::Trim(part), &modifier::Word);
        if (found == std::end(modifiers)) return base::Error("unknown modifier " + text::Quote(part));
        chord.*found->Flag = true;
    }

    const auto* code = FindNamedKey(key);
    if (!code) {
        if (text::CountRunes(key) != 1) return base::Error("unknown key " + text::Quote(key));
        if (parts.empty()) return input.Type(key);
        code = FindCharacterKey(key);
        if (!code) return base::Error(text::Quote(key) + " cannot be used in a shortcut");
    }
    chord.Key = *code;
    return input.Press(chord);
}

bool MayBeDesktops(std::string_view combination) {
    const auto lower = text::Lower(combination);
    return std::ranges::any_of(text::Split(lower, "+"), [](std::string_view part) {
        const auto* found = std::ranges::find(modifiers, text::Trim(part), &modifier::Word);
        return found != std::end(modifiers) &&
               (found->Flag == &Chord::Option || found->Flag == &Chord::Command);
    });
}

std::string TypingInterrupted::Text() const {
    return fmt::format(
        "Typed {} of {} characters into {}, then stopped: {}. The rest was not typed; look at the field before "
        "typing the rest, since it holds only the first part.",
        Typed, Of, App, Why);
}

base::Result<> TypeWatched(base::Context& ctx, Controller& control, std::string_view text,
                           std::string_view place) {
    const auto& ports = control.Computer.Ports;
    const auto front = Frontmost(*ports.Applications);
    if (place.empty()) place = front.Name;
    if (place.empty()) place = "the application in front";
    const int pid = control.Computer.Driver.FrontPID();
    auto since = Clock::now();
    if (const auto acted = control.ActedAt()) since = std::max(since, *acted + OwnInputEcho);

    const auto characters = text::CountRunes(text);
    for (std::size_t typed = 0; !text.empty();) {
        if (const auto stop = typed > 0 ? typingStops(ctx, control, pid, since) : std::nullopt) {
            if (stop->PersonTookOver) control.TakenByUse();
            return base::Error::Of(TypingInterrupted{typed, characters, std::string(place), stop->Why});
        }
        const auto chunk = nextChunk(text);
        TRY(ports.Input->Type(chunk));
        typed += text::CountRunes(chunk);
        text.remove_prefix(chunk.size());
    }
    return {};
}

}  // namespace screen
