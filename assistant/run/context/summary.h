// Has the model write the summary of a conversation's older part.
#pragma once
#include <string>

#include "assistant/run/context/compactor.h"

namespace assistant {

struct Summarizer {
    ChatClient& Client;
    const CompactionRequest& Request;  // for its model, options, think setting and progress
    const WaitFunction& Wait;
    std::int64_t PromptTokens = 0;  // that the request may have; 0: any

    // `previous`: the summary of what came before these messages. Empty: the model wrote none.
    base::Result<std::string> Summarize(base::Context& ctx, std::string_view previous, Messages messages) const;

private:
    base::Result<std::string> askAbout(base::Context& ctx, const std::string& prompt) const;
    base::Result<std::string> ask(base::Context& ctx, const sdk::ChatRequest& chat) const;
    base::Result<std::string> askWithoutThinking(base::Context& ctx, sdk::ChatRequest chat) const;
};

}  // namespace assistant
