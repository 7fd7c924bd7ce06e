// What the terminal agent asks the engine about models and the account. Nothing is remembered between calls.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "cli/tui/chat/dialogs/model_option.h"
#include "sdk/client.h"

namespace cli {

bool hasCapability(const sdk::ShowResponse& model, std::string_view capability);
bool isMultiModal(const sdk::ShowResponse& model);
std::int64_t showResponseContextWindow(const sdk::ShowResponse& model);  // 0 when it tells none

// Whether both name one model, though one may leave out ":latest" or where it runs.
bool sameModelRef(std::string_view one, std::string_view other);

std::int64_t agentContextWindowForModel(base::Context& ctx, const sdk::Client& client, const std::string& model,
                                        std::int64_t fallback);

// The rows of the model picker: the recommended cloud models, then those that the engine lists.
base::Result<std::vector<tui::chat::ModelOption>> agentModelOptions(base::Context& ctx,
                                                                    const sdk::Client& client);

// False also when the engine doesn't tell.
bool agentCloudStatusDisabled(base::Context& ctx, const sdk::Client& client);
// Fails with an AuthorizationError for who has to sign in first.
base::Result<> ensureCloudModelAccess(base::Context& ctx, const sdk::Client& client, const std::string& model);

}  // namespace cli
