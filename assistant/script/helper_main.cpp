// kovowenlo-script: one JavaScript interpreter, spoken to as wire.h says. A program of its own, so that a
// script that cannot be stopped takes nothing else with it.
#include <JavaScriptCore/JavaScript.h>
#include <fmt/format.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <thread>

#include "assistant/script/scripts.h"
#include "assistant/script/wire.h"
#include "base/queue.h"
#include "base/text.h"

// The library exports it, but its header is not among the installed ones.
extern "C" void JSContextGroupSetExecutionTimeLimit(JSContextGroupRef group, double seconds,
                                                    bool (*shouldEnd)(JSContextRef, void*), void* data);

namespace script {
namespace {

constexpr double secondsBetweenChecks = 0.02;

using jsString = std::unique_ptr<OpaqueJSString, decltype(&JSStringRelease)>;

// By way of UTF-16: the library's own reader of UTF-8 stops at a NUL.
jsString toJs(std::string_view source) {
    std::vector<JSChar> units;
    while (!source.empty()) {
        const auto rune = text::FirstRune(source);
        source.remove_prefix(rune.Size);
        if (rune.Value > 0xFFFF) units.push_back(static_cast<JSChar>(0xD7C0 + (rune.Value >> 10)));
        units.push_back(static_cast<JSChar>(rune.Value > 0xFFFF ? 0xDC00 + (rune.Value & 0x3FF) : rune.Value));
    }
    return {JSStringCreateWithCharacters(units.data(), units.size()), JSStringRelease};
}

// As much as a Reply carries. Half a surrogate pair becomes a replacement character.
std::string fromJs(const jsString& string) {
    if (!string) return "";
    const auto* unit = JSStringGetCharactersPtr(string.get());
    const auto* const end = unit + JSStringGetLength(string.get());
    std::string result;
    while (unit != end && result.size() <= TextLimit) {
        char32_t rune = *unit++;
        if ((rune & 0xFC00) == 0xD800 && unit != end && (*unit & 0xFC00) == 0xDC00)
            rune = ((rune - 0xD7C0) << 10) + (*unit++ & 0x3FF);
        text::AppendRune(result, rune >= 0xD800 && rune <= 0xDFFF ? text::ReplacementRune : rune);
    }
    return result;
}

// Lives until the program ends. Only StopWanted may be touched by another thread.
class machine {
public:
    machine() {
        watch();
        const auto setUp = toJs(fmt::format("{}({})", scripts::console, TextLimit));
        report = JSValueToObject(context, JSEvaluateScript(context, setUp.get(), nullptr, nullptr, 1, nullptr),
                                 nullptr);
        JSValueProtect(context, report);
    }

    Reply Evaluate(std::string_view code) {
        interrupted = false;
        call("begin", JSValueMakeUndefined(context));
        JSValueRef thrown = nullptr;
        const auto value = JSEvaluateScript(context, toJs(code).get(), nullptr, nullptr, 1, &thrown);
        if (interrupted) return {.Interrupted = true};
        // Showing a value runs the script's own code too: toJSON, toString, getters.
        auto reply = value ? call("result", value) : call("thrown", thrown);
        reply.Thrown |= !value;
        reply.Interrupted = interrupted;
        return reply;
    }

    std::atomic<bool> StopWanted = false;

private:
    void watch() {
        JSContextGroupSetExecutionTimeLimit(JSContextGetGroup(context), secondsBetweenChecks, shouldEnd, this);
    }

    static bool shouldEnd(JSContextRef, void* data) {
        auto& self = *static_cast<machine*>(data);
        self.interrupted = self.StopWanted;
        self.watch();  // else it never asks again
        return self.interrupted;
    }

    Reply call(std::string_view name, JSValueRef argument) {
        const auto function =
            JSValueToObject(context, JSObjectGetProperty(context, report, toJs(name).get(), nullptr), nullptr);
        const auto result = JSObjectCallAsFunction(context, function, nullptr, 1, &argument, nullptr);
        if (!result) return {.Text = "the value could not be shown", .Thrown = true};
        return {.Text = fromJs({JSValueToStringCopy(context, result, nullptr), JSStringRelease})};
    }

    const JSGlobalContextRef context = JSGlobalContextCreate(nullptr);
    JSObjectRef report = nullptr;  // what console.js gives
    bool interrupted = false;
};

// Ends the program with its input: when our parent is gone, nobody else would stop a script that runs for ever.
[[noreturn]] void listen(machine& interpreter, base::Queue<std::string>& scripts) {
    for (std::string line; std::getline(std::cin, line);) {
        interpreter.StopWanted = line.empty();
        if (line.empty()) continue;
        auto code = json::Read<std::string>(line);
        if (!code || !scripts.TryPush(*std::move(code))) ::_exit(1);
    }
    ::_exit(0);
}

}  // namespace
}  // namespace script

int main() {
    ::setenv("JSC_useWasm", "0", 1);  // its loops cannot be interrupted
    std::cin.tie(nullptr);
    script::machine interpreter;
    base::Queue<std::string> scripts(1);
    const std::jthread listener([&] { script::listen(interpreter, scripts); });
    base::Context ctx;
    while (const auto code = scripts.Pop(ctx)) {
        std::puts(json::Write(interpreter.Evaluate(*code)).c_str());
        std::fflush(stdout);
    }
}
