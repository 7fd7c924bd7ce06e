// What the agent did on its pages, by chat: the stuff that recipes are made of. acting.h writes it.
#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "assistant/skills/recipe.h"
#include "base/time.h"

namespace tools {

// What a step does at its place in a path, by the words of the page.
enum class StepMeaning {
    Plain,
    Pays,     // it orders for money, or takes a card's or a bank account's details
    SignsIn,  // to an account that is there
    Details,  // the field takes the person's details
};

struct RecordedStep {
    // "open", "click", "check", "type", "press", "attach" or "answer"; of a replay, the step's.
    std::string Action;
    std::string Role{}, Name{};
    int Same = 0;                  // visible elements of that role and name
    std::string Context{};         // the text that tells it from those
    std::string Place{}, Under{};  // as in browser::Identity
    std::string Text{};            // the address, what was typed or set, the keys; empty for a secret field
    std::string Choose{};
    bool Whole = false;   // of a select: the option reads just as Text
    bool Add = false;     // the text came behind what the field held
    std::string Kind{};   // of a secret field: "card", "password", "otp" or "upi"
    std::string Field{};  // its name attribute or id
    // The page's address; empty where it was not taken.
    std::string Before{}, After{};
    bool Changed = false;                             // something on the page
    std::optional<assistant::RecipeStep> Template{};  // the step of a recipe that it stands for
    bool Decision = false;                            // it belongs to a choice at a recipe's "decide"
    StepMeaning Means{};                              // known only while a recipe is made of it
    base::Time At{};
    base::Time Asked{};  // as in BrowserChat: what was done for one message has the same

    bool Navigated() const { return !Before.empty() && !After.empty() && Before != After; }
};

// Keeps the newest 400 steps of each of the 50 chats that acted last: those that led to where the agent is now.
// What it did in another tab, and came back from, is no part of that. Safe to use from several threads.
class ActionLog {
public:
    void Add(const std::string& session, RecordedStep step);  // without Text and Choose when it has a Kind
    // The tab went back to `address`: forgets the last step that led away from there, and all after it.
    void Back(const std::string& session, std::string_view address);
    std::string Tab(const std::string& session) const;  // where the last step led; empty: not known
    // The next step is done in `tab`. `opened`: by the last one.
    void Enter(const std::string& session, const std::string& tab, bool opened);
    void GoOn(const std::string& session, const std::string& tab);    // its tab closed itself, and led there
    void Leave(const std::string& session, const std::string& tab);   // the agent closed it
    std::vector<RecordedStep> All(const std::string& session) const;  // oldest first
    int Size(const std::string& session) const;
    void MarkDecisions(const std::string& session, int start, const assistant::RecipeStep& step);

private:
    using path = std::deque<RecordedStep>;
    struct chat {
        path Steps;
        std::string Tab;
        std::map<std::string, path> Left;  // those to other tabs
    };

    mutable std::mutex mutex;
    std::map<std::string, chat> chats;
};

bool SameAddress(std::string_view one, std::string_view other);  // but for "/" and "#" at their ends
std::string PathOf(std::string_view address);                    // with its fragment
bool LooksLikeDate(std::string_view text);                       // YYYY-MM-DD

struct RoleAndName {
    std::string Role, Name;
};
RoleAndName SplitLabel(std::string_view label);  // `button "From"`

}  // namespace tools
