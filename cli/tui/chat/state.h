// The chat's state, and what joins its parts. Only the loop's thread touches it. Its functions lie in one file
// for each subject: keys.cpp, commands.cpp, runs.cpp, models.cpp and view.cpp.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "assistant/run/session.h"
#include "base/threads.h"
#include "cli/tui/chat/composer/completions.h"
#include "cli/tui/chat/composer/keybindings.h"
#include "cli/tui/chat/composer/vim.h"
#include "cli/tui/chat/conversation.h"
#include "cli/tui/chat/dialogs/approval.h"
#include "cli/tui/chat/dialogs/inspector.h"
#include "cli/tui/chat/dialogs/model_picker.h"
#include "cli/tui/chat/dialogs/sign_in.h"
#include "cli/tui/chat/dialogs/think_picker.h"
#include "cli/tui/chat/job.h"
#include "cli/tui/chat/setup.h"
#include "cli/tui/chat/transcript/transcript.h"

namespace cli::tui::chat {

class Chat : public Program {
public:
    Chat(base::Context& parent, Inbox& inbox, Options options);
    ~Chat() override { life.Cancel(); }

    void Handle(base::Context& ctx, std::span<const term::Input> inputs) override;
    void Resized() override { transcript.Reprint(); }
    Frame Draw(const Screen& screen) override;
    bool Done() const override { return quitting; }

    std::vector<sdk::Message> Messages() const;  // without the round that a run is in

private:
    // A run or a manual compaction; they never overlap.
    struct work {
        std::shared_ptr<chat::Job> Job;
        std::size_t Before = 0;                  // messages of the conversation
        bool Heard = false;                      // an event has come
        bool ErrorShown = false;                 // by an event
        std::optional<std::int64_t> Compacting;  // the summary's tokens so far
        std::string Retry;                       // why the model is asked again
    };
    struct question {
        ApprovalPrompt Prompt;
        std::shared_ptr<base::Queue<assistant::Approval>> Reply;
        Clock::time_point Since;
        std::deque<assistant::Event> Later;  // held back, so that nothing moves while the person reads
    };
    struct signingIn {
        SignInPrompt Prompt;
        std::shared_ptr<chat::Job> Job;
    };

    // state.cpp
    const Options& options() const { return setup.Now(); }
    std::shared_ptr<Job> start(std::function<void(const std::shared_ptr<Job>&)> body);  // null: it says why
    void fail(std::string text);
    std::int64_t estimatedTokens() const { return setup.Tokens() + conversation.Tokens(); }
    Completions completions() { return {composer, options().Skills.get(), options().WorkingDir}; }

    // keys.cpp
    void press(base::Context& ctx, const term::Key& key);
    bool pressInDialog(base::Context& ctx, const term::Key& key);
    void pressInComposer(base::Context& ctx, const term::Key& key);
    void perform(base::Context& ctx, KeyAction action);
    void goOnTyping(const term::Key& key);
    void paste(std::string_view text);
    bool attach(std::string_view text);
    void moveVertically(int direction);
    void interrupt();
    void escape();
    void armQuit(std::string_view chord);
    void disarm();
    bool hasDialog() const { return inspector || approval || signIn || modelPicker || thinkPicker; }

    // commands.cpp
    void submit(base::Context& ctx);
    bool runCommand(base::Context& ctx, const Invocation& command);
    bool runPlainCommand(base::Context& ctx, std::string_view name);
    bool namesAttachment(std::string_view text) const;
    void tell(const base::Result<std::string>& outcome);
    void setThink(std::string_view word);
    void toggleTools(base::Context& ctx, std::string_view arguments);
    void systemCommand(std::string_view arguments);
    void skillsCommand(base::Context& ctx, std::string_view arguments);
    void importSkills(base::Context& ctx, const std::string& source);
    void toggleVim();
    sdk::ChatRequest requestPreview() const;
    void inspect(std::string_view arguments);
    void save(std::string_view arguments);
    void resetChat();

    // runs.cpp
    void send(Draft draft, const std::optional<Invocation>& skill);
    void startRun(sdk::Message message, const std::string& skill);
    assistant::SessionOptions sessionOptions();
    void apply(const assistant::Event& event);
    void ask(const assistant::ApprovalRequest& request,
             std::shared_ptr<base::Queue<assistant::Approval>> reply);
    void answer(const assistant::Approval& decided);
    void togglePermissionMode();
    bool stop();
    void endRun(assistant::RunOutcome outcome);
    void startCompaction(base::Context& ctx);
    void endCompaction(base::Result<assistant::CompactionResult> result);
    void skipCompaction(std::string_view why);

    // models.cpp
    void openModelPicker(base::Context& ctx, std::string_view filter, bool atStart);
    bool takeUnlistedModel(base::Context& ctx, std::string_view name);
    void selectModel(base::Context& ctx);
    void switchModel(base::Context& ctx, const std::string& model);
    void checkCloudModel();
    void startSignIn(SignInPrompt prompt);
    void endSignIn(base::Context& ctx, const base::Result<>& outcome);

    // view.cpp
    void addBottom(Frame& frame, const Screen& screen);
    term::Rows statusRows(Frame& frame, int width) const;
    std::string notification() const;
    term::Rows footerRows(int width) const;

    base::Context life;  // of all jobs
    Inbox& inbox;

    Setup setup;
    Conversation conversation;
    std::int64_t reportedTokens = 0;  // the engine's count of it; 0: only the estimate is known
    Transcript transcript;
    std::optional<work> busy;

    Composer composer;
    Clock::time_point typedAt;  // last, into the composer
    Vim vim;
    std::optional<Keybindings> bindings;  // read at the first key

    // The first of these that is open gets the keys, and is what the person sees.
    std::optional<Inspector> inspector;
    std::optional<question> approval;
    std::optional<signingIn> signIn;
    std::optional<ModelPicker> modelPicker;
    std::optional<ThinkPicker> thinkPicker;

    std::string status;  // empty: ready
    std::string permissionNotice;
    std::string armed;  // the key whose second press does something
    Clock::time_point armedUntil = Clock::time_point::max();
    bool quitting = false;

    base::Threads threads;  // last, so that they have ended before the fields they use go
};

}  // namespace cli::tui::chat
