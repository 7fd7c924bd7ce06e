// Asks a model: once, or turn by turn in a conversation. Begin with RunHandler.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "sdk/chat.h"
#include "sdk/models.h"

namespace cli {

// What one run or one conversation asks with. A plain value.
struct runOptions {
    std::string Model{};
    std::string Prompt{};
    std::vector<sdk::Message> Messages{};  // the conversation so far
    bool WordWrap = false;
    std::string Format{};  // "json" or a JSON schema
    std::string System{};
    std::vector<sdk::ImageData> Images{};
    json::Object Options{};
    bool MultiModal = false;  // the model takes pictures or sounds
    std::optional<sdk::ThinkValue> Think{};
    bool HideThinking = false;
    bool ShowConnect = true;
    bool Verbose = false;  // timings after each answer
};

// The flags and words of `run`.
struct runArguments {
    std::string Model{};
    std::vector<std::string> Words{};  // of the prompt
    std::string Format{};
    std::optional<std::string> Think{};
    bool HideThinking = false;
    bool NoWordWrap = false;
    bool Verbose = false;
};
// Fails on a terminal that can't show a conversation.
base::Result<> checkTerminal();
base::Result<> RunHandler(base::Context& ctx, const runArguments& arguments);

// The person has ended the program's only answer with Ctrl+C.
inline constexpr base::ErrorKind ErrInterrupted{"interrupted"};

// One turn: the answer streams to the terminal. What the person stopped ends where it was; none when nothing
// had come yet.
base::Result<std::optional<sdk::Message>> chat(base::Context& ctx, const runOptions& options);

// Before a conversation with a model: makes sure that it exists and that somebody is signed in, and remembers
// it for the next one.
base::Result<> loadOrUnloadModel(base::Context& ctx, const runOptions& options);
// Warns when the model does not reason.
void ensureThinkingSupport(base::Context& ctx, const std::string& model);
// Thinks where the model can, unless the person has chosen.
std::optional<sdk::ThinkValue> inferThinkingOption(const std::vector<schema::model::Capability>& capabilities,
                                                   const runOptions& options, bool chosen);

// The pictures and sounds that a message names, telling the person of each.
std::vector<sdk::ImageData> attachNamed(std::string_view text);

bool hasCapability(const std::vector<schema::model::Capability>& capabilities, std::string_view word);

}  // namespace cli
