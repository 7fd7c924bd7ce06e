/*
 * Keeps a block of status lines moving on a terminal while other work goes on. A thread wakes once
 * a frame, asks the states for their text and writes over the frame before. Stopping takes the
 * same mutex as drawing, so no frame can follow the clearing. That mutex is held while states are
 * asked or stopped, so a state must not call back into Progress from there.
 */
#include "cli/progress/progress.h"

#include <array>
#include <chrono>
#include <string_view>

#include "base/process/console.h"
#include "base/text.h"

namespace cli::progress {
namespace {

using namespace std::chrono_literals;

constexpr auto frameTime = 100ms;
constexpr std::string_view hideCursor = "\x1b[?25l", showCursor = "\x1b[?25h";
constexpr std::string_view beginUpdate = "\x1b[?2026h", endUpdate = "\x1b[?2026l";  // drawn as one piece
constexpr std::string_view up = "\x1b[A", toColumnOne = "\x1b[1G", eraseRest = "\x1b[K", eraseLine = "\x1b[2K";

}  // namespace

Progress::Progress(int descriptor)
    : descriptor(descriptor), drawing([this](std::stop_token stop) { redraw(stop); }) {}

Progress::~Progress() {
    // The lock lasts only for the if statement: StopAndClear takes the same mutex, which can't be
    // locked twice.
    if (std::lock_guard lock(mutex); stopped) return;
    StopAndClear();
}

void Progress::Add(std::shared_ptr<State> state) {
    std::lock_guard lock(mutex);
    states.push_back(std::move(state));
}

void Progress::redraw(std::stop_token stop) {
    std::unique_lock lock(mutex);
    // Waiting leaves the mutex free for Add and StopAndClear. It returns false both at a timeout
    // and at a stop request, so the token is asked as well.
    while (!stopping.wait_for(lock, stop, frameTime, [this] { return stopped; }) && !stop.stop_requested())
        (void)base::Print(descriptor, drawLocked());  // a terminal that is gone needs no progress
}

std::string Progress::drawLocked() {
    const auto size = base::TerminalSize(descriptor);
    const std::size_t height = size ? static_cast<std::size_t>(size->Rows) : 24;
    std::string out;
    out.append(beginUpdate).append(hideCursor);
    // The cursor stands on the last line drawn: three lines take two steps up, one or none takes
    // no step.
    for (std::size_t line = 1; line < lines; line++) out += up;
    out += toColumnOne;
    lines = std::min(states.size(), height);  // the last ones, when they are too many
    for (auto at = states.size() - lines; at < states.size(); at++) {
        out.append(states[at]->String()).append(eraseRest);
        if (at + 1 < states.size()) out += '\n';
    }
    return out.append(showCursor).append(endUpdate);
}

bool Progress::StopAndClear() {
    std::lock_guard lock(mutex);
    const bool first = !std::exchange(stopped, true);
    std::string out(hideCursor);
    if (first) {
        stopping.notify_all();
        for (const auto& state : states) state->Stop();
        // States added since the last frame are drawn first, so that `lines` and the cursor fit
        // the erasing below, which goes from the last line up.
        out += drawLocked();
        for (std::size_t line = 0; line < lines; line++)
            out.append(line > 0 ? up : "").append(eraseLine).append(toColumnOne);
    }
    (void)base::Print(descriptor, out += showCursor);
    return first;
}

Spinner::Spinner(std::string message)
    : message(std::move(message)), started(std::chrono::steady_clock::now()) {}

void Spinner::SetMessage(std::string text) {
    std::lock_guard lock(mutex);
    message = std::move(text);
}

std::string Spinner::String() {
    static constexpr std::array<std::string_view, 10> frames{"⠋", "⠙", "⠹", "⠸", "⠼", "⠴", "⠦", "⠧", "⠇", "⠏"};
    std::lock_guard lock(mutex);
    std::string out;
    if (!message.empty()) out.append(text::Trim(message)).append(" ");
    // After 1250 ms this is 12, which shows frame 2.
    const auto turned = (std::chrono::steady_clock::now() - started) / frameTime;
    if (!stopped) out.append(frames[static_cast<std::size_t>(turned) % frames.size()]).append(" ");
    return out;
}

void Spinner::Stop() {
    std::lock_guard lock(mutex);
    stopped = true;
}

}  // namespace cli::progress
