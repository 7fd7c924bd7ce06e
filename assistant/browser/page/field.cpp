#include "assistant/browser/page/field.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/calendar.h"
#include "assistant/browser/page/choose.h"
#include "assistant/browser/page/click.h"
#include "assistant/browser/page/editor.h"
#include "assistant/browser/page/keys.h"
#include "assistant/browser/page/slide.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto timeToOpen = 2s;
constexpr auto timeForMore = 1s;  // for the calendar or list of a field that can be typed into as well
constexpr auto timeToSuggest = 6s;
constexpr auto timeToAnswer = 10s;

constexpr base::ErrorKind errNotTaken{"the field wants it in another form"};

constexpr std::string_view yesWords[] = {"yes", "true", "on", "1", "checked", "check", "tick", "y"};
constexpr std::string_view noWords[] = {"no", "false", "off", "0", "unchecked", "uncheck", "untick", "n", ""};

constexpr std::pair<std::string_view, std::string_view> formats[] = {
    {"date", "YYYY-MM-DD"}, {"time", "HH:MM"},    {"datetime-local", "YYYY-MM-DDTHH:MM"}, {"month", "YYYY-MM"},
    {"week", "YYYY-Www"},   {"color", "#rrggbb"}, {"range", "a number among its steps"},
};

// One fill, from the found element to the value that it shows afterwards.
class filling {
public:
    filling(base::Context& ctx, PageCore& page, std::string text, std::string wanted, Acted& acted)
        : ctx(ctx), page(page), text(std::move(text)), wanted(std::move(wanted)), acted(acted) {}

    base::Result<> Run(Element element);
    bool Pressed() const { return pressed; }
    base::Result<> Note();  // for LookAtFills

private:
    Answer ask(ScriptCall call) { return AskAbout(ctx, page, field, std::move(call)); }
    Answer askUnlessLeft(const ScriptCall& call);
    base::Result<> refuseIfBarred(const json::Value& about);
    base::Result<> awaitUsable();
    base::Result<> chooseOption();
    base::Result<> setValue(const std::string& type);
    void readWhatWasSet();
    base::Result<> slide();
    base::Result<> tick();
    base::Result<> setTick(bool on);
    base::Result<> pick();
    base::Result<> openAndEnter(bool typable);
    base::Result<> enter(const json::Value& opened, bool typable);  // in what the press has brought
    base::Result<> chooseEach(const json::Value& entries, bool typable);
    Answer awaitOpened(bool typable);
    bool namesDate() const { return !field.Add && (!DatesIn(text).empty() || MomentIn(text)); }
    base::Result<> leaveWhenFailed(base::Result<> picked);
    base::Result<> sayWhatIsLeft(base::Result<> done);
    base::Result<> enterAsChoice();
    base::Result<> typeDate();
    base::Result<> commit(json::Object given);
    base::Result<> typeAndPick(const json::Value& opened);
    base::Result<> type();
    base::Result<> readBack();

    base::Context& ctx;
    PageCore& page;
    std::string text;  // a date takes the form that its field asks for
    const std::string wanted;
    Acted& acted;
    Element field;
    bool pressed = false, choseSome = false, readsOtherwise = false;
    bool tookOthers = false;  // of several, all but the last have left the field
    bool isHalfDone = false;  // the other end of the range is to come
    bool isCode = false;
};

base::Result<> filling::refuseIfBarred(const json::Value& about) {
    TRY(Vet(ctx, page, field));
    if (TextAt(about, "way") == "file")
        return base::Error(acted.Label() + " is a file field: use browser_upload");
    acted.Kind = TextAt(about, "kind");
    if (acted.Kind != "card") return {};
    return base::Error(acted.Label() +
                       " takes payment card details, which only the person enters: nothing was typed. "
                       "Hand the page to them with browser_ask_user");
}

