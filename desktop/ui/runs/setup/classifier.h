// Saves the person a question by asking the model whether a shell command only reads. When the gate asks it,
// and what comes of its verdict, is in assistant/run/gate.h.
#pragma once
#include <memory>
#include <string>

#include "assistant/chat_client.h"
#include "assistant/run/gate.h"

namespace ui {

// For one run: it remembers its verdicts. Safe to use from several threads.
assistant::ShellClassifier NewShellClassifier(std::string model, std::shared_ptr<assistant::ChatClient> client);

}  // namespace ui
