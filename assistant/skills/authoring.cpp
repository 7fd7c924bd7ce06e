/*
 * Writes new skills into the person's skills folder and deletes them from it. CreateSkill checks
 * the name and description, builds the whole document and parses it in memory, and only then makes
 * the folder and writes. DeleteSkill checks what is really at the path before it removes anything,
 * then has the skill's state forgotten. Both trim the name first.
 */
#include "assistant/skills/authoring.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <cerrno>

#include "assistant/skills/catalog.h"
#include "assistant/skills/state.h"
#include "base/files/files.h"
#include "base/json/yaml.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace assistant {
namespace {

constexpr std::size_t maxNameSize = 64;

// As the person wrote it, unless YAML would make something else of it: "Fix issue #12", "Reads: the mail".
std::string descriptionLine(const std::string& description) {
    const json::Value meant = json::Object{{"description", description}};
    const auto plain = "description: " + description + "\n";
    // Parsing the plain line back shows whether it survives. "Fix issue #12" would come back as
    // "Fix issue", since YAML starts a comment at " #"; it differs from what was meant, so the
    // quoted form is written.
    const auto read = yaml::Parse(plain);
    return read && *read == meant ? plain : yaml::Write(meant);
}

base::Result<Skill> writeSkill(const std::string& folder, std::string_view name, std::string_view document) {
    const auto path = files::Join(folder, SkillFileName);
    // The skill is read back from the file, so the caller gets what a later load will find, its
    // Path included.
    TRY(files::WriteAtomic(path, document));
    return ParseSkill(path, name);
}

}  // namespace

std::string NewSkillDocument(std::string_view name, std::string_view description, std::string_view body) {
    const auto line = text::OneLine(description);
    std::string instructions(text::Trim(body));
    if (instructions.empty())
        instructions =
            fmt::format("# {}\n\n{}\n\n## Steps\n\n1. \n2. \n3.", text::ReplaceAll(name, "-", " "), line);
    return fmt::format("---\nname: {}\n{}---\n\n{}\n", name, descriptionLine(line), instructions);
}

base::Result<Skill> CreateSkill(std::string_view name, std::string_view description, std::string_view body) {
    name = text::Trim(name);
    if (!IsSkillName(name))
        return base::Error(
            "a skill name uses lowercase letters, numbers and single hyphens, e.g. weekly-digest");
    if (name.size() > maxNameSize)
        return base::Error(fmt::format("a skill name is at most {} characters", maxNameSize));
    if (text::Trim(description).empty())
        return base::Error("a skill needs a description saying what it does and when to use it");

    const auto document = NewSkillDocument(name, description, body);
    // A document that wouldn't load, such as one over the size limit, is refused here, while there
    // is still nothing on disk to undo.
    TRY(ParseSkillContent("", name, document));

    // Who makes the folder owns it: of two that create one name at once, neither removes the other's.
    const auto folder = files::Join(TRY(MakeSkillsDir()), name);
    if (::mkdir(folder.c_str(), 0755) != 0) {
        if (errno != EEXIST) return base::Error::System("mkdir " + folder, errno);
        return base::Error(fmt::format("a skill called {} already exists", text::Quote(name)));
    }
    auto skill = writeSkill(folder, name, document);
    // Removing the folder is right only because the mkdir above succeeded: it is this call's own
    // and holds nothing of the person's.
    if (!skill) {
        (void)files::RemoveAll(folder);  // the first failure is the one to tell
        return skill;
    }
    skill->Scope = "user";
    return skill;
}

base::Result<> DeleteSkill(std::string_view name) {
    name = text::Trim(name);
    if (!IsSkillName(name)) return base::Error("invalid skill name " + text::Quote(name));
    if (name == SkillCreatorName) return base::Error("the built-in skill-creator skill cannot be deleted");

    const auto root = TRY(SkillsDir()), folder = files::Join(root, name);
    // LStat looks at the entry itself. Stat would follow a link and report the folder behind it,
    // and the link check below could never hold.
    const auto info = files::LStat(folder);
    if (!info && info.error().Is(base::ErrNotExist))
        return base::Error(fmt::format("no skill called {} is installed in {}", text::Quote(name), root));
    if (!info) return info.error();
    if (info->IsLink)
        return base::Error(
            "this skill is a symlink to a directory outside Kovo Wenlo; remove the link yourself");
    if (!info->IsFolder) return base::Error(folder + " is not a skill directory");

    // Files go before state: when the removal fails, the skill is still there and keeps its
    // settings.
    TRY(files::RemoveAll(folder));
    return ForgetSkill(name);
}

}  // namespace assistant