base::Result<> filling::Run(Element element) {
    field = std::move(element);
    const auto about = TRY(ask({"prepareFill"}));
    field.Ref = IntAt(about, "ref");  // of the field itself, where a wrapper was named
    TRY(refuseIfBarred(about));
    const auto way = TextAt(about, "way");
    if (field.Add && ((way != "keys" && way != "press") || !acted.Kind.empty()))
        return base::Error(acted.Label() + " holds no text that could be added to");
    // A field of one line is filled anew with both, as any other text is.
    if (const auto& line = At(about, "line"); field.Add && line.is_string()) {
        text = std::string(json::Text(&line)) + text;
        field.Add = false;
    }
    if (!field.Add && TRY(FillParts(ctx, page, field, text, acted))) return {};
    if (way == "select") return chooseOption();
    if (way == "value") return setValue(TextAt(about, "type"));
    if (way == "slide") return slide();
    if (way == "tick") return tick();
    if (way == "answer") return setTick(true);
    if (way == "pick") return pick();
    if (way == "none") return base::Error(acted.Label() + " is not a field: press it with browser_click");
    const auto whole = field;
    const auto done = leaveWhenFailed(openAndEnter(way == "keys"));
    field = whole;
    return sayWhatIsLeft(done);
}

// For fields that are set without a press.
base::Result<> filling::awaitUsable() {
    for (const auto deadline = Clock::now() + TimeToBeReady; FlagAt(TRY(ask({"who"})), "disabled");) {
        if (Clock::now() >= deadline) return base::Error::Of(TargetError{acted.Label() + " is disabled"});
        TRY(page.Pause(ctx, 100ms));
    }
    if (page.HeldByPerson) return ErrHeld;
    acted.Tries++;
    page.Progress.NoteInput();
    return {};
}

base::Result<> filling::chooseOption() {
    TRY(awaitUsable());
    const auto& label = wanted.empty() ? text : wanted;
    // Its options may depend on a choice that was made a moment ago.
    for (const auto deadline = Clock::now() + 1s;;) {
        const auto chosen = TRY(ask({"chooseOption", {{"label", label}, {"whole", field.Whole}}}));
        acted.Value = TextAt(chosen, "value");
        if (FlagAt(chosen, "taken")) {
            readWhatWasSet();
            if (acted.Value.contains(TextAt(chosen, "value"))) return {};
            return base::Error(fmt::format("{} did not keep {}: the page put it back to {}", acted.Label(),
                                           text::Quote(label), text::Quote(acted.Value)));
        }
        if (Clock::now() >= deadline)
            return base::Error(fmt::format("no option matches {} in {}; it offers {}", text::Quote(label),
                                           acted.Label(), TextAt(chosen, "options")));
        TRY(page.Pause(ctx, 100ms));
    }
}

base::Result<> filling::setValue(const std::string& type) {
    TRY(awaitUsable());
    const auto set = TRY(ask({"setValue", {{"value", text::Trim(text)}}}));
    acted.Value = TextAt(set, "value");
    if (FlagAt(set, "taken")) {
        readWhatWasSet();
        return {};
    }
    const auto format = std::ranges::find(formats, type, [](const auto& each) { return each.first; });
    return base::Error(fmt::format("{} did not take {}: a {} field wants {}", acted.Label(), text::Quote(text),
                                   type, format == std::end(formats) ? "another value" : format->second));
}

// A page that is on its way to the next one doesn't answer. One that is only busy does in the end.
Answer filling::askUnlessLeft(const ScriptCall& call) {
    for (const auto deadline = Clock::now() + timeToAnswer;;) {
        base::Context brief(ctx, 1s);
        auto answer = AskAbout(brief, page, field, call);
        const bool isBusy = !answer && answer.error().Is(base::ErrDeadline) && !page.Progress.Now().Navigating;
        if (!isBusy || ctx.Cancelled() || Clock::now() >= deadline) return answer;
    }
}

// The page has the last word on what was set. It may also raise a dialog, or go on to the next page.
void filling::readWhatWasSet() {
    const auto shown = askUnlessLeft({"readBack"});
    acted.Dialog = !shown && shown.error().Is(ErrDialog);
    if (shown && At(*shown, "value").is_string()) acted.Value = TextAt(*shown, "value");
}

