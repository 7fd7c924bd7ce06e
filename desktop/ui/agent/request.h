// From the page's "start" to what the model is asked.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "desktop/ui/agent/messages.h"

namespace assistant {
class SkillCatalog;
}

namespace ui {

struct Request {
    std::string Prompt;
    std::string SkillName;                   // to be loaded first; empty: none
    std::optional<base::Error> Unavailable;  // why the skill that was named is not
};
// A slash may begin a prompt command, or else the name of a skill. `skills` may be null.
Request RequestOf(const AgentChatClientMsg& start, const std::string& workspace,
                  const assistant::SkillCatalog* skills);

// Never empty when there is something attached: a turn that isn't stored would leave an answer to nothing.
std::string WordsToStore(const AgentChatClientMsg& start);
std::vector<sdk::ImageData> PicturesOf(const AgentChatClientMsg& start);

std::vector<sdk::Message> NewMessagesFor(std::string text, const AgentChatClientMsg& start);

}  // namespace ui
