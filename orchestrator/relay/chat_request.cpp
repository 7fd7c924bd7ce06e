#include "orchestrator/relay/chat_request.h"

#include <fmt/format.h>

#include <cmath>
#include <deque>
#include <limits>
#include <map>

#include "base/random.h"
#include "base/text.h"
#include "orchestrator/relay/keepsakes.h"
#include "orchestrator/relay/thought_tags.h"
#include "orchestrator/relay/tool_history.h"

namespace orchestrator {
namespace {

// Calls of the conversation that came without an id get one, and the results that follow them get the same.
class messageConversion {
public:
    messageConversion(const std::string& model, const toolNames& names, const modelHabits& habits)
        : model(model), names(names), habits(habits), writesThoughts(habits.Has(model, habit::thoughtTags)) {}

    std::vector<oaiMessage> Take(std::vector<sdk::Message> messages) {
        for (auto& message : messages) add(message);
        addPictures();
        giveDistinctIDs(out);
        return std::move(out);
    }

private:
    void add(sdk::Message& message) {
        // An answer that was stopped while the model still thought. Strict providers refuse it, and with it
        // every later request of that conversation.
        if (message.Role == "assistant" && text::Trim(message.Content).empty() && message.ToolCalls.empty() &&
            message.Images.empty())
            return;
        if (writesThoughts && message.Role == "assistant" && !message.Thinking.empty())
            message.Content = withThoughts(std::exchange(message.Thinking, {}), message.Content);
        bool isResult = message.Role == "tool";
        if (!isResult) addPictures();
        oaiMessage to{.role = message.Role, .toolCallID = message.ToolCallID};
        if (isResult && to.toolCallID.empty()) {
            if (!unanswered.empty()) {
                to.toolCallID = std::move(unanswered.front());
                unanswered.pop_front();
            } else {
                to.name = message.ToolName;
            }
        }
        if (message.Images.empty() || isResult)
            to.content = std::move(message.Content);
        else
            to.content = openAIContentParts(message.Content, message.Images);
        if (!message.ToolCalls.empty()) {
            to.toolCalls = convertCalls(message.ToolCalls);
            to.thinking = std::move(message.Thinking);
            to.reasoningDetails = kept(to.toolCalls.front(), keepsake::reasoningDetails);
        }
        // A tool's result can only be text; what it shows follows as if the person had sent it.
        if (isResult && !message.Images.empty())
            pictures.push_back(
                {.role = "user",
                 .content = openAIContentParts(captionOf(message, files[to.toolCallID]), message.Images)});
        out.push_back(std::move(to));
    }

    // Several results may show pictures: without its file's name none could be told from the others.
    static std::string captionOf(const sdk::Message& result, const std::string& file) {
        const auto tool = text::Trim(result.ToolName);
        return fmt::format("{} from the {} tool:", file.empty() ? "Screenshot" : file + ",",
                           tool.empty() ? "screenshot" : tool);
    }

    // Only after the last result of a batch: strict providers refuse anything between calls and their results.
    void addPictures() {
        for (auto& message : pictures) out.push_back(std::move(message));
        pictures.clear();
    }

    json::Raw kept(const oaiToolCall& call, keepsake what) const {
        return habits.Kept(model, keptUnder(call.id, call.function.arguments), what);
    }

    std::vector<oaiToolCall> convertCalls(std::vector<sdk::ToolCall>& calls) {
        unanswered.clear();
        files.clear();
        std::vector<oaiToolCall> converted;
        for (auto& call : calls) {
            oaiToolCall to{.id = std::move(call.ID),
                           .index = static_cast<std::int64_t>(converted.size()),
                           .type = "function",
                           .function = {.name = sentName(names, call.Function.Name),
                                        .arguments = call.Function.Arguments.String()}};
            to.extraContent = kept(to, keepsake::extraContent);
            if (to.id.empty()) {
                to.id = fmt::format("call_{}_{}", callsSoFar, to.function.name);
                unanswered.push_back(to.id);
            }
            files[to.id] = json::Text(call.Function.Arguments.Get("path"));
            callsSoFar++;
            converted.push_back(std::move(to));
        }
        return converted;
    }