base::Result<> filling::slide() {
    const auto goal = text::Parse<double>(text::Trim(text));
    if (!goal) return base::Error(fmt::format("{} takes a number, not {}", acted.Label(), text::Quote(text)));
    TRY(awaitUsable());
    TRY(Slide(ctx, page, field, *goal, acted));
    return readBack();
}

base::Result<> filling::tick() {
    const auto word = text::Lower(text::Trim(text));
    const bool on = text::IsOneOf(word, yesWords) || text::EqualFold(word, acted.Name);
    if (!on && !text::IsOneOf(word, noWords))
        return base::Error(fmt::format("{} takes yes or no, not {}", acted.Label(), text::Quote(text)));
    return setTick(on);
}

base::Result<> filling::setTick(bool on) {
    const auto isRight = [&]() -> base::Result<bool> {
        acted.Value = FlagAt(TRY(ask({"who"})), "ticked") ? "checked" : "unchecked";
        return (acted.Value == "checked") == on;
    };
    if (TRY(isRight())) return {};
    if (!on && acted.Role == "radio")
        return base::Error(acted.Label() + " can't be unticked: choose another one of its group");
    TRY(Press(ctx, page, field, acted.Label(), acted));
    pressed = true;
    for (const auto deadline = Clock::now() + 1s; !TRY(isRight());) {
        if (Clock::now() >= deadline)
            return base::Error(fmt::format("{} was pressed, but is still {}", acted.Label(), acted.Value));
        TRY(page.Pause(ctx, 30ms));
    }
    return {};
}

// One of a row of buttons or stars, which has no state to read back.
base::Result<> filling::pick() {
    TRY(Press(ctx, page, field, acted.Label(), acted));
    pressed = true;
    acted.Picked = acted.Name.empty() ? text : acted.Name;
    return {};
}

// What the press has brought: a "calendar", a "clock", a "list", a "field" that has the focus.
Answer filling::awaitOpened(bool typable) {
    const bool date = namesDate(), time = !field.Add && TimeIn(text), several = text.contains(',');
    const auto began = Clock::now();
    for (;;) {
        auto opened =
            TRY(ask({"opened", {{"text", text}, {"date", date}, {"time", time}, {"several", several}}}));
        const auto waited = Clock::now() - began;
        const bool canType = At(opened, "field").is_object();
        if (FlagAt(opened, "calendar") || FlagAt(opened, "clock") || waited >= timeToOpen) return opened;
        const bool listed = FlagAt(opened, "list");
        const bool moreMayCome = date || ((time || FlagAt(opened, "maySelect")) && !listed);
        if (canType ? !moreMayCome || waited >= timeForMore : listed && !date) return opened;
        if (typable && waited >= timeForMore) TRY(ask({"focus"}));  // the page has swallowed the press
        TRY(page.Pause(ctx, 30ms));
    }
}

base::Result<> filling::openAndEnter(bool typable) {
    if (!FlagAt(TRY(ask({"beginChoosing", {{"date", namesDate()}}})), "open"))
        TRY(Press(ctx, page, field, acted.Label(), acted));
    pressed = true;
    auto opened = TRY(awaitOpened(typable));
    if (!At(opened, "button").is_object()) return enter(opened, typable);
    // Most fields take a time as it is typed. A clock or a list is worked for those that want it in another
    // form.
    if (TimeIn(text))
        if (auto typed = enter(opened, typable); typed || !typed.error().Is(errNotTaken)) return typed;
    TRY(PressPart(ctx, page, field, At(opened, "button"), "the button that opens it"));
    return enter(TRY(awaitOpened(typable)), typable);
}

