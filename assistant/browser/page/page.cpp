// Events, navigation and evaluation. The rest of Page lies in the files beside this one.
#include "assistant/browser/page/page.h"

#include <fmt/format.h>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/core.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto longestLoad = 45s;

// A document that is shown but never ends loading is no failure.
base::Result<> awaitDocument(base::Context& ctx, PageCore& page, Clock::time_point deadline) {
    for (auto now = page.Progress.Now(); now.Navigating && Clock::now() < deadline; now = page.Progress.Now()) {
        if (now.Dialog) break;
        if (const auto why = page.Session.Obstacle(); why && !why->Is(ErrDialog)) return *why;
        TRY(page.Progress.AwaitNews(ctx, now.Version, 100ms));
    }
    return {};
}

}  // namespace

bool EndsTheCall(base::Context& ctx, const base::Error& error) {
    return ctx.Cancelled() || IsGone(error) || error.Is(ErrCrashed) || error.Is(ErrDialog) ||
           error.Is(base::ErrDeadline);
}

void PageCore::Take(const Event& event) {
    if (event.Method == "Page.screencastFrame") return Cast.Take(event.Params);
    if (event.Method == "Page.javascriptDialogClosed") Session.Clear(ErrDialog);
    Cast.RetryRefused();
    Progress.Take(event);
    if (event.Method == "Page.javascriptDialogOpening") Session.Obstruct(ErrDialog);
    if (event.Method == "Inspector.targetCrashed") Session.Obstruct(ErrCrashed);
    if (event.Method == "Inspector.targetReloadedAfterCrash") {
        Session.Clear(ErrCrashed);
        Cast.Restart();
    }
}

void PageCore::Close(const base::Error& why) {
    Session.Obstruct(why);
    Progress.Wake();
}

Answer PageCore::Read(base::Context& ctx, const ScriptCall& call) {
    for (int tries = 1;; tries++) {
        auto answer = Ask(ctx, call);
        if (answer || !answer.error().Is(ErrDocumentChanged) || tries == 20) return answer;
        TRY(Pause(ctx, 50ms));
    }
}

base::Result<> PageCore::Pause(base::Context& ctx, Clock::duration time) {
    TRY(Progress.AwaitNews(ctx, Progress.Now().Version, time));
    if (const auto why = Session.Obstacle()) return *why;
    return {};
}

base::Result<> Page::Navigate(base::Context& ctx, const std::string& address) {
    const auto turn = TRY(core->Acting.Take(ctx));
    if (core->HeldByPerson) return ErrHeld;
    if (core->Progress.Now().Dialog) return ErrDialog;
    core->Progress.NoteInput();
    base::Context limited(ctx, longestLoad);
    const auto answer = core->Session.CallAnyway(limited, "Page.navigate", {{"url", address}});
    if (!answer && answer.error().Is(ErrDialog)) return {};  // "leave this page?"
    if (!answer && limited.Cancelled() && !ctx.Cancelled()) {
        core->Session.Tell("Page.stopLoading");
        return base::Error(
            fmt::format("could not load {}: no answer within {}s", address, longestLoad.count()));
    }
    if (!answer)
        return answer.error().Is(ErrRefused) ? answer.error().Wrap("could not load " + address)
                                             : answer.error();
    TRY(awaitDocument(ctx, *core, limited.Deadline()));
    const auto failure = TextAt(*answer, "errorText");
    if (failure.empty() || failure == "net::ERR_ABORTED") return {};
    return base::Error(fmt::format("could not load {}: {}", address, failure));
}

base::Result<> Page::History(base::Context& ctx, int steps) {
    if (core->HeldByPerson) return ErrHeld;
    auto watch = Begin(ctx);
    core->Progress.NoteInput();
    const auto went = core->Ask(ctx, {"go", {{"steps", steps}}});
    if (!went && !went.error().Is(ErrDocumentChanged)) return went.error();
    watch.Settle(ctx, 2s);
    return {};
}

std::string Page::URL(base::Context& ctx) {
    return TextAt(core->Read(ctx, {"about"}).value_or(json::Value()), "url");
}

std::string Page::Title(base::Context& ctx) {
    return TextAt(core->Read(ctx, {"about"}).value_or(json::Value()), "title");
}

Answer Page::Evaluate(base::Context& ctx, const std::string& expression) {
    return core->Worlds.Evaluate(ctx, expression);
}

Answer Page::Call(base::Context& ctx, std::string_view method, json::Object parameters) {
    return core->Session.Call(ctx, method, std::move(parameters));
}

}  // namespace browser
