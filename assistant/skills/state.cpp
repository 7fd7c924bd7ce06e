#include "assistant/skills/state.h"

#include <algorithm>
#include <functional>

#include "assistant/skills/catalog.h"
#include "base/files/state_file.h"
#include "base/text.h"
#include "base/text_forms.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::size_t maxUses = 500;
constexpr std::size_t maxRequestSize = 200;

base::Result<std::string> skillStatePath() {
    const auto skills = TRY(SkillsDir());
    return files::Join(files::Folder(skills), "skills-state.json");
}

base::Result<> mutateSkillState(const std::function<void(SkillState&)>& change) {
    const auto path = TRY(skillStatePath());
    const auto lock = TRY(base::FolderLock::TakeFor(path, config::HomeFolderMode));
    auto state = TRY(files::ReadStateLocked<SkillState>(path));
    change(state);
    return files::WriteAtomic(path, json::Write(state, {.Indent = 2}) + "\n");
}

}  // namespace

bool SkillState::IsDisabled(std::string_view name) const {
    return std::ranges::find(DisabledSkills, name) != DisabledSkills.end();
}

std::string SkillState::Origin(const std::string& name) const {
    const auto found = Origins.find(name);
    return found == Origins.end() ? "" : found->second;
}

std::vector<SkillUse> SkillState::UsesOf(std::string_view name) const {
    std::vector<SkillUse> out;
    std::copy_if(Uses.rbegin(), Uses.rend(), std::back_inserter(out),
                 [&](const SkillUse& use) { return use.Name == name; });
    std::ranges::stable_sort(out, std::greater(), &SkillUse::At);
    return out;
}

std::map<std::string, base::Time> SkillState::LastUses() const {
    std::map<std::string, base::Time> out;
    for (const auto& use : Uses) out[use.Name] = std::max(out[use.Name], use.At);
    return out;
}

std::size_t SkillState::UsedSince(base::Time time) const {
    return std::ranges::count_if(LastUses(), [&](const auto& last) { return last.second >= time; });
}

base::Result<SkillState> LoadSkillState() {
    const auto path = TRY(skillStatePath());
    return TRY(files::ReadState<SkillState>(path), "read skill state");
}

base::Result<> SetSkillEnabled(std::string_view name, bool enabled) {
    name = text::Trim(name);
    if (!IsSkillName(name)) return base::Error("invalid skill name");
    return mutateSkillState([&](SkillState& state) {
        std::erase(state.DisabledSkills, name);
        if (!enabled) state.DisabledSkills.emplace_back(name);
        std::ranges::sort(state.DisabledSkills);
    });
}

base::Result<> RecordSkillOrigin(std::string_view name, std::string_view origin) {
    name = text::Trim(name);
    origin = text::Trim(origin);
    if (name.empty() || origin.empty()) return {};
    return mutateSkillState([&](SkillState& state) { state.Origins[std::string(name)] = origin; });
}

base::Result<> RecordSkillUse(std::string_view name, std::string_view request) {
    name = text::Trim(name);
    if (!IsSkillName(name)) return {};
    auto kept = text::OneLine(request);
    if (kept.size() > maxRequestSize)
        kept = std::string(text::Trim(text::CutBytes(kept, maxRequestSize))) + "…";
    return mutateSkillState([&](SkillState& state) {
        state.Uses.push_back({std::string(name), base::Time::Now().Local(), kept});
        if (state.Uses.size() > maxUses) state.Uses.erase(state.Uses.begin(), state.Uses.end() - maxUses);
    });
}

base::Result<> ForgetSkill(std::string_view name) {
    name = text::Trim(name);
    if (name.empty()) return {};
    return mutateSkillState([&](SkillState& state) {
        std::erase(state.DisabledSkills, name);
        state.Origins.erase(std::string(name));
        std::erase_if(state.Uses, [&](const SkillUse& use) { return use.Name == name; });
    });
}

}  // namespace assistant
