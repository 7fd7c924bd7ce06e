// Saves the person a question by asking the model whether a shell command only reads. When the gate asks it,
// and what comes of its verdict, is in assistant/run/gate.h.
#pragma once
#include "assistant/ask_model.h"
#include "assistant/run/gate.h"

namespace ui {

// Safe to use from several threads.
assistant::ShellClassifier NewShellClassifier(assistant::AskModel ask);

}  // namespace ui
