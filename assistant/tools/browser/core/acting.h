// Acts on a chat's pages, waits until they have settled, and logs what came of it. Nothing else in
// assistant/tools/browser presses, fills or opens anything.
#pragma once
#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/core/cycle.h"

namespace tools {

enum class DeedKind { Press, Fill, Keys, Open, Back, Attach, Answer };

struct Deed {
    DeedKind Kind = DeedKind::Press;
    browser::Target Target{};          // of keys: none is what has the focus
    std::string Text{};                // what is filled in, the keys, the address, what a dialog asks for
    std::string Choose{};              // of a fill: the suggestion to pick
    bool Submit = false;               // of a fill: Enter afterwards
    std::vector<std::string> Files{};  // whole paths
    bool Accept = false;               // of a dialog
    bool Sealed = false;               // opened where no network is reached
    bool Aside = false;                // it only clears the way for another one, and is not logged
    // Of a recipe's run.
    std::optional<assistant::RecipeStep> Template{};  // the step that it carries out
    bool Decision = false;                            // it is the choice that this step asks for
};

struct Done {
    std::string Sentence{};
    browser::Acted Acted{};
    tools::Linger Linger = Linger::None;
};

enum class Pace { Brisk, Patient };  // Brisk: another deed follows, and waits for its own element

// One call of a tool, on its thread. The chat must outlive it.
class Acting {
public:
    explicit Acting(const BrowserChat& chat) : chat(chat) {}

    // The chat's current tab, watched from here on.
    base::Result<browser::TabPtr> Begin(base::Context& ctx);
    // Begins by itself. A failure about the target carries a TargetError.
    base::Result<Done> Do(base::Context& ctx, const Deed& deed);
    // Waits until the page has settled, and logs what was done since Begin.
    browser::Change Settle(base::Context& ctx, Pace pace);
    base::Result<browser::Change> Finish(base::Context& ctx);  // of the whole call

    // For the model, with the candidates or the page's elements.
    base::Error Explain(base::Context& ctx, const base::Error& error) const;
    browser::Tab& Tab() const { return *tab; }  // once begun

private:
    struct note {
        RecordedStep Step;
        browser::Target Target;
        std::string Tick;  // of a box that was pressed: its state before that
    };

    base::Result<> takeTabFor(base::Context& ctx, const Deed& opening);
    base::Result<> perform(base::Context& ctx, const Deed& deed, Done& done);
    base::Result<> fill(base::Context& ctx, const Deed& deed, Done& done);
    base::Result<> answer(base::Context& ctx, const Deed& deed, Done& done);
    base::Result<> lookAgain(base::Context& ctx);
    void log(base::Context& ctx, const browser::Change& change);
    std::string finalTick(base::Context& ctx, const note& noted);

    const BrowserChat& chat;
    browser::TabPtr tab;
    std::optional<int> generation;  // of the browser in which this call began to act
    std::optional<browser::Watch> watch;
    Linger linger = Linger::None;
    bool unlooked = false;    // something was filled, and not looked at again
    std::vector<note> notes;  // since Begin
};

// Goes on with the log of what led to the current tab. What reads the log calls it first.
void FollowTab(const BrowserChat& chat);

struct OpenedTab {
    std::string Address;
    browser::TabPtr Tab{};
    base::Result<> Loaded = base::Error("it could not be loaded");
};
// Each in a tab of its own, loaded side by side. The last one is the agent's then.
base::Result<std::vector<OpenedTab>> OpenTabs(base::Context& ctx, const BrowserChat& chat,
                                              const std::vector<std::string>& addresses);

// For what may send a page off. Fails when an earlier call of the same answer was not carried out: it may have
// been to enter something there.
base::Result<> CheckAllEntered(const base::Context& ctx);

// A call of one deed, in the tab that the arguments mean: what it did, and what changed.
base::Result<std::string> ActOnce(base::Context& ctx, const BrowserChat& chat,
                                  const assistant::Arguments& arguments, const Deed& deed);

}  // namespace tools
