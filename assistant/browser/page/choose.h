// Working the lists that pages draw themselves. For who has the page's turn.
#pragma once
#include "assistant/browser/page/target.h"

namespace browser {

// `part` is a script's answer with a "ref": something in the list or the calendar of the field.
base::Result<> PressPart(base::Context& ctx, PageCore& page, const Element& field, const json::Value& part,
                         const std::string& what);
// Presses the "OK" of the popup that was chosen in, if it has one.
base::Result<> PressConfirm(base::Context& ctx, PageCore& page, const Element& field);

// Waits for an entry that reads as `wanted` in a list that the field has opened, presses it and reads
// back what the widget shows. When none comes the answer is false, and `shown` is what the list offers.
struct Choice {
    // What will do when no entry reads just so: the only one that nearly fits, or none.
    enum Otherwise { Only, None };

    std::string Wanted;
    Duration Wait;
    Otherwise Nearly = Only;
    bool LeadsOn = false;  // it opens another list, and is no choice yet
};
base::Result<bool> PickEntry(base::Context& ctx, PageCore& page, const Element& field, const Choice& choice,
                             Acted& acted, std::string& shown);
// For a list that can't be typed in.
base::Result<> PickFromList(base::Context& ctx, PageCore& page, const Element& field, const std::string& wanted,
                            Acted& acted);

// A drawn select forgets what was typed unless an entry is picked, and a field for tags waits for Enter.
struct Typed {
    std::string Text;
    bool MaySelect = false;  // the field shows signs of a list
    bool HadList = false;    // before the first key
};
base::Result<> PickWhatWasTyped(base::Context& ctx, PageCore& page, const Element& field, const Typed& typed,
                                Acted& acted);

}  // namespace browser