base::Result<> filling::enter(const json::Value& opened, bool typable) {
    const auto& inner = At(opened, "field");
    if (FlagAt(inner, "code")) {
        field.Ref = IntAt(inner, "ref");
        isCode = true;
        return TypeCode(ctx, page, field, text, FlagAt(opened, "isMac"), acted);
    }
    if (field.Add && IntAt(inner, "ref") == field.Ref) {
        TRY(AddText(ctx, page, field, text, acted));
        return readBack();
    }
    if (field.Add) return base::Error(acted.Label() + " was pressed, but shows no text that could be added to");
    if (FlagAt(opened, "calendar")) {
        const auto moment = MomentIn(text);
        const auto picked = moment ? PickMoment(ctx, page, field, *moment, acted)
                                   : PickDates(ctx, page, field, DatesIn(text), acted);
        // A calendar that stays open and has told the field nothing may want a second day.
        const bool isOpen = picked && !acted.Note.empty();
        isHalfDone = isOpen;
        const bool mayType = typable && DatesIn(text).size() < 2;
        if (!mayType || (!isOpen && (picked || !picked.error().Is(ErrCalendarStuck))))
            return leaveWhenFailed(picked);
        const auto note = std::exchange(acted.Note, "");
        const auto typed = ask({"focus"}) ? typeDate() : picked;
        isHalfDone = isOpen && !typed;
        if (typed) return typed;
        acted.Note = note;
        return leaveWhenFailed(picked);
    }
    if (FlagAt(opened, "clock")) return leaveWhenFailed(PickTime(ctx, page, field, *TimeIn(text), acted));
    if (wanted.empty() && (FlagAt(opened, "list") || text.contains(',')))
        if (const auto named = TRY(ask({"entriesNamed", {{"text", text}, {"inner", IntAt(inner, "ref")}}}));
            !ListAt(named, "parts").empty()) {
            const auto whole = text;
            const auto several = chooseEach(At(named, "parts"), typable);
            // "Portland, Oregon" is one place, though the field takes many.
            const bool mayGoOn = !FlagAt(named, "sure") && !choseSome && !page.HeldByPerson;
            if (several || !mayGoOn || EndsTheCall(ctx, several.error())) return several;
            text = whole;
        }
    std::string shown;
    if (FlagAt(opened, "list") && wanted.empty() && (TimeIn(text) || FlagAt(opened, "maySelect")) &&
        TRY(PickEntry(ctx, page, field, {text, 0ms, Choice::None}, acted, shown)))
        return {};
    if (!inner.is_object() && FlagAt(opened, "list"))
        return PickFromList(ctx, page, field, wanted.empty() ? text : wanted, acted);
    if (!inner.is_object())
        return base::Error(acted.Label() +
                           " was pressed, but opened nothing to type in or to choose from; if it shows buttons "
                           "now, press them with browser_click");
    if (IntAt(inner, "ref") != field.Ref) {
        if (acted.Via.empty()) acted.Via = acted.Label();  // the first of several entries has set it
        acted.Role = TextAt(inner, "role");
        acted.Name = TextAt(inner, "name");
        field.Ref = IntAt(inner, "ref");
        TRY(refuseIfBarred(inner));
    }
    const bool isOneDate = DatesIn(text).size() == 1 || MomentIn(text);
    return isOneDate && wanted.empty() ? typeDate() : typeAndPick(opened);
}

// A calendar that stays open lies over the fields that come next.
base::Result<> filling::leaveWhenFailed(base::Result<> picked) {
    if (picked || page.HeldByPerson) return picked;
    const auto open = ask({"mayEscape"});
    if (open && FlagAt(*open, "escape"))
        (void)PressNamedKey(ctx, page, "Escape");  // the failure is what counts
    return picked;
}

