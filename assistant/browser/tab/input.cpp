/*
 * Carries the person's keys, mouse and inserted text to the page in the order they came. The Tab
 * methods turn each input into a DevTools command and hand it to InputQueue::Add, which merges it
 * into the last waiting event or appends it. One command is under way at a time: its answer calls
 * sendNext, which takes the next from the front. The sending flag, guarded by the queue's mutex,
 * says whether such a chain is running, so that Add starts one only when none is.
 */
#include "assistant/browser/tab/input.h"

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/tab/tab_core.h"

namespace browser {
namespace {

// Once this many events wait, a new one that cannot be merged is dropped.
constexpr std::size_t mostWaiting = 512;

// Folds next into waiting when both are moves or both are wheel turns. Add offers only the newest
// waiting event, so a press between two moves keeps them apart.
bool merge(json::Object& waiting, json::Object& next) {
    const auto type = json::Text(next.if_contains("type"));
    if ((type != "mouseMoved" && type != "mouseWheel") || json::Text(waiting.if_contains("type")) != type)
        return false;
    if (waiting["modifiers"] != next["modifiers"]) return false;
    // The distances add up while the position comes from the newer event: a waiting deltaY of 40
    // and a new one of 60 become 100. as_double needs real doubles, which MouseInput supplies.
    for (const auto* delta : {"deltaX", "deltaY"})
        next[delta] = next[delta].as_double() + waiting[delta].as_double();
    waiting = std::move(next);
    return true;
}

// Buttons is a bit mask, and the left button wins: 3, left and right together, gives "left".
std::string_view heldButton(int buttons) {
    if (buttons & 1) return "left";
    if (buttons & 2) return "right";
    return buttons & 4 ? "middle" : "none";
}

}  // namespace

void InputQueue::Add(std::string_view method, json::Object parameters) {
    {
        std::lock_guard lock(mutex);
        const bool merged = !events.empty() && merge(events.back().Parameters, parameters);
        if (!merged && events.size() < mostWaiting) events.push_back({method, std::move(parameters)});
        // Whoever finds the flag already set leaves the event to the running chain.
        if (std::exchange(sending, true)) return;
    }
    sendNext();
}

void InputQueue::sendNext() {
    std::unique_lock lock(mutex);
    sending = !events.empty();
    if (!sending) return;
    auto next = std::move(events.front());
    events.pop_front();
    // The callback locks the same mutex, so it must be free before the command goes out.
    lock.unlock();
    session.Tell(next.Method, std::move(next.Parameters), [self = shared_from_this()](devtools::Answer answer) {
        if (!answer && !answer.error().Is(ErrRefused)) {
            std::lock_guard lock(self->mutex);
            self->events.clear();  // they were meant for a page that is no longer in front
        }
        // Runs after a failure too: on an emptied queue it resets sending, without which Add would
        // never start another chain.
        self->sendNext();
    });
}

void Tab::Key(const KeyInput& key) {
    // Letting go of a key does not count as a new act of the person.
    if (key.Type != "keyUp") core->PersonActs();
    json::Object event{{"type", key.Type},         {"key", key.Key},
                       {"code", key.Code},         {"windowsVirtualKeyCode", key.KeyCode},
                       {"text", key.Text},         {"modifiers", key.Modifiers},
                       {"location", key.Location}, {"autoRepeat", key.Repeat}};
    event["commands"] = json::Array(key.Commands.begin(), key.Commands.end());
    core->Input->Add("Input.dispatchKeyEvent", std::move(event));
}

void Tab::Mouse(const MouseInput& mouse) {
    const bool pressed = mouse.Type == "mousePressed";
    // takePicker places a picker relative to this point.
    if (pressed) {
        core->PersonActs();
        std::lock_guard lock(core->Mutex);
        core->PressX = mouse.X;
        core->PressY = mouse.Y;
    }
    // A drag selects only when its moves name the button.
    const auto button = mouse.Button.empty() ? heldButton(mouse.Buttons) : mouse.Button;
    core->Input->Add("Input.dispatchMouseEvent", {{"type", mouse.Type},
                                                  {"x", mouse.X},
                                                  {"y", mouse.Y},
                                                  {"button", button},
                                                  {"buttons", mouse.Buttons},
                                                  {"clickCount", mouse.ClickCount},
                                                  {"modifiers", mouse.Modifiers},
                                                  {"deltaX", mouse.DeltaX},
                                                  {"deltaY", mouse.DeltaY}});
}

void Tab::InsertText(const std::string& text) {
    // A crashed page never answers this, not even after a reload: all later input would wait behind it.
    const auto obstacle = core->Parts->Session.Obstacle();
    if (text.empty() || (obstacle && obstacle->Is(ErrCrashed))) return;
    core->PersonActs();
    core->Input->Add("Input.insertText", {{"text", text}});
}

}  // namespace browser
