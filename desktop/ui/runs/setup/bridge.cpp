#include "desktop/ui/runs/setup/bridge.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <expected>
#include <ranges>

#include "base/files/files.h"
#include "base/text.h"
#include "desktop/ui/runs/setup/local_model.h"

namespace ui {
namespace {

constexpr std::size_t fieldsAtOnce = 8;
constexpr int mostAttempts = 3;  // to get an answer of the right kind
constexpr std::int64_t mostSampledTokens = 4096;

struct choice {
    std::string Const, Title;
};
constexpr auto JsonFields(const choice&) {
    return json::Fields{json::Field("const", &choice::Const), json::Field("title", &choice::Title)};
}

struct elicitItems {
    std::vector<std::string> Enum;
    std::vector<choice> AnyOf;
};
constexpr auto JsonFields(const elicitItems&) {
    return json::Fields{json::Field("enum", &elicitItems::Enum), json::Field("anyOf", &elicitItems::AnyOf)};
}

struct elicitField {
    std::string Name;
    std::string Kind;
    std::string Description;
    std::vector<std::string> Enum;
    std::vector<choice> OneOf;
    elicitItems Items;  // of an "array", where several may be chosen
    json::Value Default;
    bool Required = false;

    // `alone`: who skips it skips the whole form.
    std::string Label(bool alone) const {
        auto label = Description.empty() ? Name : fmt::format("{} ({})", Name, Description);
        if (Kind == "integer") label += ", a whole number";
        if (Kind == "number") label += ", a number";
        if (alone) return label;
        if (!Default.is_null()) return fmt::format("{}\n\nIf you skip this, it is {}.", label, plain(Default));
        return Required ? label : label + "\n\nYou may skip this.";
    }

    std::vector<std::string> Options() const {
        if (Kind == "boolean") return {"yes", "no"};
        std::vector<std::string> options = IsList() ? Items.Enum : Enum;
        for (const auto& [value, title] : titled()) options.push_back(title.empty() ? value : title);
        if (!options.empty() || IsList()) return options;
        const auto usual = Default.is_string() ? std::string(json::Text(&Default)) : json::Write(Default);
        return Default.is_null() || usual.empty() ? std::vector<std::string>() : std::vector{usual};
    }

    bool IsList() const { return Kind == "array"; }

    std::optional<json::Value> Parse(const std::vector<std::string>& answers) const {
        if (!IsList()) return parseOne(answers.front());
        json::Array all;
        for (const auto& answer : answers) all.emplace_back(valueOf(answer));
        return all;
    }

private:
    const std::vector<choice>& titled() const { return IsList() ? Items.AnyOf : OneOf; }

    std::string valueOf(const std::string& answer) const {
        const auto chosen = std::ranges::find(titled(), answer, &choice::Title);
        return chosen == titled().end() ? answer : chosen->Const;
    }

    std::optional<json::Value> parseOne(const std::string& answer) const {
        if (Kind == "boolean") return text::EqualFold(answer, "yes") || text::EqualFold(answer, "true");
        if (Kind == "integer") return text::Parse<std::int64_t>(text::Trim(answer));
        if (Kind != "number") return json::Value(valueOf(answer));
        const auto number = text::Parse<double>(text::Trim(answer));
        if (!number || !std::isfinite(*number)) return std::nullopt;  // JSON has no "nan"
        return *number;
    }

