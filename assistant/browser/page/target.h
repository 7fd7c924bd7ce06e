// From a Target to an element.
#pragma once
#include "assistant/browser/page/frames.h"

namespace browser {

inline constexpr std::chrono::seconds TimeToBeReady{5};

// An element that the scripts of a frame know by a number.
struct Element {
    std::string Frame;
    int Ref = 0;
    Vetting Vet{};  // these are of the Target that led to it
    std::string Called{};
    bool Whole = false, Add = false;
};

inline devtools::Answer AskAbout(base::Context& ctx, PageCore& page, const Element& element, ScriptCall call) {
    call.Argument["ref"] = element.Ref;
    return page.Worlds.Call(ctx, element.Frame, std::move(call));
}

// Whether the element may be acted on as what it is now.
base::Result<> Vet(base::Context& ctx, PageCore& page, const Element& element);

struct Search {
    std::string State;               // as in Identity
    std::vector<Element> Matches{};  // one, unless it is "ambiguous"
    int Count = 0;
    std::string Detail{};  // why the selector is "invalid"
};

// `option`: where the name is that of a group of answers, the one that is meant.
base::Result<Search> Find(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                          std::string_view option = {});
// Waits for it to show. Fills in who it is.
base::Result<Element> AwaitTarget(base::Context& ctx, PageCore& page, const Target& target, Purpose purpose,
                                  Acted& acted, std::string_view option = {});
// The TargetError for any state but "found".
base::Error NotFound(base::Context& ctx, PageCore& page, const Target& target, const Search& search);

SnapItem ItemFrom(const json::Value& item);

}  // namespace browser
