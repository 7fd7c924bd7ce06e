// Shows an answer on standard output while it streams in. Begin with Answer::Show.
#pragma once
#include <string>
#include <string_view>

#include "sdk/chat.h"

namespace cli {

struct AnswerOptions {
    bool WordWrap = false;
    bool Plain = false;  // no colours
    bool HideThinking = false;
};

// One answer, shown piece by piece on the thread that reads it.
class Answer {
public:
    explicit Answer(AnswerOptions options);

    // Fails when nobody takes it any more.
    base::Result<> Show(const sdk::GenerateResponse& frame);
    base::Result<> Show(const sdk::ChatResponse& frame);
    // Nothing more comes: whatever follows on the terminal begins a row of its own, without the answer's
    // colour.
    void BreakOff();

private:
    // Where the line stands that is being written.
    struct displayResponseState {
        int LineLength = 0;      // in columns
        std::string WordBuffer;  // the end of the line that moves to the next one when it doesn't fit
    };

    void displayResponse(std::string_view piece);
    std::string wrapped(std::string_view text, int width);
    void showThinking(std::string_view thinking, bool answerBegins);
    std::string renderToolCalls(const std::vector<sdk::ToolCall>& calls) const;
    void print(std::string_view text);
    std::string styled(std::string_view style, std::string_view text) const;

    const AnswerOptions options;
    const bool terminal;
    displayResponseState state;
    bool thinkingOpen = false;
    bool thinkingEndsLine = false;
    bool begun = false;
    base::Result<> printed;
};

}  // namespace cli
