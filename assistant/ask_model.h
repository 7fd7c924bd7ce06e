// A small question to the run's model, beside the conversation: what do these words mean? Tools and the gate
// are handed an AskModel; in the browser's tools it is `Chat.Ask`.
//
//   constexpr auto task = "Is this a recipe for food? Answer YES or NO.";
//   if (Chat.Ask(ctx, {.Task = task, .Material = text}) == "YES") ...
//
// Strangers write on pages, and may try to talk the model round. So an answer decides only what was asked: the
// Task names the forms that it may have, any other is none, and what it quotes is looked up in the Material.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "assistant/chat_client.h"

namespace assistant {

struct ModelQuestion {
    std::string_view Task;  // the system text
    std::string Material;
    std::int64_t MostTokens = 8;
    std::chrono::seconds Patience{60};  // some models think first, although told not to
};

// The whole answer, trimmed; none when nothing was said in time. Safe to use from several threads, and after
// the run's end.
using AskModel = std::function<std::optional<std::string>(base::Context& ctx, const ModelQuestion& question)>;

// For one run: what was answered is not asked again.
AskModel NewAskModel(std::string model, std::shared_ptr<ChatClient> client);

// Where there is no model.
std::optional<std::string> AskNobody(base::Context& ctx, const ModelQuestion& question);

}  // namespace assistant
