// One tab of the browser: its page, who holds it, and what the person does in it.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "assistant/browser/page/page.h"
#include "assistant/browser/tab/control.h"
#include "assistant/browser/tab/state.h"

namespace browser {

struct TabCore;

// Safe to use from several threads while its Host lives. A closed tab answers with ErrGone.
class Tab {
public:
    explicit Tab(std::shared_ptr<TabCore> core);

    const std::string& ID() const;
    std::string Owner() const;  // the chat
    TabInfo Info() const;
    browser::Page& Page();  // lives as long as the Tab
    browser::Control& Control();
    bool HeldByPerson() const;
    bool Sealed() const;  // its pages reach no network

    base::Result<> Navigate(base::Context& ctx, const std::string& address);  // does not wait for the page
    base::Result<> OpenAndSettle(base::Context& ctx, const std::string& address, Duration budget);
    Change Settle(base::Context& ctx, Duration budget);  // of a tab that has just opened

    std::optional<Dialog> PendingDialog() const;
    base::Result<> AnswerDialog(base::Context& ctx, bool accept, const std::string& promptText);

    // The person's. For those that navigate, call Control().UserInput() first.
    void StartNavigate(const std::string& typed);
    base::Result<> Reload(base::Context& ctx);
    base::Result<> History(base::Context& ctx, int step);
    base::Result<> SetDevice(base::Context& ctx, const std::string& device);
    void Key(const KeyInput& key);  // these three never wait
    void Mouse(const MouseInput& mouse);
    void InsertText(const std::string& text);
    std::string Selection() const;
    base::Result<> Pick(base::Context& ctx, int picker, int index, const std::string& value, bool cancel);
    base::Result<> ChooseFiles(base::Context& ctx, const std::vector<std::string>& paths);
    base::Result<> AnswerLocation(base::Context& ctx, bool allow);

    TabCore& Core() const { return *core; }  // for this module only

private:
    const std::shared_ptr<TabCore> core;
};

using TabPtr = std::shared_ptr<Tab>;

}  // namespace browser
