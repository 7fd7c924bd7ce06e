// Two ways to make a conversation smaller without asking the model: old tool output goes, and old screenshots.
#pragma once
#include <cstdint>
#include <string_view>

#include "assistant/run/context/estimate.h"

namespace assistant {

// Whether the tool can simply be run again when its output is needed once more.
bool IsReplayableTool(std::string_view name);

struct MicroCompactResult {
    assistant::Messages Messages;
    std::int64_t Cleared = 0;
    std::int64_t SavedTokens = 0;

    bool Changed() const { return Cleared > 0; }
};
// Replaces the long outputs of such tools with a note, but for the newest `keep` (below 1: six).
MicroCompactResult MicroCompact(Messages messages, int keep);

struct ImageLimits {
    int Carriers = 0;              // the newest messages with pictures, that may keep them
    std::int64_t Base64Bytes = 0;  // of those pictures together
    std::int64_t PersonsBytes =
        0;                  // the same of the person's own, of which there may be any number; 0: no difference
    bool NewsMayGo = true;  // the newest, and all that the model has not answered yet
};
inline constexpr ImageLimits EveryRequest{4, 2'500'000, 8'000'000, false};
// What stays once there are more than that. The cloud reads anew all that follows a message which has changed:
// so several pictures go at once, and then none for a while.
inline constexpr ImageLimits OnceTooMany{2, 2'500'000, 8'000'000, false};
inline constexpr ImageLimits SmallUploads{1, 1'500'000};  // once a request has not got through
inline constexpr ImageLimits NoImages{};

struct PrunedImages {
    int Carriers = 0;  // the messages that lost theirs
    std::int64_t Bytes = 0;
};
// Each message that loses its pictures tells the model so, and how to see them again.
PrunedImages PruneImages(Messages& messages, ImageLimits limits);

// Adds a message to a conversation as the requests carry it: no tool output beyond the limit, no stale
// pictures. `pictured` is kept between the calls: one has come with a picture. True: earlier ones have lost
// theirs.
bool AppendAsSent(Messages& sent, sdk::Message message, bool& pictured);
Messages AsSent(MessageSpan messages);  // a whole copy

}  // namespace assistant