// The page may have made something else of what it refused.
base::Result<> filling::sayWhatIsLeft(base::Result<> done) {
    if (done || page.HeldByPerson || page.Progress.Now().Navigating) return done;
    const auto& why = done.error().Text();
    base::Context brief(ctx, 2s);
    auto left = AskAbout(brief, page, field, {"leftBehind", {{"leave", false}}});
    const auto isTold = [&] {
        return !left || !FlagAt(*left, "changed") || why.contains(text::Quote(TextAt(*left, "value")));
    };
    if (isTold()) return done;
    if (FlagAt(*left, "wasEmpty")) {
        const auto old = AskAbout(brief, page, field, {"selectOldText"});
        if (old && FlagAt(*old, "some") && PressNamedKey(brief, page, "Backspace"))
            left = AskAbout(brief, page, field, {"leftBehind", {{"leave", true}}});
        if (isTold()) return done;
    }
    const auto value = TextAt(*left, "value");
    return done.error().WithText(
        fmt::format("{}; the field now {}", why, value.empty() ? "is empty" : "reads " + text::Quote(value)));
}

base::Result<> filling::chooseEach(const json::Value& entries, bool typable) {
    const auto whole = field;
    std::vector<std::string> chosen;
    for (const auto& entry : List(entries)) {
        field = whole;
        text = json::Text(&entry);
        acted.Picked = acted.Note = "";
        acted.Entered = false;
        auto done = openAndEnter(typable);
        // A field may make a choice of any text, and not look like one that does.
        if (done && acted.Picked.empty() && !acted.Entered) TRY(enterAsChoice());
        if (done && acted.Picked.empty() && !acted.Entered)
            done = base::Error(fmt::format("{} was typed, but not chosen. {}", text::Quote(text), acted.Note));
        if (!done && !chosen.empty()) return done.error().Wrap(text::Join(chosen, ", ") + " was chosen, then");
        TRY(done);
        chosen.push_back(text);
        choseSome = true;
    }
    acted.Picked = text::Join(chosen, ", ");
    acted.Note.clear();  // it was said of the last one only
    const auto inner = std::exchange(field, whole).Ref;
    const auto after = TRY(ask({"showsPicked", {{"picked", entries}, {"inner", inner}}}));
    const auto missing = ListAt(after, "missing");
    if (missing.empty()) return {};
    if (ListAt(after, "shown").empty()) {
        acted.Note = "The field shows none of them: look whether the page has taken them.";
        return {};
    }
    return base::Error(fmt::format("{} does not show {} as chosen: it now reads {}", acted.Label(),
                                   text::Quote(json::Text(&missing.front())),
                                   text::Quote(TextAt(after, "value"))));
}

base::Result<> filling::enterAsChoice() {
    if (page.HeldByPerson) return ErrHeld;
    TRY(PressBareEnter(ctx, page));
    TRY(page.Pause(ctx, 100ms));
    const auto shown = TRY(ask({"showsPicked", {{"picked", json::Array{text}}, {"inner", field.Ref}}}));
    acted.Entered = ListAt(shown, "missing").empty() && !FlagAt(TRY(ask({"afterTyping"})), "typed");
    return {};
}

base::Result<> filling::typeDate() {
    const auto moment = MomentIn(text);
    json::Object given{{"date", moment ? moment->Date : text}};
    if (moment) given["time"] = moment->Time.Hour * 60 + moment->Time.Minute;
    text = TextAt(TRY(ask({"dateToType", given})), "text");
    TRY(type());
    return commit(std::move(given));
}

base::Result<> filling::commit(json::Object given) {
    const auto after = TRY(ask({"commitDate", std::move(given)}));
    if (FlagAt(after, "shows")) return readBack();
    acted.Value = TextAt(after, "value");
    const auto fault = TextAt(after, "fault");
    return base::Error(
        errNotTaken, fmt::format("{} did not take {}: it reads {}{}; type it in the form that the field shows",
                                 acted.Label(), text::Quote(text), text::Quote(acted.Value),
                                 fault.empty() ? "" : ", and the page says " + text::Quote(fault)));
}

