/*
 * Tests the command line from the typed words to the printed text. Type runs execute on the real
 * table while input, output and errors are files, and a scripted engine answers the HTTP requests.
 * A test therefore sets the answers first, then types, then compares. An answer stays in force
 * until the test replaces it, which lets one test change a single condition at a time. The last
 * two tests need no engine: they check how an application bundle is found and how the settings
 * file is kept, both in a temporary home.
 */
#include "cli/commands.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>

#include "base/descriptor.h"
#include "base/files/files.h"
#include "base/text.h"
#include "cli/config/settings.h"
#include "cli/engine/engine.h"
#include "cli/line/run.h"
#include "cli/update.h"
#include "config/version.h"
#include "testing/engine.h"

namespace cli {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Types commands as a script would: input, output and errors are files.
class Commands : public testing::Test {
protected:
    // Failure is the text of the error that execute returned, empty after success. execute doesn't
    // print that error, so it is not part of Errors.
    struct outcome {
        std::string Output, Errors, Failure;
    };

    // Without `input` the command reads an empty file, so it meets the end at once and can't wait
    // for a keyboard.
    outcome Type(const std::vector<std::string>& words, const std::string& input = {}) {
        const auto path = home.File("input");
        EXPECT_TRUE(files::Write(path, input));
        // The old stdin is duplicated before the file takes its number, and put back at the end;
        // otherwise later tests would go on reading this file.
        const base::Descriptor before(::dup(STDIN_FILENO)), typed(::open(path.c_str(), O_RDONLY));
        ::dup2(typed.Number(), STDIN_FILENO);
        // Capturing sends stdout to a file, so the commands see no terminal: an answer keeps its
        // raw bytes, and the program without words prints its help.
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        const auto done = execute(ctx, NewCLI(), words);
        std::fflush(stdout);
        outcome out{.Output = testing::internal::GetCapturedStdout(),
                    .Errors = testing::internal::GetCapturedStderr()};
        if (!done) out.Failure = done.error().Text();
        ::dup2(before.Number(), STDIN_FILENO);
        return out;
    }

    void ModelWith(std::vector<std::string> capabilities) {
        engine.Server.Answer("POST", "/api/show", 200,
                             json::Write(sdk::ShowResponse{.RemoteModel = "m-1",
                                                           .RemoteHost = "https://cloud.test:443",
                                                           .ModelInfo = json::Object{{"context_length", 131072},
                                                                                     {"rate", 1e6},
                                                                                     {"list", {1, 2, 3, 4}},
                                                                                     {"none", nullptr}},
                                                           .Capabilities = std::move(capabilities)}));
    }

    std::string GenerateBody() { return engine.Server.WaitFor("/api/generate").Body; }

