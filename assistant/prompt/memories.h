// Memories: short lessons that the agent saves for later conversations in a workspace. Each is a Markdown file
// in the workspace's .kovowenlo/memories, or in the folder that a team shares. Nothing is cached.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "base/time.h"
#include "sdk/message.h"

namespace assistant {

struct Memory {
    std::string Title;
    std::string Content;
    base::Time Saved;  // when its file was last changed
    std::string Path;
    std::string Type;
    std::vector<std::string> Tags;
    bool Team = false;
};

// Writes a new file, never over another, and gives its path. Takes Title, Content, Type, Tags and Team.
base::Result<std::string> SaveTypedMemory(const std::string& workspace, const Memory& memory);
// The newest of the workspace, the newest first: at most 20, and 32 KiB together.
std::vector<Memory> LoadMemories(const std::string& workspace);
// Those, and then all of the team's.
std::vector<Memory> LoadAllMemories(const std::string& workspace);
// One of LoadMemories, by its title in any letter case or by its file's name.
base::Result<> DeleteMemory(const std::string& workspace, std::string_view title);

// MEMORY.md, which the model keeps itself with the file tools.
std::string MemoryIndexPath(const std::string& workspace);
std::string LoadMemoryIndex(const std::string& workspace);  // cut for a prompt
// $KOVOWENLO_TEAM_MEMORY; empty when that names no folder.
std::string TeamMemoryDir();

// Gives the titles of the memories that matter for the request.
using MemorySelector = std::function<std::vector<std::string>(base::Context& ctx, std::string_view request,
                                                              const std::vector<Memory>& memories)>;
class ChatClient;
// Asks the model. `client` must outlive the selector.
MemorySelector NewModelMemorySelector(ChatClient& client, std::string model);

// Up to 8 memories. When there are more the selector chooses; without one, or without an answer, the first.
std::vector<Memory> RelevantMemories(base::Context& ctx, const std::string& workspace, std::string_view request,
                                     const MemorySelector& selector);
// The index and these memories, for the context message, without what the conversation has been told already.
// Empty when there is neither.
std::string MemoriesPromptSection(const std::string& workspace, const std::vector<Memory>& memories,
                                  const std::vector<sdk::Message>& conversation = {});

}  // namespace assistant
