// Tabs, what pages ask for, and the person.
#include <future>

#include "assistant/tools/browser/test_tools.h"

namespace tools {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class TabTools : public test::BrowserTools {
protected:
    std::string current() { return Host.CurrentAgentTab("chat").substr(0, 8); }
    std::string callOn(const char* tool, const std::string& tab) {
        return Call(tool, R"({"tab": ")" + tab + "\"}");
    }
};

TEST_F(TabTools, OpenFollowAndCloseTabs) {
    EXPECT_EQ(Call("browser_tabs"), "No tabs are open.");
    EXPECT_EQ(Call("browser_new_tab", R"({"url": "a", "urls": ["b", "c", "d", "e"]})"),
              "error: 5 tabs at once is too many; open at most 4");
    EXPECT_THAT(Call("browser_new_tab", R"({"urls": ["SITE/", "about:flags"]})"),
                StartsWith("error: only http"));
    EXPECT_EQ(Call("browser_tabs"), "No tabs are open.");

    Serve("/in", "<button onclick='window.close()'>Allow</button>");
    Open("<a href=/in target=_blank rel=opener>Sign in</a>");
    const auto first = current();
    const auto opener = Tab();
    const auto opened = Call("browser_click", R"({"name": "Sign in"})");
    EXPECT_THAT(opened, HasSubstr("\nIt opened a new tab (" + current() +
                                  "); your browser tools now act on it (browser_switch_tab " + first +
                                  " goes back).\nNow at \"Test\" (SITE/in)."));
    EXPECT_EQ(callOn("browser_read", first), "Test — SITE/\n\nSign in");
    // Each draws while it is looked at, though the other one lies in front of it.
    std::atomic<int> frames = 0;
    const auto watched = Tab()->Page().StartScreencast(Ctx, 0, 0, [&](const browser::CastFrame&) { frames++; });
    EXPECT_TRUE(opener->Page().Screenshot(Ctx));
    const int before = frames;
    Read("document.body.append('new')");
    EXPECT_TRUE(test::Eventually([&] { return frames > before; }));
    EXPECT_THAT(Call("browser_click", R"({"name": "Allow"})"),
                AllOf(StartsWith("Clicked"), HasSubstr("\nThe tab closed after that.\n* " + first)));
    EXPECT_THAT(Call("browser_read"), EndsWith("act on " + first + " again.\n\nTest — SITE/\n\nSign in"));

    // The browser never connects to that port.
    const auto several = Call("browser_new_tab", R"({"url": "localhost:1", "urls": "SITE/in"})");
    const auto last = current();
    EXPECT_THAT(several, AllOf(StartsWith("Opened 2 tabs; your browser tools act on the last (" + last),
                               HasSubstr("\ncould not load http://localhost:1: "),
                               EndsWith("— tab " + last + ": \"Test\" (SITE/in)\nAllow")));
    EXPECT_EQ(callOn("browser_switch_tab", text::Lower(first)),
              "Now acting on tab " + first + ": \"Test\" at SITE/. In view:\n[1] link \"Sign in\"");
    EXPECT_THAT(
        callOn("browser_close_tab", last),
        AllOf(StartsWith("Closed. * " + first + "  \"Test\"  SITE/  — your tab\n"), Not(HasSubstr(last))));

    const auto others = Tab("other")->Info().Short;
    for (const auto* tool : {"browser_read", "browser_switch_tab", "browser_close_tab"})
        EXPECT_THAT(callOn(tool, others), StartsWith("error: this task has no open tab")) << tool;
    EXPECT_EQ(callOn("browser_close_tab", Host.NewTabFor(Ctx, "", "chat").value()->ID()),
              "error: the person opened that tab; leave it open");

    Host.Stop();
    EXPECT_THAT(Call("browser_tabs"), HasSubstr("  — your tab\n"));
}

// They may be writing there.
TEST_F(TabTools, GoOnInATabOfTheAgentWhenItsOwnIsClosed) {
    const std::string form = "<input aria-label=Name><button onclick=did('sent')>Send</button>";
    Open(form);
    const auto own = current();
    Call("browser_new_tab", R"({"url": "SITE/"})");
    const auto second = current();
    const auto persons = Host.NewTabFor(Ctx, Address("/"), "chat").value();
    EXPECT_THAT(callOn("browser_close_tab", second), HasSubstr("* " + own));
    EXPECT_THAT(Call("browser_click", R"({"name": "Send"})"), StartsWith("Clicked"));
    EXPECT_EQ(Did(), "sent");
    EXPECT_EQ(current(), own);
    // Also when they have closed it.
    Call("browser_new_tab", R"({"url": "SITE/"})");
    EXPECT_TRUE(Host.CloseTab(Ctx, Host.CurrentAgentTab("chat")));
    Call("browser_type", R"({"name": "Name", "text": "Ann"})");
    EXPECT_EQ(current(), own);
    // What they have open is read where it is.
    callOn("browser_close_tab", own);
    EXPECT_THAT(Call("browser_read"), HasSubstr("Send"));
    EXPECT_EQ(Host.CurrentAgentTab("chat"), persons->ID());
}

