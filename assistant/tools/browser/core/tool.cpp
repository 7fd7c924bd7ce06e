#include "assistant/tools/browser/core/tool.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/judged.h"
#include "assistant/permissions/policy.h"
#include "assistant/secrets.h"
#include "assistant/tool_batch.h"
#include "base/files/files.h"

namespace tools {
namespace {

constexpr std::string_view restarted =
    "The browser stopped during this call and was started again, with your tabs reopened at their addresses "
    "(anything typed on a page and not sent is gone).";

// Of the files in the folder, those that are asked about or refused when they are read by name: a page could
// show them in a frame. Not what this call names, which has been judged.
std::function<bool(const std::string&)> whatNeedsLeave(base::Context& ctx, const ToolContext& at) {
    if (!at.Policy) return {};
    const auto* judged = ctx.Get<assistant::Judged>();
    return [privateFiles = at.Policy->Private(),
            named = judged ? judged->Call->Paths : std::vector<std::string>()](const std::string& path) {
        const auto isNamed = [&](const auto& each) { return files::IsSame(each, path); };
        return std::ranges::none_of(named, isNamed) &&
               privateFiles.Of(files::Resolve(path).value_or(path)) != assistant::Privacy::Open;
    };
}

class withNotes : public Tool,
                  public Classifier,
                  public assistant::ApprovalRequired,
                  public assistant::ConcurrencySafe,
                  public assistant::HoldsSecrets {
public:
    explicit withNotes(std::shared_ptr<BrowserTool> inner) : inner(std::move(inner)) {}

    std::string Name() const override { return inner->Name(); }
    std::string Description() const override { return inner->Description(); }
    sdk::ToolFunction Schema() const override { return inner->Schema(); }
    bool RequiresApproval(const Arguments& arguments) const override {
        return inner->RequiresApproval(arguments);
    }
    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        return inner->Classify(at, arguments);
    }
    Arguments WithoutSecrets(const Arguments& arguments) const override {
        return inner->WithoutSecrets(arguments);
    }
    bool IsConcurrencySafe(const Arguments& arguments) const override {
        return assistant::IsConcurrencySafe(inner.get(), {}, arguments);
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto& chat = inner->Chat;
        const int generation = chat.Host.Generation();
        chat.Host.SetWorkingFolder(chat.SessionID, at.WorkingDir, whatNeedsLeave(ctx, at));
        const auto first = run(ctx, at, arguments);
        if (first || !browser::IsGone(first.error()) || ctx.Cancelled()) return first;

        if (const auto back = chat.Host.Recovered(ctx, generation); !back)
            return explainLoss(first.error(), back.error());
        if (!inner->Repeatable(at, arguments)) {
            TRY(chat.Host.EnsureTabs(ctx, chat.SessionID));
            assistant::ToolBatchFrom(ctx)->NoteUndone();
            return ToolResult{
                .Content = fmt::format("{} This call was not repeated.\n{}", restarted, chat.DescribeTabs())};
        }
        auto second = run(ctx, at, arguments);
        if (!second)
            return second.error().Wrap(fmt::format("{} The call was made again and failed", restarted));
        second->Content = fmt::format("{} The call was made again:\n\n{}", restarted, second->Content);
        return second;
    }

private:
    base::Result<ToolResult> run(base::Context& ctx, const ToolContext& at, const Arguments& arguments) {
        BrowserNotes notes;
        base::Context call(ctx);
        call.Set(&notes);
        auto result = inner->Execute(call, at, arguments);
        const auto told = notes.Joined();
        if (told.empty()) return result;
        if (!result) return result.error().WithText(told + "\n" + result.error().Text());
        result->Content = told + "\n\n" + result->Content;
        return result;
    }

    base::Error explainLoss(const base::Error& loss, const base::Error& noRecovery) const {
        if (noRecovery.Is(browser::ErrOnlyPageClosed))
            return loss.WithText(fmt::format(
                "{}. Your tab closed during this call (the page closed itself, or the person closed it).\n{}",
                loss.Text(), inner->Chat.DescribeTabs()));
        return loss.WithText(
            fmt::format("{}. The browser stopped and did not come back: {}", loss.Text(), noRecovery.Text()));
    }

    const std::shared_ptr<BrowserTool> inner;
};

}  // namespace

std::shared_ptr<Tool> WithNotes(std::shared_ptr<BrowserTool> tool) {
    return std::make_shared<withNotes>(std::move(tool));
}

}  // namespace tools
