#include "cli/tui/loop.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>

#include "base/process/console.h"
#include "base/process/signals.h"
#include "cli/term/live_view.h"
#include "cli/term/terminal.h"
#include "config/terminal.h"

namespace cli::tui {
namespace {

using namespace std::chrono_literals;

constexpr auto frameTime = 16ms;
constexpr auto sizeSettles = 50ms;  // a window that is being dragged reports many sizes
constexpr auto feltAsStuck = 250ms;
constexpr auto never = Clock::time_point::max();

bool pressed(std::span<const term::Input> inputs, std::string_view chord) {
    return std::ranges::any_of(inputs, [&](const auto& input) {
        const auto* key = std::get_if<term::Key>(&input);
        return key && key->Chord() == chord;
    });
}

base::Terminal::Size sizeOf(int output) {
    const auto size = base::TerminalSize(output);
    return size && size->Columns > 0 && size->Rows > 0 ? *size : base::Terminal::Size{};
}

class loop {
public:
    loop(base::Context& parent, Program& program, Inbox& inbox, term::Terminal& terminal)
        : ctx(parent), program(program), inbox(inbox), terminal(terminal) {}
    ~loop() {
        ctx.Cancel();
        inbox.Close();
    }

    base::Result<> Run() {
        TRY(takeTerminal());
        terminal.AskForBackground();
        reader = std::jthread([this] { readKeys(); });
        const auto ended = turn();
        const auto left = leaveScreen();
        return ended ? left : ended;
    }

private:
    base::Result<> turn() {
        while (!program.Done()) {
            if (Clock::now() >= drawAt()) TRY(draw());
            base::Context waiting(ctx, drawAt());
            if (const auto message = inbox.Pop(waiting)) apply(*message);
            // With a bound, or a fast sender would keep every frame away.
            for (std::size_t count = 0; count < InboxCapacity && !program.Done(); count++) {
                const auto message = inbox.TryPop();
                if (!message) break;
                apply(*message);
            }
            for (const auto& inputs : takeTyped()) apply([&](auto& applying) { handle(applying, inputs); });
            TRY(ctx.Check());
        }
        return {};
    }

    Clock::time_point drawAt() const {
        if (resizedAt) return *resizedAt + sizeSettles;  // rows of the old width would tear the screen
        return changed ? drawnAt + frameTime : turnsAt;
    }

    void apply(const std::function<void(base::Context&)>& message) {
        base::Context applying(ctx);
        setCurrent(&applying);
        message(applying);
        setCurrent(nullptr);
        changed = true;
    }

    base::Result<> draw(bool live = true) {
        if (std::exchange(resizedAt, std::nullopt)) {
            view.Resize(size);
            program.Resized();
        }
        auto frame = program.Draw({.Width = size.Columns, .Room = static_cast<int>(view.Room()), .Dark = dark});
        if (frame.Clear) view.Clear();
        if (frame.Mouse != mouse) terminal.ReportMouse(mouse = frame.Mouse);
        if (!live) frame.Live.clear();
        changed = false;
        drawnAt = Clock::now();
        turnsAt = frame.Until;
        return view.Draw(frame.From, frame.Finished, frame.Live);
    }

    base::Result<> takeTerminal() {
        TRY(terminal.SetRawMode());
        terminal.ReportFocus();
        terminal.TellKeysApart();
        mouse = false;
        return {};
    }

    // The shell's prompt is to stand right below the finished rows.
    base::Result<> leaveScreen() { return draw(false); }

    base::Result<> suspend() {
        TRY(leaveScreen());
        terminal.Suspend();
        TRY(takeTerminal());
        view.Resume();
        measure();  // the shell got the signal, if there was one
        return {};
    }

    void measure() {
        const auto before = std::exchange(size, sizeOf(terminal.Output));
        if (before.Columns != size.Columns || before.Rows != size.Rows) resizedAt = Clock::now();
    }

    void handle(base::Context& applying, const std::vector<term::Input>& inputs) {
        for (const auto& input : inputs)
            if (const auto* background = std::get_if<term::Background>(&input)) dark = background->Dark;
        program.Handle(applying, inputs);
        if (!pressed(inputs, "ctrl+z")) return;
        if (const auto resumed = suspend(); !resumed) ctx.Cancel(resumed.error());
    }

    // These two run on other threads.

    void readKeys() {
        term::Keyboard keyboard;
        for (;;) {
            auto inputs = keyboard.Read(ctx, terminal);
            if (!inputs) return ctx.Cancel(inputs.error());
            // Never waits, so that Ctrl+C is seen whatever the loop does. A full inbox wakes that anyway.
            std::lock_guard lock(mutex);
            if (pressed(*inputs, "ctrl+c") && current && Clock::now() - currentSince > feltAsStuck)
                current->Cancel();
            typed.push_back(*std::move(inputs));
            inbox.TryPush([](auto&) {});
        }
    }

    // Ending by the ordinary way ends the commands that the program has started, too.
    void onSignal(int signal) {
        if (signal != SIGWINCH) return ctx.Cancel(base::Error(std::string("signal: ") + ::strsignal(signal)));
        (void)inbox.Push(ctx, [this](auto&) { measure(); });  // fails only when the loop is ending
    }

    void setCurrent(base::Context* applying) {
        std::lock_guard lock(mutex);
        current = applying;
        currentSince = Clock::now();
    }

    std::vector<std::vector<term::Input>> takeTyped() {
        std::lock_guard lock(mutex);
        return std::exchange(typed, {});
    }

    base::Context ctx;
    Program& program;
    Inbox& inbox;
    term::Terminal& terminal;

    // The loop's own.
    base::Terminal::Size size = sizeOf(terminal.Output);
    term::LiveView view{terminal.Output, size, !config::NoColour()};
    bool dark = true, mouse = false;
    bool changed = true;  // since the last frame
    Clock::time_point drawnAt, turnsAt = never;
    std::optional<Clock::time_point> resizedAt;

    // Guarded by mutex.
    std::mutex mutex;
    base::Context* current = nullptr;  // of the message that is being applied
    Clock::time_point currentSince;
    std::vector<std::vector<term::Input>> typed;  // as it has arrived

    // Last, so that they have ended before the fields they use go.
    base::SignalWatch signals{{SIGWINCH, SIGHUP, SIGINT, SIGTERM}, [this](int signal) { onSignal(signal); }};
    std::jthread reader;
};

}  // namespace

base::Result<> RunLoop(base::Context& ctx, Program& program, Inbox& inbox, int input, int output) {
    const auto terminal = TRY(term::NewTerminal(input, output));
    return loop(ctx, program, inbox, *terminal).Run();
}

}  // namespace cli::tui
