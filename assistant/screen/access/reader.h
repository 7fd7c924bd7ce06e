// What every operation of the driver reads with.
#pragma once
#include "assistant/screen/access/registry.h"
#include "assistant/screen/ports/ports.h"

namespace screen {

// An action that opens a dialog may not answer before that is closed.
inline constexpr std::chrono::milliseconds ActionTimeout{1500};
inline bool Accepted(AXCode code) { return code == AXCode::Done || code == AXCode::NoAnswer; }

inline constexpr std::size_t ShortValueBytes = 1023;

std::string AXError(AXCode code);
// "STEP: REASON"
base::Error AXFailure(std::string_view step, AXCode code);
// The first that is not blank, trimmed.
std::string FirstText(std::initializer_list<std::string_view> candidates);
std::string ValueText(const AXValue& value);

// Lives for one operation on one thread.
struct AXReader {
    base::Context& Ctx;
    AccessibilityPort& Port;
    AXRegistry& Registry;
    screen::System System = screen::System::Mac;  // whose signs its menus are told in

    base::Result<AXRef> Application(const AXApp& app);
    AXInfo Info(const AXRef& object);
    // One after the other, for as long as `visit` answers true. The next few may have been read already.
    void Each(std::span<const AXRef> objects, const std::function<bool(const AXRef&, const AXInfo&)>& visit);

    // Values are read here and nowhere else, and a password field has none. `characters`: 0 for all.
    AXValue Value(const AXRef& object, const AXInfo& info, std::size_t characters = 0);
    std::string ValueNow(const AXRef& object, std::size_t characters = 0);  // after it may have changed
    std::string ShortValue(const AXRef& object, const AXInfo& info);        // as much as a label needs
    // The element's own name, else that of the label which stands for it.
    std::string Name(const AXInfo& info);
};

inline bool HasArea(const AXInfo& info) {
    return info.Frame && info.Frame->Width > 0 && info.Frame->Height > 0;
}
// Made in one way for every lookup: a click is only let through where it finds the same role and label again.
Element ElementOf(AXReader& reader, const AXRef& object, const AXInfo& info);

}  // namespace screen
