#include "assistant/tools/browser/core/action_log.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "net/url.h"

namespace tools {
namespace {

constexpr std::size_t keptSteps = 400, keptChats = 50, keptTabs = 30;

}  // namespace

void ActionLog::Add(const std::string& session, RecordedStep step) {
    if (step.At.IsZero()) step.At = base::Time::Now();
    if (!step.Kind.empty()) step.Text = step.Choose = "";
    std::lock_guard lock(mutex);
    auto& steps = chats[session].Steps;
    steps.push_back(std::move(step));
    if (steps.size() > keptSteps) steps.pop_front();
    if (chats.size() <= keptChats) return;
    const auto lastAct = [](const auto& each) {
        return each.second.Steps.empty() ? base::Time() : each.second.Steps.back().At;
    };
    chats.erase(std::ranges::min_element(chats, {}, lastAct));
}

void ActionLog::Back(const std::string& session, std::string_view address) {
    std::lock_guard lock(mutex);
    auto& steps = chats[session].Steps;
    for (auto at = steps.size(); at-- > 0;)
        if (steps[at].Navigated() && SameAddress(steps[at].Before, address)) return steps.resize(at);
}

std::string ActionLog::Tab(const std::string& session) const {
    std::lock_guard lock(mutex);
    const auto found = chats.find(session);
    return found == chats.end() ? "" : found->second.Tab;
}

void ActionLog::Enter(const std::string& session, const std::string& tab, bool opened) {
    std::lock_guard lock(mutex);
    auto& [steps, now, left] = chats[session];
    if (now == tab) return;
    auto known = left.extract(tab);
    if (!now.empty()) {
        auto& kept = left[now] = steps;
        if (opened && !known && !kept.empty()) kept.pop_back();
    }
    if (known) steps = std::move(known.mapped());
    if (left.size() > keptTabs) left.erase(left.begin());
    now = tab;
}

void ActionLog::GoOn(const std::string& session, const std::string& tab) {
    std::lock_guard lock(mutex);
    auto& chat = chats[session];
    chat.Left.erase(tab);
    chat.Tab = tab;
}

void ActionLog::Leave(const std::string& session, const std::string& tab) {
    std::lock_guard lock(mutex);
    auto& chat = chats[session];
    chat.Left.erase(tab);
    if (chat.Tab == tab) chat.Tab.clear();
}

std::vector<RecordedStep> ActionLog::All(const std::string& session) const {
    std::lock_guard lock(mutex);
    const auto found = chats.find(session);
    if (found == chats.end()) return {};
    const auto& steps = found->second.Steps;
    return {steps.begin(), steps.end()};
}

int ActionLog::Size(const std::string& session) const {
    std::lock_guard lock(mutex);
    const auto found = chats.find(session);
    return found == chats.end() ? 0 : static_cast<int>(found->second.Steps.size());
}

void ActionLog::MarkDecisions(const std::string& session, int start, const assistant::RecipeStep& step) {
    std::lock_guard lock(mutex);
    auto& steps = chats[session].Steps;
    for (std::size_t at = std::max(start, 0); at < steps.size(); at++) {
        steps[at].Decision = true;
        steps[at].Template = step;
    }
}

bool SameAddress(std::string_view one, std::string_view other) {
    const auto bare = [](std::string_view address) {
        return address.substr(0, address.find_last_not_of("/#") + 1);
    };
    return bare(one) == bare(other);
}

std::string PathOf(std::string_view address) {
    const auto url = net::Url::Parse(address);
    if (!url) return std::string(address);
    const auto path = url->Fragment.empty() ? url->Path : url->Path + "#" + url->Fragment;
    return net::Unescape(path).value_or(path);
}

bool LooksLikeDate(std::string_view text) {
    static const RE2 date(R"(\d{4}-\d{2}-\d{2})");
    return RE2::FullMatch(text::Trim(text), date);
}

RoleAndName SplitLabel(std::string_view label) {
    const auto parts = text::Cut(label, " ");
    if (!parts) return {std::string(label), ""};
    return {std::string(parts->first), std::string(text::TrimAny(parts->second, "\""))};
}

}  // namespace tools