    const std::string& model;
    const toolNames& names;
    const modelHabits& habits;
    const bool writesThoughts;
    std::vector<oaiMessage> out, pictures;
    std::deque<std::string> unanswered;
    std::map<std::string, std::string> files;  // that the latest calls are about, by the call's id
    int callsSoFar = 0;
};

std::optional<std::int64_t> optWhole(const json::Object& options, std::string_view key) {
    if (auto found = options.if_contains(key); found && found->is_int64()) return found->get_int64();
    auto number = optFloat(options, key);
    if (!number || std::isnan(*number)) return std::nullopt;
    constexpr double limit = 9223372036854774784;  // the largest double that fits
    return static_cast<std::int64_t>(std::clamp(*number, -limit, limit));
}

std::optional<std::string> effortOf(const sdk::ThinkValue& think) {
    if (think.IsBool() && !think.Bool()) return std::string(noThinking);
    if (think.IsString() && !think.String().empty()) return think.String();
    return std::nullopt;
}

std::optional<oaiResponseFormat> responseFormat(json::Raw format) {
    auto text = text::TrimAny(format.Text, " \t\r\n");
    if (text.empty() || text == "null") return std::nullopt;
    if (text == "\"json\"") return oaiResponseFormat{.type = "json_object"};
    return oaiResponseFormat{.type = "json_schema", .jsonSchema = oaiJsonSchema{.schema = std::move(format)}};
}

std::vector<contentPart> partsOf(decltype(oaiMessage::content) content) {
    if (const auto* said = std::get_if<std::string>(&content)) return openAIContentParts(*said, {});
    return std::get<std::vector<contentPart>>(std::move(content));
}

// Many open models' templates refuse two messages of the person in a row.
void joinPersonsMessages(std::vector<oaiMessage>& messages) {
    std::vector<oaiMessage> joined;
    for (auto& message : messages) {
        if (joined.empty() || message.role != "user" || joined.back().role != "user") {
            joined.push_back(std::move(message));
            continue;
        }
        auto& before = joined.back().content;
        auto* said = std::get_if<std::string>(&before);
        const auto* more = std::get_if<std::string>(&message.content);
        if (said && more) {
            *said += "\n\n" + *more;
            continue;
        }
        auto parts = partsOf(std::move(before));
        std::ranges::move(partsOf(std::move(message.content)), std::back_inserter(parts));
        before = std::move(parts);
    }
    messages = std::move(joined);
}

}  // namespace

cloudChat openAIRequestFromChat(bool stream, sdk::ChatRequest request, const modelHabits& habits) {
    auto tools = sanitizeOutboundTools(std::move(request.Tools), request.Model);
    cloudChat chat{.names = std::move(tools.names)};
    auto& body = chat.body;
    body.tools = std::move(tools.tools);
    body.model = std::move(request.Model);
    body.stream = stream;
    if (stream) body.streamOptions.emplace();
    auto history = repairToolCallHistory(std::move(request.Messages));
    body.messages = messageConversion(body.model, chat.names, habits).Take(std::move(history.messages));
    auto options = std::move(request.Options).value_or(json::Object());
    body.maxTokens = optWhole(options, "num_predict");
    body.seed = optWhole(options, "seed");
    if (auto stop = options.if_contains("stop")) body.stop = std::move(*stop);
    body.temperature = optFloat(options, "temperature");
    body.topP = optFloat(options, "top_p");
    body.reasoningEffort = effortOf(request.Think);
    body.responseFormat = responseFormat(std::move(request.Format));
    return chat;
}

void suitOtherProviders(outboundChatRequest& body) {
    joinPersonsMessages(body.messages);
    for (auto& message : body.messages) {
        for (auto& call : message.toolCalls) call.index.reset();
        const auto* said = std::get_if<std::string>(&message.content);
        if (said && text::Trim(*said).empty() && !message.toolCalls.empty()) message.content = noText();
    }
    if (body.responseFormat && body.responseFormat->jsonSchema)
        body.responseFormat->jsonSchema->name = "answer";
}

std::optional<double> optFloat(const json::Object& options, std::string_view key) {
    auto found = options.if_contains(key);
    if (!found || !found->is_number()) return std::nullopt;
    return found->to_number<double>();
}

std::vector<contentPart> openAIContentParts(std::string_view text, const std::vector<sdk::ImageData>& images) {
    std::vector<contentPart> parts;
    if (!text::Trim(text).empty()) parts.push_back({contentPart::kind::text, std::string(text)});
    for (auto& image : images) {
        if (image.Bytes.empty()) continue;
        parts.push_back({contentPart::kind::image, fmt::format("data:{};base64,{}", imageMediaType(image.Bytes),
                                                               base::ToBase64(image.Bytes))});
    }
    return parts;
}

std::string_view imageMediaType(std::string_view image) {
    if (image.starts_with("\x89PNG\r\n\x1a\n")) return "image/png";
    if (image.starts_with("\xff\xd8\xff")) return "image/jpeg";
    if (image.starts_with("GIF87a") || image.starts_with("GIF89a")) return "image/gif";
    if (image.starts_with("RIFF") && image.substr(4).size() >= 8 && image.substr(8).starts_with("WEBP"))
        return "image/webp";
    return "image/png";
}

}  // namespace orchestrator
