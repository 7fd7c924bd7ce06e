#include "assistant/skills/state.h"

#include <algorithm>
#include <functional>

#include "assistant/skills/catalog.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/log.h"
#include "base/one_line.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::size_t maxUses = 500;
constexpr std::size_t maxRequestSize = 200;

base::Result<std::string> skillStatePath() {
    const auto skills = TRY(SkillsDir());
    return files::Join(files::Folder(skills), "skills-state.json");
}

// None: the file is there, but can't be decoded.
base::Result<std::optional<SkillState>> read(const std::string& path) {
    const auto data = files::ReadRegular(path);
    if (!data && data.error().Is(base::ErrNotExist)) return SkillState{};
    if (!data) return data.error().Wrap("read skill state");
    auto state = json::Read<SkillState>(*data);
    if (!state) return std::nullopt;
    return std::move(*state);
}

base::Result<SkillState> readOrSetAsideLocked(const std::string& path) {
    if (auto state = TRY(read(path))) return std::move(*state);
    TRY(files::Rename(path, path + ".corrupt"), "set the broken skill state aside");
    base::log::Warn("the skill state could not be decoded and was set aside", {{"path", path + ".corrupt"}});
    return SkillState{};
}

base::Result<> mutateSkillState(const std::function<void(SkillState&)>& change) {
    const auto path = TRY(skillStatePath());
    const auto lock = TRY(base::FolderLock::TakeFor(path));
    auto state = TRY(readOrSetAsideLocked(path));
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
    if (auto state = TRY(read(path))) return std::move(*state);
    // Read again under the lock: meanwhile another program may have put a good file there.
    const auto lock = TRY(base::FolderLock::TakeFor(path));
    return readOrSetAsideLocked(path);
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
