#include "desktop/ui/agent/request.h"

#include <fmt/format.h>

#include "assistant/settings/prompt_commands.h"
#include "assistant/skills/invocation.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/ui/runs/step_media.h"
#include "picture/picture.h"

namespace ui {

std::vector<sdk::ImageData> PicturesOf(const AgentChatClientMsg& start) {
    std::vector<sdk::ImageData> images;
    for (const auto& text : start.Images) {
        auto bytes = text.starts_with(MediaPrefix) ? KeptMedium(text) : base::FromBase64(text);
        if (bytes && !bytes->empty())
            images.push_back({picture::Upright(*std::move(bytes))});
        else
            base::log::Debug("dropping undecodable agent image attachment",
                             {{"error", bytes ? "it is empty" : bytes.error().Text()}});
    }
    return images;
}

Request RequestOf(const AgentChatClientMsg& start, const std::string& workspace,
                  const assistant::SkillCatalog* skills) {
    Request request{start.Prompt, std::string(text::Trim(start.SkillName))};
    if (auto expanded = assistant::ExpandSlashCommand(workspace, start.Prompt))
        request.Prompt = *std::move(expanded);
    else if (auto invoked = assistant::InvokedSkill(skills, start.Prompt))
        request = {std::move(invoked->Words), std::move(invoked->Name)};
    if (request.SkillName.empty()) return request;

    const auto skill = skills ? skills->Load(request.SkillName) : assistant::ErrNoSkills;
    if (!skill) {
        request.Unavailable =
            skill.error().Wrap("skill " + text::Quote(request.SkillName) + " is not available");
        request.SkillName.clear();
    } else if (text::Trim(request.Prompt).empty()) {
        request.Prompt =
            "The " + request.SkillName + " skill is loaded; follow its instructions for this request.";
    }
    return request;
}

std::string WordsToStore(const AgentChatClientMsg& start) {
    const auto attached = start.Images.size();
    if (attached == 0 || !text::Trim(start.Prompt).empty()) return start.Prompt;
    return attached == 1 ? "(1 attachment)" : fmt::format("({} attachments)", attached);
}

std::vector<sdk::Message> NewMessagesFor(std::string text, const AgentChatClientMsg& start) {
    if (start.Resume && text::Trim(text).empty()) return {};
    return {{.Role = "user", .Content = std::move(text), .Images = PicturesOf(start)}};
}

}  // namespace ui
