// What a page asks for: an answer to its dialog, files.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/workspace.h"
#include "assistant/tools/browser/core/acting.h"
#include "assistant/tools/browser/texts.h"
#include "assistant/tools/browser/tools.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

constexpr int longestQuestion = 500;

base::Result<ToolResult> act(base::Context& ctx, const BrowserChat& chat, const Deed& deed) {
    Acting acting(chat);
    auto done = TRY(acting.Do(ctx, deed));
    TRY(acting.Finish(ctx));
    return ToolResult{.Content = std::move(done.Sentence)};
}

class browserDialog : public BrowserTool {
public:
    explicit browserDialog(const BrowserChat& chat)
        : BrowserTool(chat, "browser_dialog", std::string(texts::browser_dialog), {"accept"},
                      {{"accept", schema::Boolean("true for OK / Leave, false for Cancel.")},
                       {"text", schema::String("Text to enter, for a prompt.")}}) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto tab = Chat.CurrentTab();
        const auto dialog = tab ? tab->PendingDialog() : std::nullopt;
        std::string answer = OptionalBool(arguments, "accept") ? "OK" : "Cancel";
        if (dialog && !dialog->Message.empty())
            answer += " to " + text::Quote(text::Abridge(dialog->Message, longestQuestion));
        return {.Risk = Risk::Write, .Summary = "answer a page dialog: " + answer};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        if (!TRY(Chat.AgentTab(ctx))->PendingDialog())
            return ToolResult{.Content = "No dialog is open in your tab."};
        if (OptionalBool(arguments, "accept")) TRY(CheckAllEntered(ctx));
        return act(ctx, Chat,
                   {.Kind = DeedKind::Answer,
                    .Text = OptionalString(arguments, "text"),
                    .Accept = OptionalBool(arguments, "accept")});
    }
};

// The whole path of a file that lies in the working folder, also when its links are followed.
base::Result<std::string> fileToAttach(const std::string& workingDir, const std::string& typed) {
    const auto given = MeantPath(workingDir, typed);
    const auto path = TRY(files::Absolute(given.starts_with('/') ? given : files::Join(workingDir, given)));
    const base::Error outside(path + " is outside the working folder");
    const auto relative = RelativeIfInside(workingDir, path);
    if (!relative) return outside;
    const auto info = TRY(OpenWorkingRoot(workingDir)).Stat(*relative);
    if (!info && info.error().Is(ErrEscapes)) return outside;
    if (!info || !info->IsRegular) return base::Error(path + " is not a file");
    return files::Resolve(path);
}

class browserUpload : public BrowserTool {
public:
    explicit browserUpload(const BrowserChat& chat)
        : BrowserTool(chat, "browser_upload", std::string(texts::browser_upload), {"selector", "paths"},
                      properties()) {}

    // With its paths, so that a file of keys is asked about even where uploads are allowed.
    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        auto paths = OptionalStringSlice(arguments, "paths");
        for (auto& path : paths) path = MeantPath(at.WorkingDir, path);
        return {
            .Risk = Risk::Write,
            .Summary = "attach files to a page",
            .Warning = "Gives the page the contents of the chosen files.",
            .Sources = std::move(paths),
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto selector = TRY(RequiredString(arguments, "selector"));
        if (text::Trim(at.WorkingDir).empty())
            return base::Error("this session has no working folder, so no file can be attached");
        std::vector<std::string> paths;
        if (const auto* given = arguments.if_contains("paths"); given && given->is_array())
            for (const auto& path : OptionalStringSlice(arguments, "paths"))
                paths.push_back(TRY(fileToAttach(at.WorkingDir, path)));
        if (paths.empty()) return base::Error("name at least one file");

        TRY(Chat.AgentTab(ctx));  // waits while the person has it
        return act(ctx, Chat,
                   {.Kind = DeedKind::Attach, .Target = {.Selector = selector}, .Files = std::move(paths)});
    }

private:
    static std::vector<Property> properties() {
        return {
            {"selector", schema::String("CSS selector of the file input.")},
            {"paths", schema::Array("Files to attach, relative to the working folder or absolute inside it.",
                                    schema::String())},
        };
    }
};

}  // namespace

BrowserToolPtr NewBrowserDialog(const BrowserChat& chat) { return std::make_shared<browserDialog>(chat); }
BrowserToolPtr NewBrowserUpload(const BrowserChat& chat) { return std::make_shared<browserUpload>(chat); }

}  // namespace tools
