// For tests that call the browser's tools as the model would, on the real browser.
#pragma once
#include <re2/re2.h>

#include "assistant/browser/test_browser.h"
#include "assistant/judged.h"
#include "assistant/registry.h"
#include "assistant/tool_batch.h"
#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/browser/browsing.h"
#include "testing/model.h"

namespace test {

class BrowserTools : public BrowserTest {
protected:
    BrowserTools() { TakeTools("chat"); }

    // As for each of the person's messages.
    void TakeTools(const std::string& chat) {
        Tools = {};
        Browsing.For(chat, [this](const std::string&) { Shots++; })
            .Register(Tools, nullptr, assistant::NewAskModel("m", Model));
    }

    // As a run does. `judged`: before something else has happened.
    base::Result<assistant::ToolResult> Execute(std::string_view tool, const assistant::Arguments& arguments,
                                                std::optional<assistant::Classification> judged = {}) {
        if (!judged) judged = assistant::Classify(*Tools.Get(tool), Work.At, arguments);
        base::Context call(Ctx);
        call.Set(assistant::Judged{&*judged});
        if (Answer) WithToolBatch(call, Answer);
        auto result = Tools.Get(tool)->Execute(call, Work.At, arguments);
        if (!result) assistant::ToolBatchFrom(call)->NoteUndone();
        return result;
    }
    // What the model reads: the result's text, or "error: " and the failure's. In it and in the arguments,
    // SITE stands for the site's address.
    std::string Call(std::string_view tool, std::string_view arguments = "{}",
                     std::optional<assistant::Classification> judged = {}) {
        const auto result = Execute(tool, Args(text::ReplaceAll(arguments, "SITE", Address(""))), judged);
        return text::ReplaceAll(result ? result->Content : "error: " + result.error().Text(), Address(""),
                                "SITE");
    }
    std::string Open(const std::string& html) {
        Serve("/", html);
        return Call("browser_navigate", R"({"url": "SITE/"})");
    }

    // The mark of the first line that goes on with `element`: MarkOf(answer, R"(button "Save")").
    static std::string MarkOf(const std::string& answer, const std::string& element) {
        std::string mark;
        EXPECT_TRUE(RE2::PartialMatch(answer, R"(\[(\d+)\] )" + RE2::QuoteMeta(element), &mark)) << answer;
        return mark;
    }

    std::shared_ptr<assistant::ToolBatch> Answer;  // whose calls follow; none: each is one of its own
    Workspace Work;
    int Shots = 0;
    tools::Browsing Browsing{Host};
    assistant::Registry Tools;
    const std::shared_ptr<test::Model> Model = std::make_shared<test::Model>();  // answers the tools' questions
};

}  // namespace test
