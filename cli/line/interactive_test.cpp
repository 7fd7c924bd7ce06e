/*
 * Holds whole conversations at a test console against a test engine, and checks both what the
 * person saw and what the engine was sent. Type runs generateInteractive on a second thread,
 * enters the lines one by one and returns the screen; Said gives the messages of one request to
 * the engine. Answers are queued with the engine before the lines are typed. The standard streams
 * of the process are exchanged while Type runs, so two calls must not overlap.
 */
#include "cli/line/interactive.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <future>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/text.h"
#include "testing/console.h"
#include "testing/engine.h"

namespace cli {
namespace {

using testing::HasSubstr;
using testing::Not;

// A screen that ends in one of these waits for input: "|" is the cursor, standing before the
// placeholder of an empty line.
constexpr std::string_view hints[] = {"|Send a message (/? for help)", "|Press Enter to send"};

// Each test gets its own home, engine and options. Options is copied into every conversation, so a
// second Type in the same test starts again from model "m" without earlier messages, while the
// engine goes on counting its chats.
class Conversation : public testing::Test {
protected:
    Conversation() {
        ModelWith({"completion"});
        Engine.Server.Answer("POST", "/api/me", 200, R"({"name":"ada"})");
    }

    // Called again, it changes what the engine says of a model from then on, whatever the model's
    // name.
    void ModelWith(std::vector<std::string> capabilities) {
        Engine.Server.Answer("POST", "/api/show", 200,
                             json::Write(sdk::ShowResponse{.Capabilities = std::move(capabilities)}));
    }

    // Holds a conversation at a terminal, each line typed when the program is ready for it, and gives all that
    // was seen there.
    std::string Type(const std::vector<std::string>& lines) {
        // High enough for a long conversation to stay in view: KnowsItsCommands types 21 lines and
        // looks for the answers on a single screen.
        test::Console console({.Columns = 100, .Rows = 500});
        std::fflush(stdout);
        const base::Descriptor before[] = {base::Descriptor(::dup(0)), base::Descriptor(::dup(1)),
                                           base::Descriptor(::dup(2))};
        // All three streams are needed: lines are read from standard input, and help and warnings
        // go to standard error.
        for (int stream = 0; stream < 3; stream++) ::dup2(console.Descriptor(), stream);

        std::string screen;
        auto ready = [&] {
            const auto now = console.Screen();
            // Both conditions count. Right after a line is typed the old screen may still end in a
            // hint, and a changed screen without one is still being written.
            if (now == screen || std::ranges::none_of(hints, [&](auto hint) { return now.ends_with(hint); }))
                return false;
            screen = now;
            return true;
        };
        base::Context ctx;
        // On a thread of its own, since the conversation blocks in Readline while this thread
        // types.
        auto ended = std::async(std::launch::async, [&] { return generateInteractive(ctx, Options); });
        bool inTime = test::Eventually(ready);
        for (const auto& line : lines) {
            console.Type(line + "\r");
            // Once a wait has run out the later ones are skipped, so a stuck conversation costs
            // one timeout and not one per line.
            inTime = inTime && test::Eventually(ready);
        }
        // Ctrl + c first drops whatever a test left half typed or in open quotes; otherwise "/bye"
        // would become part of that text and ended.get() would wait for ever.
        console.Type("\x03/bye\r");
        const auto result = ended.get();
        std::fflush(stdout);
        // Put back before the checks, so that their messages reach the real output and not the
        // console.
        for (int stream = 0; stream < 3; stream++) ::dup2(before[stream].Number(), stream);
        EXPECT_TRUE(inTime) << console.Screen();
        EXPECT_TRUE(result) << result.error().Text();
        return screen;
    }

    // Chats are counted from 1 over the whole test, across several calls of Type. Commands that
    // send nothing don't count.
    std::vector<std::string> Said(std::size_t chat) {
        std::vector<std::string> out;
        for (const auto& message : Engine.WaitForChat(chat).Messages)
            out.push_back(message.Role + ": " + message.Content);
        return out;
    }

