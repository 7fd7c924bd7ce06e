// What goes into a Page and what comes out of it.
#pragma once
#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "base/error.h"

namespace browser {

using Duration = std::chrono::milliseconds;

inline constexpr base::ErrorKind ErrHeld{
    "the person has this browser tab; it stays theirs until they hand it back"};
inline constexpr base::ErrorKind ErrEmptyDownload{"the download returned nothing"};
inline constexpr base::ErrorKind ErrCovered{"covered by something"};  // of a TargetError with a Cover
inline constexpr base::ErrorKind ErrNoSuggestion{"no such suggestion appeared"};

struct Identity;
// Is told the role, name and kind of an element just before it is pressed or filled; its error ends the action.
using Vetting = std::function<base::Result<>(const Identity&)>;

// What an action aims at: the mark, else the selector, else the name.
struct Target {
    int Mark = 0;
    std::string Selector{}, Name{}, Role{}, Near{};
    std::string Place{};   // "2 of 3": of so many fields that read alike
    bool Front = false;    // the front-most of several alike
    bool Fixed = false;    // the name was written in advance: nothing that only begins so will do
    bool Whole = false;    // and so is the choice: no option that only begins so will do
    bool Add = false;      // the text comes behind what the field holds, and not in its place
    std::string Called{};  // what else it is called by now, but for its figures, isn't pressed
    Vetting Vet{};         // also sees the way out of a cover, and the field that a button has opened

    bool Empty() const;
    std::string Describe() const;
};

// What kind of element is wanted, when a name fits several.
enum class Purpose { Press, Fill };

// One element of a listing.
struct SnapItem {
    int ID = 0;  // its mark
    std::string Role, Name, Value;
    std::string Hint;   // a placeholder, the options of a select, an error that stands beside it
    std::string State;  // "checked", "unchecked", "required", "invalid"…, joined by ", "
    bool Disabled = false, ReadOnly = false, Expanded = false, Selected = false;
    std::string Context;  // the text of its row, when it has look-alikes
    std::string Where;    // "above" or "below" the visible part; empty inside it
    bool Changed = false;

    std::string Line() const;
};

struct SnapshotOptions {
    int Limit = 60;
    bool OnlyNew = false;  // elements that came or changed since the last listing
    bool InViewOnly = false;
    int Beyond = 0;      // at most so many outside the visible part; 0: as the limit allows
    bool Needs = false;  // only fields that still need input
};

struct Snapshot {
    std::vector<SnapItem> Items;
    int Next = 0;  // the first mark that has not been given out
    int Total = 0, InView = 0;
    int MoreAbove = 0, MoreBelow = 0;  // not listed
    int MoreFields = 0;                // of those not listed
    std::string URL, Title;
    int ScrollY = 0, Height = 0, Viewport = 0;

    std::string Lines() const;  // without a line break at the end
};

// Found with error.As<TargetError>().
struct TargetError {
    std::string Message;
    bool Gone = false;
    bool Missing = false;           // nothing visible fits the target
    std::vector<SnapItem> Items{};  // the candidates, when several fit
    std::string Cover{}, Closer{};
    bool Dismissible = false;

    std::string Text() const { return Message; }
};

struct Acted {
    std::string Role, Name;
    std::string Value;  // afterwards; empty for a secret field
    std::string Kind;   // as in Identity, of the field that was filled
    int Tries = 0;
    int Count = 0;  // visible elements that matched
    bool Dialog = false;
    std::string Picked;
    std::string Via;  // the label of the button that opened the field
    std::vector<std::string> Dismissed;
    std::string Note;      // a sentence on what a fill has left open, or did besides
    bool Entered = false;  // the fill has ended with Enter, or another one would choose something else

    std::string Label() const;
};

struct Identity {
    // "found", "ambiguous", "missing", "gone", "hidden" or "invalid". What is covered or disabled is "found":
    // an action may still get to press it.
    std::string State;
    std::string Role, Name, Value;
    int Same = 0;
    std::string Context;
    std::string Kind;  // "card", "password", "otp", "upi" or empty
    std::string Field;
    std::string Holds;  // of a long text: what it is made of, as "3 headings, 1 table"
    // Of a field that has others of its name: its place among them, as in Target, and the heading or group that
    // only it stands under.
    std::string Place, Under;
    std::vector<SnapItem> Items;
    int Count = 0;
    int Next = 0;
};

// What a Watch saw.
struct Change {
    bool Navigated = false, SameDocument = false, Opened = false, Dialog = false;
    bool Asked = false;  // the page has sent something
    int Mutations = 0;
    std::vector<std::string> Texts;
    int Removed = 0;
    std::string Title;
    bool StillChanging = false;
    Duration Took{};
    bool Submitted = false;

    bool MovingOn() const { return Navigated || SameDocument || Opened || Dialog; }
    bool Nothing() const { return !MovingOn() && !Asked && Mutations == 0; }
    Change Then(const Change& later) const;
};

// Every listed selector matches exactly its element.
struct Field {
    std::string Selector, Kind, Label, Value;
};
struct Link {
    std::string Text, Href;
};
struct Scroller {
    std::string Selector;
    int ScrollHeight = 0, ClientHeight = 0;
    std::string Label;
};

struct ScrollRequest {
    std::string Selector{};  // empty: the page
    int Amount = 0;          // 0: 600 pixels
    bool ToBottom = false, ToTop = false;
};
struct ScrollState {
    int Position = 0, Height = 0, Viewport = 0;
    bool Moved = false, AtBottom = false;
};

struct ReadChunk {
    std::string Text;
    int Position = 0, Height = 0;
    bool Done = false;
};

struct Media {
    std::string Selector, Kind, Src;
    double Duration = 0, CurrentTime = 0;
    bool Paused = false, Muted = false;
    double Volume = 0;
    bool Ready = false, Ad = false;
    std::string Skip;
};

// One picture of a cast. Sizes and offsets are the page's, in CSS pixels.
struct CastFrame {
    std::string JPEG;
    double Width = 0, Height = 0, ScrollX = 0, ScrollY = 0;
};

}  // namespace browser