base::Result<> filling::typeAndPick(const json::Value& opened) {
    TRY(type());
    std::string shown;
    if (!wanted.empty() && !TRY(PickEntry(ctx, page, field, {wanted, timeToSuggest}, acted, shown)))
        return base::Error(
            ErrNoSuggestion,
            fmt::format("typed {} into {}, but no suggestion reading {} appeared within {}s{}",
                        text::Quote(text), acted.Label(), text::Quote(wanted), timeToSuggest.count(),
                        shown.empty() ? "" : "; the list shows " + shown));
    if (wanted.empty() && !text.empty())
        TRY(PickWhatWasTyped(ctx, page, field, {text, FlagAt(opened, "maySelect"), FlagAt(opened, "list")},
                             acted));
    if (!acted.Picked.empty()) return {};
    if (const auto time = TimeIn(text)) {
        TRY(commit({{"time", time->Hour * 60 + time->Minute}}));
        acted.Note = "";  // its list may offer every half hour only
        return {};
    }
    TRY(readBack());
    if (!readsOtherwise) return {};
    if (tookOthers)
        return base::Error(
            fmt::format("{} holds only {} now: look whether the page has taken the rest before "
                        "you type it again",
                        acted.Label(), text::Quote(text::Trim(acted.Value))));
    // A mask may put the caret back a moment after the focus came, between the first characters.
    TRY(type());
    TRY(readBack());
    if (!readsOtherwise) return {};
    return base::Error(fmt::format("{} did not take {}: it reads {}", acted.Label(), text::Quote(text),
                                   text::Quote(acted.Value)));
}

base::Result<> filling::type() {
    TRY(DeleteOldText(ctx, page, field));
    const auto kind = TRY(ask({"beginTyping"}));
    // What has just opened, or closed, may take the focus a moment later.
    for (const auto deadline = Clock::now() + 500ms;
         !FlagAt(TRY(ask({"keepsFocus"})), "kept") && Clock::now() < deadline;) {
        TRY(page.Pause(ctx, 30ms));
        TRY(ask({"focus"}));
    }
    if (FlagAt(kind, "isEditor") && text.contains('\n'))
        TRY(TypeIntoEditor(ctx, page, field, text, FlagAt(kind, "isParagraph"), acted));
    else
        TRY(TypeInto(ctx, page, field, acted.Label(), text));
    const auto after = TRY(ask({"who"}));
    // "Sailing," is a tag as soon as the comma has come.
    if (!text::Trim(text).empty() && FlagAt(after, "empty") &&
        !FlagAt(TRY(ask({"isTagged", {{"text", text}}})), "tagged"))
        return base::Error(acted.Label() + " did not take the text: it is still empty");
    if (wanted.empty()) TRY(ask({"commitNumber"}));
    return {};
}

base::Result<> filling::readBack() {
    if (page.Progress.Now().Navigating) return {};
    const auto read = TRY(ask({"readBack", {{"text", text}}}));
    acted.Value = TextAt(read, "value");
    readsOtherwise = FlagAt(read, "otherwise");
    tookOthers = FlagAt(read, "tookOthers");
    const auto add = [&](const std::string& note) {
        if (!acted.Entered && !acted.Note.contains(note)) acted.Note += (acted.Note.empty() ? "" : " ") + note;
    };
    if (FlagAt(read, "list")) add("It stands there as one text.");
    if (FlagAt(read, "awaitsEnter")) add("It only stands there until Enter is pressed.");
    return {};
}

base::Result<> filling::Note() {
    if (isHalfDone || isCode || page.Progress.Now().Navigating) return {};
    const auto noted = askUnlessLeft({"noteFill", {{"call", page.Fills.load()}}});
    // It may have gone with its page.
    if (noted || !noted.error().Is(base::ErrDeadline) || page.Progress.Now().Navigating) return {};
    return base::Error(acted.Label() + " was filled, but the page has not answered since: look what it shows");
}

}  // namespace

base::Result<> FillField(base::Context& ctx, PageCore& page, Element field, const std::string& text,
                         const std::string& wanted, Acted& acted, bool* pressed) {
    filling one(ctx, page, text, wanted, acted);
    auto done = one.Run(std::move(field));
    if (done) done = one.Note();
    if (pressed) *pressed = one.Pressed();
    return done;
}

}  // namespace browser
