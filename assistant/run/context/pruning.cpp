/*
 * Makes a conversation smaller without asking a model, by putting short notes in place of old tool
 * output and pictures. MicroCompact clears the results of tools that can be run again. For
 * pictures, beyond() walks from the newest message back and picks those over the limits, and
 * PruneImages swaps them for notes that say how to get them back. AsSent builds the messages of a
 * request by calling AppendAsSent for one after the other, which shortens tool output and prunes
 * pictures as they pile up.
 */
#include "assistant/run/context/pruning.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <span>

#include "assistant/run/context/tool_output.h"
#include "base/text.h"

namespace assistant {
namespace {

constexpr std::string_view repeatableTools[] = {"read", "read_files", "list",       "search",    "glob",
                                                "grep", "bash",       "powershell", "web_fetch", "web_search"};
constexpr std::string_view clearedMarker =
    "[Earlier tool output cleared to free context. Re-run the tool if you need this detail again.]";
constexpr int usuallyKept = 6;
constexpr std::int64_t shortestWorthClearing = 200;

// A result that is already cleared doesn't qualify, so a second run neither counts it again nor
// lets it take one of the kept places.
bool clearable(const sdk::Message& message) {
    return message.Role == "tool" && IsReplayableTool(message.ToolName) &&
           !text::Trim(message.Content).starts_with(clearedMarker) &&
           RuneCount(message.Content) >= shortestWorthClearing;
}

std::string clearedToolResult(const sdk::Message& message) {
    // One more than the line breaks, so "a\nb" has 2 lines.
    return fmt::format("{} ({} output, ~{} lines)", clearedMarker, message.ToolName,
                       std::ranges::count(message.Content, '\n') + 1);
}

// Each three bytes, or the rest of them, become four characters: 4 bytes give 6 / 3 * 4 = 8.
std::int64_t base64ImageBytes(const sdk::ImageData& image) { return (std::ssize(image.Bytes) + 2) / 3 * 4; }

// The files whose pictures a tool's result carries; empty for a screenshot. Only a call before it is its own:
// some clouds number their calls anew in each answer.
std::string filesOf(const Messages& messages, const sdk::Message& result) {
    // The result must be an element of messages, as its address ends the range. Going backwards
    // finds the nearest call when an ID occurs more than once.
    const std::span before(messages.data(), &result);
    for (const auto& message : before | std::views::reverse)
        for (const auto& call : message.ToolCalls) {
            // Without this test a result with no ID would match a call with no ID.
            if (result.ToolCallID.empty() || call.ID != result.ToolCallID) continue;
            const auto& arguments = call.Function.Arguments;
            if (const auto path = json::Text(arguments.Get("path")); !path.empty()) return text::Quote(path);
            const auto* paths = arguments.Get("paths");
            return paths ? json::Write(*paths) : "";
        }
    return "";
}

std::string prunedNote(const Messages& messages, const sdk::Message& message, std::size_t count) {
    if (message.Role == "user")
        return fmt::format(
            "[{} here, left out now to save room. Ask them to attach it again if you need to see it "
            "once more.]",
            count == 1 ? "A picture that the person sent was"
                       : fmt::format("{} pictures that the person sent were", count));
    if (const auto files = filesOf(messages, message); !files.empty())
        return fmt::format(
            "[What {} shows was here, and is left out to save room. Read it again if you need to see it "
            "once more.]",
            files);
    return fmt::format(
        "[An earlier {} was here and has been dropped to save context. It showed the screen BEFORE the actions "
        "since taken, so it no longer describes the current state. Take a new screenshot if you need to see "
        "the screen now.]",
        count == 1 ? "screenshot" : fmt::format("{} screenshots", count));
}

std::string uploadDroppedNote(std::size_t count) {
    return fmt::format(
        "[{} left out of this request: with it the request was too large to upload over this connection in "
        "time. Take a new screenshot if you need to see the screen; one window is smaller than the whole "
        "screen.]",
        count == 1 ? "The screenshot attached here is"
                   : fmt::format("The {} screenshots attached here are", count));
}

// Points into the vector given to beyond(), so it holds only until that vector grows or shrinks.
struct carrier {
    sdk::Message* Message;
    bool IsNews;
};
// The messages whose pictures are more than these limits allow, the newest first.
std::vector<carrier> beyond(Messages& messages, const ImageLimits& limits) {
    std::vector<carrier> found;
    struct {
        int Carriers = 0;
        std::int64_t Bytes = 0;
    } own, others;
    // Pictures after the last assistant message are news, as the model has not answered them yet.
    // The newest message with pictures is news even when answered.
    bool unanswered = true;
    for (auto& message : messages | std::views::reverse) {
        if (message.Role == "assistant") unanswered = false;
        if (message.Images.empty()) continue;
        const bool news = unanswered || own.Carriers + others.Carriers == 0;
        // With a limit of their own, the person's pictures are held to bytes alone, however many
        // messages carry them. Without one they share the limits of the rest.
        const bool persons = limits.PersonsBytes > 0 && message.Role == "user";
        auto& kept = persons ? own : others;
        kept.Carriers++;
        // What doesn't fit is added too. The sum therefore only grows, and once a group is over
        // its limit, its older pictures can't slip back in because they are small.
        for (const auto& image : message.Images) kept.Bytes += base64ImageBytes(image);
        const bool fits = persons ? kept.Bytes <= limits.PersonsBytes
                                  : kept.Carriers <= limits.Carriers && kept.Bytes <= limits.Base64Bytes;
        // News over the limit stays unless NewsMayGo, but it still uses up room, so older pictures
        // go in its place.
        if (!fits && (!news || limits.NewsMayGo)) found.push_back({&message, news});
    }
    return found;
}

}  // namespace

bool IsReplayableTool(std::string_view name) { return text::IsOneOf(text::Trim(name), repeatableTools); }

MicroCompactResult MicroCompact(Messages messages, int keep) {
    if (keep < 1) keep = usuallyKept;
    MicroCompactResult out{std::move(messages)};
    for (auto& message : out.Messages | std::views::reverse) {
        // The order matters: only a clearable message uses up a place. With keep at 2, the two
        // newest take it to 0 and the third is cleared.
        if (!clearable(message) || keep-- > 0) continue;
        // Has to come before the content is replaced, since it counts the lines.
        auto note = clearedToolResult(message);
        out.Cleared++;
        out.SavedTokens += EstimateTokens(message.Content) - EstimateTokens(note);
        message.Content = std::move(note);
    }
    out.SavedTokens = std::max<std::int64_t>(out.SavedTokens, 0);
    return out;
}

PrunedImages PruneImages(Messages& messages, ImageLimits limits) {
    PrunedImages pruned;
    // The list is complete before the first message changes, and the loop changes messages only in
    // place, so the pointers stay valid.
    for (const auto& [message, isNews] : beyond(messages, limits)) {
        const auto images = std::exchange(message->Images, {});
        pruned.Carriers++;
        // Bytes as stored, whereas the limits count them as base64, a third larger.
        for (const auto& image : images) pruned.Bytes += std::ssize(image.Bytes);
        const auto note =
            isNews ? uploadDroppedNote(images.size()) : prunedNote(messages, *message, images.size());
        // An empty message gets the note alone, without a blank line in front.
        if (!message->Content.empty()) message->Content += "\n\n";
        message->Content += note;
    }
    return pruned;
}

// True if pictures were dropped. That can change messages already in sent, so a caller who keeps
// count of them must then count anew. The caller also keeps pictured from call to call; until the
// first picture it saves the walk through all messages.
bool AppendAsSent(Messages& sent, sdk::Message message, bool& pictured) {
    LimitToolOutput(message);
    // An answer too: the pictures before it are no longer new.
    const bool answers = message.Role == "assistant", shows = !message.Images.empty();
    // The message is moved from here on, which is why both flags are read before.
    sent.push_back(std::move(message));
    pictured = pictured || shows;
    // One set of limits tells whether to prune, the other how far. Other messages can't put
    // pictures over a limit, so they skip the test.
    return pictured && (answers || shows) && !beyond(sent, EveryRequest).empty() &&
           PruneImages(sent, OnceTooMany).Carriers > 0;
}

// Goes message by message, as what is dropped depends on when a limit was passed. Pruning once at
// the end could leave other pictures than a request that grew step by step.
Messages AsSent(MessageSpan messages) {
    Messages out;
    out.reserve(messages.size());
    bool pictured = false;
    for (const auto& message : messages) AppendAsSent(out, message, pictured);
    return out;
}

}  // namespace assistant
