// What is private, by each road on which the model could read it unasked.
#include "assistant/permissions/policy.h"
#include "assistant/saved_outputs.h"
#include "assistant/tools/browser/test_tools.h"
#include "assistant/tools/registry.h"

namespace tools {
namespace {

using testing::HasSubstr;

struct PrivateThings : test::BrowserTools {
    std::string Run(std::string_view tool, const assistant::Arguments& arguments) {
        assistant::Tool& called = *All.Get(std::string(tool));
        const auto judged = assistant::Classify(called, Work.At, arguments);
        base::Context call(Ctx);
        call.Set(assistant::Judged{&judged});
        const auto result =
            called.Execute(call, Work.At, assistant::FittedArguments(called.Schema(), arguments));
        return result ? result->Content : result.error().Text();
    }

    // What a page says that shows these files.
    std::string Frames(std::span<const std::string> paths) {
        std::string page;
        for (const auto& path : paths) page += "<iframe src='" + path + "'></iframe>";
        EXPECT_TRUE(files::WriteAtomic(Home.File("page.html"), page));
        Call("browser_navigate", R"({"url": "page.html"})");
        EXPECT_TRUE(test::Eventually([&] {
            page = Call("browser_read");
            return std::ranges::all_of(paths, [&](const std::string& path) {
                return page.contains("words of " + path) ||
                       page.contains(std::string(files::Base(path)) + " is not readable");
            });
        })) << page;
        return page;
    }

    const assistant::Registry All = Default();
};

TEST_F(PrivateThings, AreSoByEachRoad) {
    const test::Variable temporary("TMPDIR", Home.File("tmp"));
    const auto outputs = [&](std::string_view chat) {
        return assistant::SavedOutputsFolder(chat).substr(Home.File("").size());
    };
    enum road { Name = 1, Search = 2, Page = 4, Sandbox = 8, Every = 15 };
    const struct {
        std::string Path;
        int Closed;
    } things[] = {
        {"notes.txt", 0},
        {"app/.env.local", Every},
        {"app/.docker/config.json", Every},
        {".ssh/id", Every},
        {".config/gh/hosts.yml", Every},
        {"snap/firefox/logins.json", Every},
        {"diary/may.txt", Every},  // by a rule
        {"app/may.diary", Every},
        {".kovowenlo/gateway.token", Every},
        {".kovowenlo/logs/app.log", Every},
        {".kovowenlo/checkpoints/a/b", Every},
        {"app/.kovowenlo/checkpoints/a/b", Every},
        {"Library/Application Support/Kovo Wenlo/db.sqlite", Every},
        {outputs("other") + "/bash-a.txt", Every},
        {outputs("mine") + "/bash-a.txt", Search},  // the model is told of it by its name
        // A folder named .env, as some guides make it, holds programs, which no search looks through. A file in
        // it may hold keys.
        {"app/.env/pyvenv.cfg", Search},
        {"app/.env/bin/activate", Search},
        {"app/.env/.env", Every},
        // Programs need what merely is hidden in the home folder
        {".nvm/nvm.sh", Name | Search | Page},
        {".kovowenlo/skills/a/run.sh", Name | Search | Page},
    };
    std::string reading, shown;
    std::vector<std::string> frames;
    for (const auto& [path, closed] : things) {
        ASSERT_TRUE(files::WriteAtomic(Home.File(path), "words of " + path + "."));
        reading += "cat '" + path + "'\n";
        frames.push_back(path);
    }
    ASSERT_TRUE(files::WriteAtomic(Home.File("look"), reading));

    using assistant::Behavior;
    assistant::Policy policy(assistant::Mode::Default, Home.File(""),
                             {{.Behavior = Behavior::Deny, .Tool = "read", .Content = "diary/*"},
                              {.Behavior = Behavior::Ask, .Tool = "read", .Content = "*.diary"}});
    Work.At = {
        .WorkingDir = Home.File(""), .Policy = &policy, .Outputs = assistant::SavedOutputsFolder("mine")};
    policy.ShowOutputs(Work.At.Outputs);

    const auto searched = Run("search", {{"pattern", "words of"}});
    const auto printed = Run("bash", {{"command", "sh look"}, {"sandbox", true}});
    constexpr std::size_t perPage = 10;  // of more frames the rest isn't read
    for (std::span rest(frames); !rest.empty(); rest = rest.subspan(std::min(perPage, rest.size())))
        shown += Frames(rest.first(std::min(perPage, rest.size())));
    for (const auto& [path, closed] : things) {
        const auto call = Work.Classify(*All.Get("read"), R"({"path": ")" + path + "\"}");
        EXPECT_EQ(policy.Check("read", call).Behavior != Behavior::Allow, bool(closed & Name)) << path;
        const auto words = "words of " + path + ".";
        EXPECT_EQ(!searched.contains(words), bool(closed & Search)) << path << searched;
        EXPECT_EQ(!shown.contains(words), bool(closed & Page)) << path << shown;
        EXPECT_EQ(!printed.contains(words), bool(closed & Sandbox)) << path << printed;
    }

    // Names are not private: who doesn't see a .env writes a new one over it.
    EXPECT_THAT(Run("list", {{"path", "app"}}), HasSubstr(".env.local"));
    EXPECT_THAT(Run("bash", {{"command", "ls -A app"}, {"sandbox", true}}), HasSubstr(".env.local"));
    // The person has just allowed that file, and no other.
    EXPECT_THAT(Run("bash", {{"command", "cat .ssh/id; sh look"}, {"sandbox", true}}),
                testing::AllOf(HasSubstr("words of .ssh/id."), testing::Not(HasSubstr("words of diary"))));
}

}  // namespace
}  // namespace tools