    test::TemporaryHome Home;
    test::Engine Engine;
    runOptions Options{.Model = "m"};
};

TEST_F(Conversation, RemembersWhatWasSaid) {
    Engine.AnswerWith("Hello Ada");
    EXPECT_THAT(
        Type({"I am Ada", R"(/set system Be)", "Who am I?", "/clear", "Again"}),
        HasSubstr(">>> I am Ada\nHello Ada\n\n>>> /set system Be\nSet system message.\n>>> Who am I?\n"));
    // The system message was set after the first turn and still stands before it. "/clear" then
    // drops the turns and keeps that message.
    EXPECT_THAT(Said(2), testing::ElementsAre("system: Be", "user: I am Ada", "assistant: Hello Ada",
                                              "user: Who am I?"));
    EXPECT_THAT(Said(3), testing::ElementsAre("system: Be", "user: Again"));
}

TEST_F(Conversation, TakesTextsOfSeveralLines) {
    Engine.AnswerWith("Yes");
    // "\x1b[200~" and "\x1b[201~" are what a terminal puts around pasted text. The last string is
    // written in two parts because a hex escape takes in all hex digits that follow, and the "e"
    // of "eight" is one.
    Type({R"("""one)", "/two", R"(three""")", R"(/set system """Be)", R"(kind""")", R"("""four""")",
          "\x1b[200~/five\r\n  six\r\n/seven\x1b[201~", R"("""lost)",
          "\x03"
          "eight"});
    EXPECT_THAT(Said(1), testing::ElementsAre("user: one\n/two\nthree"));
    // The fourth chat, since the system message starts none and Ctrl + c throws `"""lost` away
    // before "eight" is typed.
    const auto last = Said(4);
    EXPECT_THAT(last, testing::Contains("system: Be\nkind"));
    EXPECT_THAT(last, testing::Contains("user: four"));
    EXPECT_THAT(last, testing::Contains("user: /five\n  six\n/seven"));
    EXPECT_EQ(last.back(), "user: eight");
}

TEST_F(Conversation, GoesOnAfterAFailure) {
    // One outcome for each line typed, in this order; the sixth line gets a proper answer.
    Engine.RefuseWith(500, "the cloud \x1b[2J is busy");
    Engine.BreakOffAfter("Half an");
    Engine.AnswerWith([](auto&, auto&, net::ResponseWriter& writer) {
        writer.Write(R"({"error":"the provider stopped","kinds":["answer_cut_off"]})");
    });
    Engine.AnswerWith([](auto&, auto&, net::ResponseWriter& writer) {
        writer.Write(R"({"error":"'What do you think?' is refused","kinds":["thinking_refused"]})");
    });
    Engine.AnswerWith([](auto&, auto&, net::ResponseWriter& writer) {
        writer.Write(R"({"error":"reset","kinds":["connection","answer_cut_off"]})");
    });
    Engine.AnswerWith("Yes");
    const auto screen = Type({"one", "two", "three", "four", "five", "try again"});
    // Control characters in the engine's error are shown as text, so it can't clear the person's
    // screen.
    EXPECT_THAT(screen, HasSubstr("the cloud ^[[2J is busy\n>>> two\n"));
    EXPECT_THAT(screen, HasSubstr("\nerror: 127.0.0.1:"));
    EXPECT_THAT(screen, HasSubstr("An error occurred while processing your message. Please try again.\n\n"
                                  "error: the provider stopped\n"));
    // Of the five failed messages just "five" is sent again, as its answer broke off with the
    // connection. The others were taken out of the conversation.
    EXPECT_THAT(Said(6), testing::ElementsAre("user: five", "user: try again"));
}

TEST_F(Conversation, KnowsItsCommands) {
    // The lines share one session, so their order matters: "/show parameters" stands before and
    // after the settings, and the refused "warm" leaves 0.7 in place.
    const std::pair<std::string, std::string> cases[] = {
        {"/?", "Available Commands:\n  /set            Set session variables\n"},
        {"/? shortcuts", "Available keyboard shortcuts:\n"},
        {"/set", "Available Commands:\n  /set parameter ...     Set a parameter\n"},
        {"/set system", "Available Commands:\n  /set parameter ...     Set a parameter\n"},
        {"/set parameter seed",
         "Available Parameters:\n  /set parameter seed <int>             Random number seed\n"},
        {"/show parameters", "No parameters were set in this session.\n\n"},
        {"/set parameter temperature 0.7", "Set parameter 'temperature' to '0.7'\n"},
        {"/set parameter temperature warm", "Couldn't set parameter: \"invalid float value [warm]\"\n"},
        {"/set parameter stop a b", "Set parameter 'stop' to 'a, b'\n"},
        {"/show parameters",
         "Parameters set in this session:\n"
         "  temperature                    0.7\n"
         "  stop                           [a b]\n\n"},
        {"/show system", "No system message was set in this session.\n\n"},
        {"/show info", "  Model\n\n  Capabilities\n    completion\n\n"},
        {"/show all", "Unknown command '/show all'. Type /? for help\n"},
        {"/set think high",
         "warning: model \"m\" does not support thinking output\nSet 'think' mode to 'high'.\n"},
        {"/set format", "Invalid or missing format. For 'json' mode use '/set format json'\n"},
        {"/set format json", "Set format to 'json' mode.\n"},
        {"/set colours", "Unknown command '/set colours'. Type /? for help\n"},
        {"/clearance sale?", "Unknown command '/clearance'. Type /? for help\n"},
        {"/sing loudly", "Unknown command '/sing'. Type /? for help\n"},
        {"/load", "Usage:\n  /load <modelname>\n"},
    };
    Engine.AnswerWith("Yes");
    std::vector<std::string> lines;
    for (const auto& [line, want] : cases) lines.push_back(line);
    lines.push_back("go");
    const auto screen = Type(lines);
    for (const auto& [line, want] : cases) EXPECT_THAT(screen, HasSubstr(">>> " + line + "\n" + want));

    // "go" starts the first chat; none of the commands before it sent anything. The request
    // carries the settings that they left behind.
    const auto asked = Engine.WaitForChat();
    EXPECT_EQ(asked.Think, sdk::ThinkValue("high"));
    EXPECT_EQ(asked.Format.Text, "\"json\"");
    EXPECT_EQ(json::Write(asked.Options), R"({"stop":["a","b"],"temperature":0.7})");
}

TEST_F(Conversation, SwitchesModelsAndBack) {
    Engine.AnswerWith("Yes");
    ModelWith({"thinking"});
    Type({"one", "/load n", "two"});
    EXPECT_EQ(Engine.WaitForChat(2).Model, "n");
    // Nobody chose a thinking mode, so loading a model that can think turned it on.
    EXPECT_EQ(Engine.WaitForChat(2).Think, sdk::ThinkValue(true));
    EXPECT_THAT(Said(2), testing::ElementsAre("user: two"));

    Engine.Server.Answer("POST", "/api/show", 404, R"({"error":"model 'x' is not available on Orvanta"})");
    EXPECT_THAT(Type({"three", "/load x", "four"}), HasSubstr("Loading model 'x'\nCouldn't find model 'x'\n"));
    // Two chats of the first conversation and two of this one. The refused model gave way to "m",
    // with "three" still remembered.
    EXPECT_EQ(Engine.WaitForChat(4).Model, "m");
    EXPECT_EQ(Said(4).front(), "user: three");
}

TEST_F(Conversation, GoesOnWithoutAHistoryAndWithoutAnEngine) {
    const test::TemporaryHome home;
    // A plain file stands at this path in the new home, and the history cannot be kept.
    ASSERT_TRUE(files::Write(home.File(".kovowenlo"), "in the way"));
    const test::Variable nobody("KOVOWENLO_HOST", "127.0.0.1:1");
    const auto seen = Type({"one", "two"});
    // Splitting gives one part more than there are separators: two parts mean that the warning
    // came exactly once.
    EXPECT_EQ(text::Split(seen, "warning: what you type is not kept").size(), 2u) << seen;
    EXPECT_THAT(seen, HasSubstr("run 'kovowenlo serve' to start it again"));
}

TEST_F(Conversation, SendsPictures) {
    Options.MultiModal = true;
    Engine.AnswerWith("Nice");
    const auto picture = Home.File("my cat.png"), text = Home.File("text.png");
    ASSERT_TRUE(files::Write(picture, "\x89PNG\r\n\x1a\n"));
    ASSERT_TRUE(files::Write(text, "no picture"));
    // The first line begins with "/" and is a message all the same, as it starts with a picture's
    // path. "/other" names no picture and isn't sent. The second file has the right ending but not
    // the content, so it brings a warning.
    const auto screen = Type({Home.File("my\\ cat.png") + " what?", "and " + text, "/other"});
    EXPECT_THAT(screen, HasSubstr("\nAdded image '" + picture + "'\nNice"));
    EXPECT_THAT(screen, HasSubstr("\nwarning: '" + text + "' was not attached: invalid file type"));
    EXPECT_THAT(Said(1), testing::ElementsAre("user: " + Home.File("my\\ cat.png") + " what?"));
    EXPECT_EQ(Engine.WaitForChat().Messages[0].Images.size(), 1u);
}

TEST_F(Conversation, LetsAnEditorWrite) {
    Engine.AnswerWith("Yes");
    test::Variable editor("KOVOWENLO_EDITOR", "sed -i s/old/new\\nlines/");
    // "\x07" is Ctrl + g. The editor's text returns as a prefilled line, which the Enter that Type
    // adds then sends.
    Type({"some old\x07"});
    EXPECT_THAT(Said(1), testing::ElementsAre("user: some new\nlines"));

    test::Variable missing("KOVOWENLO_EDITOR", "no-such-editor");
    // With no editor to be found, the typed text is back on the prompt and is sent unchanged.
    EXPECT_THAT(Type({"not lost\x07"}),
                HasSubstr("error: editor \"no-such-editor\" not found, set KOVOWENLO_EDITOR "
                          "to the path of your preferred editor\n>>> not lost\n"));
    EXPECT_THAT(Said(2), testing::ElementsAre("user: not lost"));
}

}  // namespace
}  // namespace cli
