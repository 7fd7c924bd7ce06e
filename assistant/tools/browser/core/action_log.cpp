#include "assistant/tools/browser/core/action_log.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "net/url.h"

namespace tools {
namespace {

constexpr std::size_t keptSteps = 400, keptChats = 50;

}  // namespace

void ActionLog::Add(const std::string& session, RecordedStep step) {
    if (step.At.IsZero()) step.At = base::Time::Now();
    if (!step.Kind.empty()) step.Text = step.Choose = "";
    std::lock_guard lock(mutex);
    auto& list = steps[session];
    list.push_back(std::move(step));
    if (list.size() > keptSteps) list.pop_front();
    if (steps.size() <= keptChats) return;
    const auto lastAct = [](const auto& chat) {
        return chat.second.empty() ? base::Time() : chat.second.back().At;
    };
    steps.erase(std::ranges::min_element(steps, {}, lastAct));
}

void ActionLog::Back(const std::string& session, std::string_view address) {
    std::lock_guard lock(mutex);
    auto& list = steps[session];
    for (auto at = list.size(); at-- > 0;)
        if (list[at].Navigated() && SameAddress(list[at].Before, address)) return list.resize(at);
}

std::vector<RecordedStep> ActionLog::All(const std::string& session) const {
    std::lock_guard lock(mutex);
    const auto found = steps.find(session);
    if (found == steps.end()) return {};
    return {found->second.begin(), found->second.end()};
}

int ActionLog::Size(const std::string& session) const {
    std::lock_guard lock(mutex);
    const auto found = steps.find(session);
    return found == steps.end() ? 0 : static_cast<int>(found->second.size());
}

void ActionLog::MarkDecisions(const std::string& session, int start, const assistant::RecipeStep& step) {
    std::lock_guard lock(mutex);
    auto& list = steps[session];
    for (std::size_t at = std::max(start, 0); at < list.size(); at++) {
        list[at].Decision = true;
        list[at].Template = step;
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