    base::Context ctx;
    test::TemporaryHome home;
    test::Engine engine;
};

TEST_F(Commands, AreReadAsTheirHelpSays) {
    // The first six fail inside execute, before any handler runs: wrong count, unknown name,
    // unknown flag, missing value. The last two reach the handler of run, and the check below
    // shows that they fail before the model is asked about.
    const struct {
        std::vector<std::string> words;
        std::string failure;
    } cases[] = {
        {{"show"}, "accepts 1 arg(s), received 0"},
        {{"signin", "now"}, "accepts 0 arg(s), received 1"},
        {{"run"}, "requires at least 1 arg(s), only received 0"},
        {{"tidy"}, "unknown command \"tidy\" for \"kovowenlo\""},
        {{"run", "m", "--loud"}, "unknown flag: --loud"},
        {{"run", "m", "--format"}, "flag needs an argument: --format"},
        {{"run", "m", "--format", "1,2", "x"},
         "invalid value for --format: \"1,2\" (must be json or a JSON schema)"},
        {{"run", "m", "--think=much", "x"},
         "invalid value for --think: \"much\" (must be true, false, high, medium, low, or max)"},
    };
    for (const auto& c : cases) EXPECT_EQ(Type(c.words).Failure, c.failure) << text::Join(c.words, " ");
    EXPECT_TRUE(engine.Server.Requests("/api/show").empty());

    EXPECT_THAT(Type({}).Output, HasSubstr("\nUsage:\n  kovowenlo [flags]\n"));
    // The three spellings take different ways through execute: "help" is taken off as a first
    // name, while --help is found by parse, behind or before the command.
    const auto help = Type({"help", "run"}).Output;
    EXPECT_EQ(help, Type({"run", "--help"}).Output);
    EXPECT_EQ(help, Type({"--help", "run"}).Output);
    EXPECT_THAT(help,
                HasSubstr("\nEnvironment Variables:\n      KOVOWENLO_EDITOR              Path to editor"));
}

TEST_F(Commands, HaveHelpThatFits80Columns) {
    std::string help = Type({"help"}).Output;
    // The first entry is the program, which find skips, so "help kovowenlo" adds no output here;
    // its help came from the line above. Hidden commands are measured too.
    for (const auto& command : NewCLI()) help += Type({"help", std::string(command.Name())}).Output;
    for (const auto line : text::Split(help, "\n")) EXPECT_LE(text::Width(line), 80) << line;
}

TEST_F(Commands, ShowNoLiveEscapesOfAnAccount) {
    // The name carries the sequence that clears a terminal's screen. It comes out as ^[ even
    // though the output is a file, unlike a model's answer, which keeps its bytes there.
    engine.Server.Answer("POST", "/api/me", 200, R"({"name":"\u001b[2JAda"})");
    EXPECT_EQ(Type({"signin"}).Output, "You are already signed in as user '^[[2JAda'\n\n");
}

TEST_F(Commands, SignOutNamesNoAccountWhereThereIsNone) {
    engine.Server.Answer("POST", "/api/signout", 200, "null");
    EXPECT_EQ(Type({"signout"}).Output, "You have signed out of orvanta.example\n\n");
    const test::Variable cloud("KOVOWENLO_CLOUD_BASE_URL", "https://own.example"),
        key("KOVOWENLO_API_KEY", "k");
    EXPECT_EQ(Type({"signout"}).Output,
              "With your own cloud there is no account to sign out of. This device has a new key.\n\n");
}

TEST_F(Commands, RunAsksWithWhatWasPipedAndTyped) {
    ModelWith({"completion", "thinking", "vision"});
    // A stream of three JSON lines: a thought, a text with an escape in it, and an end for reason
    // of length. The text is not JSON, so the run fails although the answer has been printed by
    // then.
    engine.Server.On("POST", "/api/generate", [](net::Request&, net::ResponseWriter& out) {
        out.Write(R"({"thinking":"Hm."})"
                  "\n"
                  R"({"response":"Ja\u001b[2J."})"
                  "\n"
                  R"({"done":true,"done_reason":"length","eval_count":3})"
                  "\n");
    });
    ASSERT_TRUE(files::Write(home.File("a.png"), "\x89PNG\r\n\x1a\n1234"));

    // A path that another program wrote is text; only the person's own words name files.
    const auto piped = home.File("a.png") + "\n";
    // The same path comes in twice, piped and typed. Both stand in the prompt, the typed words
    // behind the piped newline and a space, yet only one image is sent.
    const auto ran = Type({"run", "m", "see", home.File("a.png"), "--format", "json", "--verbose"}, piped);
    EXPECT_EQ(ran.Failure, "the answer is not the JSON that was asked for");
    // The thought "Hm." is not in the output, and the escape passes unchanged.
    EXPECT_EQ(ran.Output, "Ja\x1b[2J.\n\n");
    EXPECT_THAT(ran.Errors, HasSubstr("Added image '" + home.File("a.png") + "'\n"));
    EXPECT_THAT(ran.Errors, HasSubstr("eval count:           3 token(s)\n"));
    EXPECT_THAT(ran.Errors, HasSubstr("warning: the answer was cut off"));
    const auto asked = json::Read<sdk::GenerateRequest>(GenerateBody());
    ASSERT_TRUE(asked);
    EXPECT_EQ(asked->Prompt, piped + " see " + home.File("a.png"));
    EXPECT_EQ(asked->Images.size(), 1u);
    EXPECT_EQ(asked->Format.Text, "\"json\"");
    // No --think was typed; the request asks for thinking with a model whose capabilities name it.
    EXPECT_EQ(asked->Think, sdk::ThinkValue(true));

    engine.Server.Answer("POST", "/api/generate", 200,
                         R"({"response":"{\"is\":1}","done":true})"
                         "\n");
    EXPECT_EQ(Type({"run", "m", "see", "--format", "json"}).Failure, "");
}

TEST_F(Commands, RunSaysThatThereIsNothingToAsk) {
    ModelWith({"completion"});
    // Empty input, a bare newline and, below, an empty typed word all count as no prompt.
    for (const auto* piped : {"", "\n"})
        EXPECT_THAT(Type({"run", "m"}, piped).Failure, StartsWith("there is nothing to ask"));
    EXPECT_THAT(Type({"run", "m", ""}).Failure, StartsWith("there is nothing to ask"));
}

TEST_F(Commands, TellWhoIsSignedOutWhereToSignIn) {
    // The 401 brings its own sign-in address. withEngine has it shown on stderr and returns
    // ErrTold, for show just as for run.
    engine.Server.Answer("POST", "/api/show", 401,
                         R"({"error":"unauthorized","signin_url":"https://x.test/connect"})");
    const auto ran = Type({"run", "m", "hello"});
    EXPECT_EQ(ran.Failure, ErrTold.Text);
    EXPECT_EQ(ran.Output, "") << "it may be a file";
    EXPECT_EQ(ran.Errors,
              "You need to be signed in to Kovo Wenlo to run Cloud models.\n\n"
              "If your browser did not open, navigate to:\n    https://x.test/connect\n\n");
    EXPECT_EQ(Type({"show", "m"}).Errors, ran.Errors);
}

TEST_F(Commands, AConversationNeedsNoAccountServiceButASignIn) {
    ModelWith({"completion"});
    engine.Server.Answer("POST", "/api/me", 503, R"({"error":"account unavailable"})");
    testing::internal::CaptureStderr();
    EXPECT_TRUE(loadOrUnloadModel(ctx, {.Model = "m"}));
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "Connecting to 'm-1' on your own cloud ⚡\n");
    engine.Server.Answer("POST", "/api/me", 401, R"({"error":"unauthorized"})");
    EXPECT_FALSE(loadOrUnloadModel(ctx, {.Model = "m"}));
}

TEST_F(Commands, SayWhyThereIsNoModelAtAll) {
    // One answer changes at a time. While another model exists, the engine's own message stands;
    // with an empty list it is errNoModels; once /api/me says 401, the advice to sign in. A reason
    // given with the list goes before all of these, though /api/me still answers 401 then.
    engine.Server.Answer("POST", "/api/show", 404, R"({"error":"model 'm' is not available on Orvanta"})");
    engine.Server.Answer("GET", "/api/tags", 200, R"({"models":[{"name":"other"}]})");
    EXPECT_THAT(Type({"run", "m", "hello"}).Failure, HasSubstr("model 'm' is not available"));

    engine.Server.Answer("GET", "/api/tags", 200, R"({"models":[]})");
    EXPECT_EQ(Type({"run", "m", "hello"}).Failure, errNoModels.Text);
    EXPECT_EQ(Type({"list"}).Failure, errNoModels.Text);

    engine.Server.Answer("POST", "/api/me", 401, R"({"error":"unauthorized"})");
    EXPECT_THAT(Type({"run", "m", "hello"}).Errors, StartsWith("You need to be signed in"));
    EXPECT_THAT(Type({"list"}).Failure, HasSubstr("not signed in"));

    engine.Server.Answer("GET", "/api/tags", 200, R"({"models":[],"reason":"the key is wrong"})");
    EXPECT_EQ(Type({"run", "m", "hello"}).Failure, "the key is wrong");
    EXPECT_EQ(Type({"list"}).Failure, "the key is wrong");
}

TEST_F(Commands, ShowAndListDescribeModels) {
    ModelWith({"completion"});
    // Metadata is sorted by key, not in the order of ModelWith, so "rate" comes last. Of the
    // list's 4 elements 3 are shown and the rest is counted: "+1 more".
    EXPECT_EQ(Type({"show", "m", "--verbose"}).Output,
              "  Model\n    model             m-1\n    served by         https://cloud.test:443\n"
              "    context length    131072\n\n"
              "  Capabilities\n    completion\n\n"
              "  Metadata\n    context_length    131072\n    list              [1 2 3 ...+1 more]\n"
              "    none              <nil>\n    rate              1e+06\n\n");

    // "bär" has 4 bytes but 3 columns, and the table pads by columns: 3 + 6 and 5 + 4 both reach
    // 9. The host is shown without scheme and port, a missing one as "-".
    engine.Server.Answer("GET", "/api/tags", 200,
                         R"({"models":[{"name":"Atlas","remote_host":"https://a.test:8443"},{"name":"bär"}]})");
    EXPECT_EQ(Type({"list"}).Output, "NAME     SERVED BY\nAtlas    a.test\nbär      -\n");
    // "AT" finds "Atlas", so case doesn't matter, and the second word has no effect.
    EXPECT_EQ(Type({"ls", "AT", "ignored"}).Output, "NAME     SERVED BY\nAtlas    a.test\n");
}

TEST_F(Commands, VersionNamesBothSides) {
    engine.Server.Answer("GET", "/api/version", 200, R"({"version":"9.9.9"})");
    EXPECT_EQ(Type({"-v"}).Output,
              "kovowenlo version is 9.9.9\nWarning: client version is " + ::config::Version() + "\n");
    // Nothing is expected to listen on port 1, so the engine counts as away: --version only warns,
    // while list fails with the hint to start it.
    const test::Variable nobody("KOVOWENLO_HOST", "127.0.0.1:1");
    EXPECT_THAT(Type({"--version"}).Output,
                StartsWith("Warning: could not connect to a running Kovo Wenlo instance\nWarning: client"));
    EXPECT_EQ(Type({"list"}).Failure,
              "could not connect to kovowenlo server, run 'kovowenlo serve' to start it");
}

TEST_F(Commands, UpdateSaysWhatIsOut) {
    // Kept for the last line of the test: SetVersion changes the whole process, and later tests
    // would otherwise see 1.4.0.
    const auto before = ::config::Version();
    EXPECT_THAT(Type({"update"}).Output, StartsWith("This is a development build ("));
    // The engine has no answer for latest.json yet, which update reports as nothing published and
    // not as a failure.
    const test::Variable feed("KOVOWENLO_UPDATE_URL", engine.Server.Url() + "/latest.json");
    ::config::SetVersion("1.4.0");
    EXPECT_EQ(Type({"update"}).Output, "No update information is published yet.\n");

    // The notes hold nine lines behind an empty one; update drops the empty one, prints eight and
    // puts "…" for the ninth.
    const auto publish = [&](const std::string& version) {
        engine.Server.Answer("GET", "/latest.json", 200,
                             json::Write(json::Object{{"version", version},
                                                      {"notes", "\n1\n2\n3\n4\n5\n6\n7\n8\n9\n"},
                                                      {"releaseUrl", "https://a.example/notes"},
                                                      {"url", "https://a.example/x.zip"},
                                                      {"sha256", std::string(64, 'a')}}));
    };
    publish("1.4.0");
    EXPECT_EQ(Type({"update"}).Output, "Kovo Wenlo 1.4.0 is up to date.\n");
    publish("1.5.0");
    EXPECT_EQ(Type({"update", "--check"}).Output,
              "Kovo Wenlo 1.5.0 is available (you have 1.4.0).\n\n1\n2\n3\n4\n5\n6\n7\n8\n…\n\n"
              "The Kovo Wenlo app installs it (Settings → Updates), and the command line with it.\n"
              "Without the app, download it from https://a.example/notes\n");
    ::config::SetVersion(before);
}

TEST(Update, FindsTheApplicationAroundAProgram) {
    const test::TemporaryHome home;
    // The bundle has a space in its name, and the program is reached through a link outside it,
    // which has to be followed before the bundle can be found.
    const auto bundle = home.File("KovoWenlo 2.app"), program = bundle + "/Contents/Resources/kovowenlo";
    ASSERT_TRUE(files::MakeFolders(bundle + "/Contents/Resources"));
    ASSERT_TRUE(files::Write(program, ""));
    ASSERT_EQ(::symlink(program.c_str(), home.File("kovowenlo").c_str()), 0);
    EXPECT_EQ(appBundleOf(home.File("kovowenlo")), bundle);
    EXPECT_EQ(appBundleOf("/A.app/Contents/MacOS/KovoWenlo"), "/A.app");
    EXPECT_EQ(appBundleOf("/usr/bin/kovowenlo"), "");
}

TEST(Settings, KeepWhatOthersWrote) {
    test::TemporaryHome home;
    EXPECT_EQ(config::LastModel(), "");
    ASSERT_TRUE(config::SetLastModel("a<b"));
    const auto path = home.File(".kovowenlo/config.json");
    EXPECT_THAT(files::Read(path).value_or(""), HasSubstr(R"("last_model": "a\u003cb")"));

    // A last_model that is no string reads as empty and can be overwritten, while "theme", which
    // these settings don't use, survives both writes.
    ASSERT_TRUE(files::Write(path, R"({"theme":{"dark":true},"last_model":7})"));
    EXPECT_EQ(config::LastModel(), "");
    ASSERT_TRUE(config::SetLastModel("m"));
    EXPECT_EQ(config::LastModel(), "m");
    ASSERT_TRUE(config::SetLastModel("m", "https://a.example"));
    EXPECT_EQ(config::LastModelCloud(), "https://a.example");
    EXPECT_THAT(files::Read(path).value_or(""), HasSubstr(R"("dark": true)"));

    // What can't be parsed is left as it is and the write fails, since a fresh file would lose
    // everything the old one held.
    ASSERT_TRUE(files::Write(path, "{broken"));
    EXPECT_FALSE(config::SetLastModel("other"));
    EXPECT_EQ(files::Read(path).value_or(""), "{broken");
}

}  // namespace
}  // namespace cli