    std::string plain(const json::Value& value) const {
        if (value.is_bool()) return value.get_bool() ? "yes" : "no";
        if (value.is_array()) {
            std::vector<std::string> all;
            for (const auto& each : value.get_array()) all.push_back(plain(each));
            return text::Join(all, ", ");
        }
        if (!value.is_string()) return json::Write(value);
        const auto chosen = std::ranges::find(titled(), json::Text(&value), &choice::Const);
        return text::Quote(chosen == titled().end() ? json::Text(&value) : chosen->Title);
    }
};
constexpr auto JsonFields(const elicitField&) {
    return json::Fields{
        json::Field("type", &elicitField::Kind),   json::Field("description", &elicitField::Description),
        json::Field("enum", &elicitField::Enum),   json::Field("oneOf", &elicitField::OneOf),
        json::Field("items", &elicitField::Items), json::Field("default", &elicitField::Default),
    };
}

struct elicitSchema {
    std::map<std::string, elicitField> Properties;
    std::vector<std::string> Required;
};
constexpr auto JsonFields(const elicitSchema&) {
    return json::Fields{
        json::Field("properties", &elicitSchema::Properties),
        json::Field("required", &elicitSchema::Required),
    };
}

// The required ones first.
base::Result<std::vector<elicitField>> elicitationFields(const json::Raw& requested) {
    std::vector<elicitField> fields;
    if (requested.Text.empty()) return fields;
    auto schema = TRY(json::Read<elicitSchema>(requested.Text), "unreadable elicitation schema");
    for (auto& [name, field] : schema.Properties) field.Name = name;
    for (const auto& name : schema.Required)
        if (auto found = schema.Properties.extract(name)) {
            found.mapped().Required = true;
            fields.push_back(std::move(found.mapped()));
        }
    for (auto& [name, field] : schema.Properties) fields.push_back(std::move(field));
    return fields;
}

// Null when the person gave none.
const std::vector<std::string>* answerAt(const std::vector<tools::Answer>& answers, std::size_t at) {
    if (at >= answers.size() || answers[at].Skipped || answers[at].Selected.empty()) return nullptr;
    return &answers[at].Selected;
}

mcp::ElicitResult confirm(base::Context& ctx, tools::Asker& asker, tools::Question question) {
    question.Options = {"Accept", "Decline"};
    const auto answers = asker.AskUser(ctx, {question});
    if (!answers || answers->empty() || answers->front().Skipped) return {"cancel"};
    const auto* answer = answerAt(*answers, 0);
    return {answer && text::EqualFold(answer->front(), "Accept") ? "accept" : "decline"};
}

// Puts the answers into `content`. Gives the fields whose answer makes no sense, or what ends the whole form.
std::expected<std::vector<elicitField>, mcp::ElicitResult> askFor(base::Context& ctx, tools::Asker& asker,
                                                                  const tools::Question& opening,
                                                                  const std::vector<elicitField>& fields,
                                                                  json::Object& content) {
    const bool alone = fields.size() == 1 && content.empty();
    std::vector<tools::Question> questions;
    for (const auto& field : fields)
        questions.push_back(
            {opening.Question + "\n\n" + field.Label(alone), opening.Header, field.Options(), field.IsList()});
    const auto answers = asker.AskUser(ctx, questions);
    const auto isAnswered = [&](std::size_t at) { return answerAt(*answers, at) != nullptr; };
    // Who skips everything has not agreed to anything.
    if (!answers || (content.empty() && std::ranges::none_of(std::views::iota(0u, fields.size()), isAnswered)))
        return std::unexpected(mcp::ElicitResult{"cancel"});

    std::vector<elicitField> again;
    for (std::size_t at = 0; const auto& field : fields) {
        const auto* answer = answerAt(*answers, at++);
        if (!answer && field.Default.is_null() && field.Required)
            return std::unexpected(mcp::ElicitResult{"decline"});
        if (!answer && field.Default.is_null()) continue;
        if (auto value = answer ? field.Parse(*answer) : field.Default)
            content[field.Name] = *std::move(value);
        else
            again.push_back(field);
    }
    return again;
}

mcp::ElicitResult fillIn(base::Context& ctx, tools::Asker& asker, const tools::Question& opening,
                         const std::vector<elicitField>& fields) {
    mcp::ElicitResult result{"accept"};
    for (std::size_t from = 0; from < fields.size(); from += fieldsAtOnce) {
        const auto to = std::min(from + fieldsAtOnce, fields.size());
        std::vector<elicitField> open(fields.begin() + static_cast<std::ptrdiff_t>(from),
                                      fields.begin() + static_cast<std::ptrdiff_t>(to));
        for (int attempt = 0; !open.empty(); attempt++) {
            if (attempt == mostAttempts) return {"cancel"};
            auto left = askFor(ctx, asker, opening, open, result.Content);
            if (!left) return left.error();
            open = *std::move(left);
        }
    }
    return result;
}

base::Result<mcp::ElicitResult> elicitThroughAsker(const std::shared_ptr<tools::Asker>& asker,
                                                   base::Context& ctx, const std::string& server,
                                                   const mcp::ElicitParams& request) {
    if (!asker) return mcp::ElicitResult{"cancel"};
    const auto fields = TRY(elicitationFields(request.RequestedSchema));
    const tools::Question question{
        .Question = fmt::format("The {} integration asks:\n\n{}", text::Quote(server), request.Message),
        .Header = "MCP: " + server,
    };
    return fields.empty() ? confirm(ctx, *asker, question) : fillIn(ctx, *asker, question, fields);
}

std::vector<sdk::Message> sampledMessages(const mcp::CreateMessageParams& request) {
    std::vector<sdk::Message> messages;
    if (!request.SystemPrompt.empty()) messages.push_back({"system", request.SystemPrompt});
    for (const auto& [role, content] : request.Messages)
        if (content.Type == "text" && !text::Trim(content.Text).empty())
            messages.push_back({role == "assistant" ? role : "user", content.Text});
    return messages;
}

json::Object sampledOptions(const mcp::CreateMessageParams& request) {
    const bool withinBounds = request.MaxTokens >= 1 && request.MaxTokens <= mostSampledTokens;
    json::Object options;
    options["num_predict"] = withinBounds ? request.MaxTokens : mostSampledTokens;
    if (request.Temperature) options["temperature"] = *request.Temperature;
    if (const auto& stops = request.StopSequences; !stops.empty())
        options["stop"] = json::Array(stops.begin(), stops.end());
    return options;
}

base::Result<mcp::CreateMessageResult> sampleWithLocalModel(
    const std::shared_ptr<assistant::ChatClient>& client, const std::string& model, base::Context& ctx,
    const std::string& server, const mcp::CreateMessageParams& request) {
    if (text::Trim(model).empty()) return base::Error("no model is available for sampling");
    const sdk::ChatRequest chat{
        .Model = model, .Messages = sampledMessages(request), .Options = sampledOptions(request)};
    if (chat.Messages.empty()) return base::Error("the sampling request carried no text messages");
    auto answer = TRY(AnswerText(ctx, *client, chat), fmt::format("sampling for {} failed", server));
    return mcp::CreateMessageResult{"assistant", {"text", std::move(answer)}, model, "endTurn"};
}

}  // namespace

mcp::ManagerHooks WireMCPBridge(const std::string& folder, const std::string& model,
                                std::shared_ptr<assistant::ChatClient> client,
                                std::shared_ptr<tools::Asker> asker) {
    const mcp::Root root{"file://" + folder, std::string(files::Base(folder))};
    return {
        .RootsProvider = [root] { return std::vector{root}; },
        .SamplingHandler = std::bind_front(sampleWithLocalModel, std::move(client), model),
        .ElicitationHandler = std::bind_front(elicitThroughAsker, std::move(asker)),
    };
}

}  // namespace ui
