#include "assistant/script/interpreter.h"

#include <gmock/gmock.h>

#include "base/process/process.h"
#include "testing/server.h"

namespace script {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

constexpr auto stateLost = "; the interpreter's state is lost, and the next call starts a new one";

// Limits that a busy machine doesn't meet by accident. Who wants one met gives the call a deadline.
const Options generous{.Helper = SCRIPT_HELPER, .TimeLimit = test::Limit, .Patience = test::Limit};

std::string run(Interpreter& interpreter, std::string_view code, std::chrono::milliseconds within = 1h) {
    base::Context outer;
    base::Context ctx(outer, within);
    const auto result = interpreter.Evaluate(ctx, code);
    return result ? *result : "Error: " + result.error().Text();
}

TEST(Interpreter, ShowsValuesAndKeepsDefinitions) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"1+1", "=> 2"},
        {"let n = 20; function twice(x) { return 2 * x }", "=> undefined"},
        {"console.log('a', {b: 1}); console.error(null, [n]); 'done'", "a {\"b\":1}\nnull [20]\n=> done"},
        {"var kept = 1; console.log('dropped'); throw new TypeError('no')",
         "Error: javascript error: TypeError: no"},
        {"twice(n) + kept", "=> 41"},
        {"twice", "=> function twice(x) { return 2 * x }"},
        {"const loop = {}; loop.self = loop; loop", "=> [object Object]"},
        {"const bare = Object.create(null); bare.self = bare; bare", "=> [object Object]"},
        {"console.log(Symbol('s'), 2n ** 64n); null", "Symbol(s) 18446744073709551616\n=> null"},
        {"'ü😀' + '😀'.length + '\\ud800'", "=> ü😀2\uFFFD"},
        {{"'a\0b'.length", 12}, "=> 3"},
        {"Promise.resolve(1).then(console.log); 2", "1\n=> 2"},
        {"[typeof require, typeof setTimeout, typeof fetch, typeof WebAssembly].join()",
         "=> undefined,undefined,undefined,undefined"},
    };
    Interpreter interpreter(generous);
    for (const auto& [code, want] : cases) EXPECT_EQ(run(interpreter, code), want) << code;
    EXPECT_THAT(run(interpreter, "1 +* 2"), StartsWith("Error: javascript error: SyntaxError"));
    EXPECT_THAT(run(interpreter, "(function f() { return 1 + f() })()"), HasSubstr("RangeError"));
}

TEST(Interpreter, CutsLongOutput) {
    Interpreter interpreter(generous);
    const std::string mark = "\n… (output truncated)";
    EXPECT_EQ(run(interpreter, "'x'.repeat(49997)"), "=> " + std::string(49'997, 'x'));
    EXPECT_EQ(run(interpreter, "'x'.repeat(49998)"), "=> " + std::string(49'997, 'x') + mark);
    EXPECT_THAT(run(interpreter, "'ü'.repeat(1e6)"), EndsWith("ü" + mark));
    EXPECT_THAT(run(interpreter, "for (let i = 0; i < 1e5; i++) console.log('\\x01'.repeat(99))"),
                EndsWith(mark));
    EXPECT_THAT(run(interpreter, "throw 'x'.repeat(1e6)"), EndsWith(mark));
}

TEST(Interpreter, InterruptsLoopsAndKeepsItsState) {
    Interpreter interpreter(generous);
    run(interpreter, "var before = 7");
    for (auto code : {"for (;;);", "for (;;) try { for (;;); } catch {} finally { continue }",
                      "for (;;) console.log({toJSON() { for (;;); }})", "({toJSON() { for (;;); }})",
                      "throw {toString() { for (;;); }}"}) {
        EXPECT_EQ(run(interpreter, code, 300ms),
                  "Error: evaluation exceeded 20s and was interrupted; state is preserved")
            << code;
        EXPECT_EQ(run(interpreter, "for (var i = 0; i < 1e7; i++); before"), "=> 7") << code;
    }
}

TEST(Interpreter, HasATimeLimitOfItsOwn) {
    Interpreter interpreter({.Helper = SCRIPT_HELPER, .TimeLimit = 100ms, .Patience = test::Limit});
    EXPECT_EQ(run(interpreter, "for (;;);"),
              "Error: evaluation exceeded 100ms and was interrupted; state is preserved");
}

TEST(Interpreter, EndsWhatCannotBeInterrupted) {
    Interpreter interpreter({.Helper = SCRIPT_HELPER, .TimeLimit = test::Limit, .Patience = 100ms});
    run(interpreter, "var before = 7");
    EXPECT_THAT(run(interpreter, "(async () => { for (;;) await 0 })()", 300ms), EndsWith(stateLost));
    EXPECT_EQ(run(interpreter, "typeof before"), "=> undefined");
}

TEST(Interpreter, EndsWhatTakesTooMuchMemory) {
    Interpreter interpreter(generous);
    for (auto code : {"new Uint8Array(2 ** 30).fill(1).length",
                      "const all = []; for (;;) all.push(new Array(1e5).fill(1))"}) {
        EXPECT_EQ(
            run(interpreter, code),
            std::string("Error: evaluation took more than 256 MiB of memory and was stopped") + stateLost);
    }
    // Garbage doesn't count.
    EXPECT_EQ(run(interpreter, "for (var i = 0; i < 1e5; i++) globalThis.last = new Array(1e3).fill(i); i"),
              "=> 100000");
}

TEST(Interpreter, SaysWhenItsHelperIsMissingOrDies) {
    Interpreter missing({.Helper = "/no/such/helper"});
    EXPECT_THAT(run(missing, "1"), StartsWith("Error: the JavaScript interpreter is not available: "));
    Interpreter dying({.Helper = "true"});
    EXPECT_THAT(run(dying, "1"), EndsWith(stateLost));
}

TEST(Interpreter, ItsHelperDoesNotOutliveAParentThatWasKilled) {
    base::Context outer;
    base::Context ctx(outer, test::Limit);
    EXPECT_TRUE(
        base::Run(ctx, {.Arguments = {SCRIPT_HELPER}, .Input = "\"(async () => { for (;;) await 0 })()\"\n"}));
}

}  // namespace
}  // namespace script