// In one answer "switch, then read" would else read the tab of before.
TEST_F(TabTools, RunAloneWhenTheyChangeWhatOthersRead) {
    const std::pair<const char*, bool> tools[] = {{"browser_read", true},        {"browser_snapshot", true},
                                                  {"browser_switch_tab", false}, {"browser_wait_for", false},
                                                  {"browser_scroll", false},     {"browser_click", false}};
    for (const auto& [name, safe] : tools)
        EXPECT_EQ(assistant::IsConcurrencySafe(Tools.Get(name), Work.At, {}), safe) << name;
}

TEST_F(TabTools, AnswerDialogsAttachFilesAndAskThePerson) {
    Open(R"~(<button onclick="did(prompt('Name?'))">Ask</button>
        <input type=file hidden multiple id=f onchange="did([...files].map((file) => file.name + file.size))">)~");
    EXPECT_EQ(Call("browser_dialog", R"({"accept": true})"), "No dialog is open in your tab.");
    const std::string showing =
        "The page is showing a prompt dialog: \"Name?\". Answer it with browser_dialog before anything else on "
        "this page works.";
    EXPECT_THAT(Call("browser_click", R"({"name": "Ask"})"), EndsWith(".\n" + showing));
    EXPECT_THAT(Call("browser_links"), StartsWith("error: " + showing + "\nthe page is showing a dialog"));
    EXPECT_THAT(Call("browser_tabs"), HasSubstr("your tab, showing a prompt dialog\n"));
    EXPECT_EQ(Work.Classify(*Tools.Get("browser_dialog"), R"({"accept": true})").Summary,
              R"(answer a page dialog: OK to "Name?")");
    EXPECT_THAT(Call("browser_dialog", R"({"accept": true, "text": "Ann"})"),
                EndsWith("\n\nThe prompt \"Name?\" was accepted."));

    Work.Write("docs/a.txt", "abc");
    Work.Write("../secret", "key");
    ASSERT_EQ(::symlink("../secret", Work.File("link").c_str()), 0);
    const auto upload = [&](const std::string& paths) {
        return Call("browser_upload", R"({"selector": "#f", "paths": )" + paths + "}");
    };
    EXPECT_THAT(upload(R"(["docs/a.txt", "../secret"])"), EndsWith("/secret is outside the working folder"));
    EXPECT_THAT(upload(R"(["link"])"), EndsWith("/link is outside the working folder"));
    EXPECT_THAT(upload(R"(["docs"])"), EndsWith("/docs is not a file"));
    EXPECT_EQ(upload(R"([" ", 4])"), "error: name at least one file");
    EXPECT_EQ(upload(R"(["docs/a.txt"])"), "Attached 1 file(s) to #f.");
    EXPECT_TRUE(test::Eventually([&] { return Did() == "Ann a.txt3"; })) << Did();
    const auto call = Work.Classify(*Tools.Get("browser_upload"), R"({"paths": [".env"]})");
    EXPECT_THAT(call.Sources, testing::ElementsAre(".env"));
    EXPECT_THAT(call.Paths, testing::IsEmpty()) << "an upload would pass as an edit, and be checkpointed";
    Work.At.WorkingDir = "";
    EXPECT_THAT(upload(R"(["CMakeLists.txt"])"), HasSubstr("no working folder"));

    const auto tab = Tab();
    const auto handOver = [&](const std::string& reason, const std::string& title) {
        auto answer = std::async(std::launch::async, [&] {
            return Execute("browser_ask_user", {{"reason", reason}});
        });
        EXPECT_TRUE(test::Eventually([&] { return tab->HeldByPerson(); }));
        EXPECT_EQ(tab->Info().Control.Title, title);
        tab->Control().Release("done");
        return answer.get().value().Content;
    };
    EXPECT_THAT(handOver("Sign in to the site of the restaurant, with your own name, then choose a table.",
                         "Sign in to the site of the restaurant, with your own name…"),
                AllOf(StartsWith("The person used this tab for "), Not(HasSubstr("If they paid"))));
    EXPECT_THAT(handOver("Make the\n payment! Then hand back.", "Make the payment"),
                HasSubstr("\nIf they paid, finish the booking with browser_finish_booking"));
}

}  // namespace
}  // namespace tools
