#include "assistant/skills/skill.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/confined.h"
#include "base/files/folders.h"
#include "base/json/yaml.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace assistant {
namespace {

constexpr std::size_t maxResourcesPerFolder = 1000;  // each is a line that the model reads
constexpr std::string_view fence = "---";
constexpr std::string_view textKeys[] = {"name", "description"};

// The first that occurs decides, wherever the others stand.
constexpr std::string_view whenMarkers[] = {
    "use when ",  "use this when ", "use this skill when ", "use for ",    "use whenever ",
    "used when ", "trigger when ",  "triggers when ",       "apply when ",
};
constexpr std::string_view clauseSeparators[] = {". ", "; ", "\n"};

base::Result<std::string> textField(const json::Value& frontMatter, std::string_view key) {
    const auto* value = json::Find(frontMatter, key);
    if (value && !value->is_null() && !value->is_string())
        return base::Error(fmt::format("{} must be a text", key));
    return std::string(text::Trim(json::Text(value)));
}

base::Result<Skill> parseFrontMatter(std::string_view source) {
    const auto frontMatter = TRY(yaml::Parse(source, textKeys));
    if (!frontMatter.is_null() && !frontMatter.is_object()) return base::Error("it must be a mapping");

    Skill skill;
    skill.Name = TRY(textField(frontMatter, "name"));
    skill.Description = TRY(textField(frontMatter, "description"));
    if (const auto* metadata = json::Find(frontMatter, "metadata"); metadata && !metadata->is_null()) {
        if (!metadata->is_object()) return base::Error("metadata must be a mapping");
        skill.Kind = text::Trim(json::Text(json::Find(*metadata, "kind")));
    }
    return skill;
}

base::Result<Skill> parseDocument(std::string_view document, std::string_view folderName) {
    const auto plain = text::ReplaceAll(document, "\r\n", "\n");
    if (!plain.starts_with("---\n")) return base::Error("missing YAML front matter");
    const auto lines = text::Split(plain, "\n");
    if (lines.size() < 3) return base::Error("invalid front matter");
    const auto closing = std::find(lines.begin() + 1, lines.end(), fence);
    if (closing == lines.end()) return base::Error("front matter is not closed");

    auto skill = TRY(parseFrontMatter({lines[1].data(), closing->data()}), "parse YAML front matter");
    skill.Instructions = text::Trim({closing->data() + fence.size(), plain.data() + plain.size()});

    if (skill.Name.empty()) return base::Error("front matter requires name");
    if (skill.Description.empty()) return base::Error("front matter requires description");
    if (!IsSkillName(skill.Name)) return base::Error("invalid front matter name " + text::Quote(skill.Name));
    if (skill.Name != folderName)
        return base::Error(
            fmt::format("front matter name {} must match directory name", text::Quote(skill.Name)));
    if (skill.Instructions.empty()) return base::Error("instructions are empty");
    return skill;
}

}  // namespace

std::string Skill::Content() const {
    auto out = fmt::format("<skill name={}>\n{}\n", text::Quote(Name), text::Trim(Instructions));
    if (!Path.empty()) {
        out += fmt::format("Skill directory: {}\n", files::Folder(Path));
        out += "Relative paths in this skill are relative to the skill directory.\n";
    }
    if (const auto resources = Resources(); !resources.empty()) {
        out += "<skill_resources>\n";
        for (const auto& resource : resources) out += fmt::format("  <file>{}</file>\n", resource);
        out += "</skill_resources>\n";
    }
    return out + "</skill>";
}

std::int64_t Skill::EstimatedTokens() const { return (std::ssize(Content()) + 3) / 4; }

std::vector<std::string> Skill::Resources() const {
    std::vector<std::string> out;
    if (Path.empty()) return out;
    for (const std::string name : {"assets", "references", "scripts"}) {
        const auto folder = files::Join(files::Folder(Path), name);
        if (!files::Confined(Project, folder)) continue;
        const auto entries = files::ListAtMost(folder, maxResourcesPerFolder);
        if (!entries) continue;
        for (const auto& entry : *entries)
            if (!entry.IsFolder) out.push_back(name + "/" + entry.Name);
    }
    return out;
}

bool IsSkillName(std::string_view name) {
    return !name.empty() && name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == name.npos &&
           !name.starts_with('-') && !name.ends_with('-') && !name.contains("--");
}

base::Result<Skill> ParseSkill(const std::string& path, std::string_view folderName) {
    const auto info = TRY(files::Stat(path));
    const auto skill = "skill " + text::Quote(folderName);
    if (!info.IsRegular) return base::Error(fmt::format("{}: {} is not a regular file", skill, SkillFileName));
    if (info.Size > MaxSkillFileSize)
        return base::Error(fmt::format("{}: {} exceeds {} bytes", skill, SkillFileName, MaxSkillFileSize));
    return ParseSkillContent(path, folderName, TRY(files::Read(path, MaxSkillFileSize), "read " + skill));
}

base::Result<Skill> ParseSkillContent(const std::string& path, std::string_view folderName,
                                      std::string_view document) {
    const auto step = "skill " + text::Quote(folderName);
    document = text::Trim(document);
    if (document.empty()) return base::Error(fmt::format("{}: {} is empty", step, SkillFileName));
    auto skill = TRY(parseDocument(document, folderName), step);
    skill.Path = path;
    return skill;
}

SkillDescription SplitSkillDescription(std::string_view description) {
    description = text::Trim(description);
    const auto lower = text::LowerAscii(description);
    auto split = [&](std::size_t whatEnd, std::size_t whenStart) {
        return SkillDescription{std::string(text::Trim(description.substr(0, whatEnd))),
                                std::string(text::Trim(description.substr(whenStart)))};
    };
    for (const auto marker : whenMarkers) {
        if (lower.starts_with(marker)) return split(0, marker.size());
        for (const auto separator : clauseSeparators) {
            const auto at = lower.find(fmt::format("{}{}", separator, marker));
            if (at != lower.npos) return split(at + 1, at + separator.size() + marker.size());
        }
    }
    return {.What = std::string(description)};
}

}  // namespace assistant
