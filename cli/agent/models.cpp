/*
 * Reads what the engine says about its models and turns it into capabilities, window sizes and the
 * rows of the model picker. The picker's list starts with the recommended cloud models, goes on
 * with the engine's own, and is then marked where a sign-in is needed. Most questions the engine
 * can't answer end in a modest default, such as no recommendations or the caller's fallback. Only
 * a failed listing, or an empty one with a reason, stops the picker.
 */
#include "cli/agent/models.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "config/environment.h"
#include "humanize/humanize.h"
#include "internal/refname/refname.h"

namespace cli {
namespace {

using namespace std::chrono_literals;
using tui::chat::ModelOption;

constexpr auto badgeLimit = 3s;  // the picker waits for the account service no longer
constexpr std::string_view latest = ":latest";
constexpr double largestCount = 9e18;  // that fits 64 bits

// 0 for what is no positive number.
std::int64_t numericModelInfo(const json::Value& value) {
    std::int64_t number = 0;
    if (value.is_int64()) number = value.get_int64();
    // The bounds come before the cast, because casting a double that doesn't fit is undefined.
    // 4096.5 becomes 4096, and 1e30 stays 0.
    if (value.is_double() && value.get_double() > 0 && value.get_double() < largestCount)
        number = static_cast<std::int64_t>(value.get_double());
    // ' 8192 ' gives 8192. A text like '-1' is a number at first, and the last line raises it to
    // 0.
    if (value.is_string()) number = text::Parse<std::int64_t>(text::Trim(json::Text(&value))).value_or(0);
    return std::max<std::int64_t>(number, 0);
}

// Makes ' Big:LATEST ' into 'Big'. The result points into the caller's text and mustn't outlive
// it.
std::string_view comparableModelRef(std::string_view name) {
    name = text::Trim(name);
    if (name.size() >= latest.size() && text::EqualFold(name.substr(name.size() - latest.size()), latest))
        name.remove_suffix(latest.size());
    return text::Trim(name);
}

// Empty parts go first, or a missing one would leave a separator with nothing beside it.
std::string joinGiven(std::vector<std::string> parts, std::string_view separator) {
    std::erase(parts, "");
    return text::Join(parts, separator);
}

// 128000 gives '128K ctx'. An unknown length gives an empty text, which joinGiven then leaves out.
std::string contextText(std::int64_t length) {
    return length > 0 ? humanize::HumanNumber(length) + " ctx" : "";
}

std::string agentRecommendationDescription(const sdk::ModelRecommendation& model) {
    const std::string description(text::Trim(model.Description));
    return joinGiven({description.empty() ? "cloud" : description, contextText(model.ContextLength)}, " - ");
}

// '7000000000' becomes '7B'. What is no number in range is shown as the engine wrote it. The upper
// bound also keeps the cast defined.
std::string humanizedParameterSize(std::string_view size) {
    size = text::Trim(size);
    const auto count = text::Parse<double>(size);
    if (count && *count >= 0 && *count < largestCount)
        return humanize::HumanNumber(static_cast<std::uint64_t>(*count));
    return std::string(size);
}

// Family 'f', 7000000000 parameters and a window of 8000 give 'f 7B - 8K ctx'.
std::string agentModelArchDescription(const sdk::ModelDetails& details) {
    const auto words = joinGiven(
        {details.Family, humanizedParameterSize(details.ParameterSize), details.QuantizationLevel}, " ");
    return joinGiven({words, contextText(details.ContextLength)}, " - ");
}

ModelOption listedOption(const sdk::ListModelResponse& model) {
    // A blank name falls back to the model field. The view points into model, so it is copied into
    // the option at the end.
    auto name = text::Trim(text::Trim(model.Name).empty() ? model.Model : model.Name);
    if (name.ends_with(latest)) name.remove_suffix(latest.size());
    const bool cloud = refname::HasExplicitCloudSource(name);
    return {.Name = std::string(name),
            .Description = joinGiven({cloud ? "" : "local", agentModelArchDescription(model.Details)}, " - "),
            .Cloud = cloud};
}

void addAvailabilityBadges(base::Context& ctx, const sdk::Client& client, std::vector<ModelOption>& options) {
    // Without a cloud model there is nothing to mark, and the account service isn't asked.
    if (std::ranges::none_of(options, &ModelOption::Cloud)) return;
    base::Context asking(ctx, badgeLimit);
    const auto user = client.Whoami(asking);
    const auto* refused = user ? nullptr : user.error().As<sdk::AuthorizationError>();
    // Signed out means a user without a name, a 401, or a refusal that brings a sign-in address. A
    // timeout or another error proves nothing, so the rows then stay unmarked.
    const bool signedOut =
        user ? user->Name.empty() : refused && (refused->StatusCode == 401 || !refused->SigninURL.empty());
    if (!signedOut) return;
    for (auto& option : options) {
        if (!option.Cloud) continue;
        option.AvailabilityBadge = tui::chat::SignInRequired;
        if (refused) option.SignInURL = refused->SigninURL;
    }
}

// None when the engine can't tell.
std::vector<sdk::ModelRecommendation> recommendations(base::Context& ctx, const sdk::Client& client) {
    return client.ModelRecommendationsExperimental(ctx)
        .value_or(sdk::ModelRecommendationsResponse{})
        .Recommendations;
}

}  // namespace

bool hasCapability(const sdk::ShowResponse& model, std::string_view capability) {
    return std::ranges::count(model.Capabilities, capability) > 0;
}

bool isMultiModal(const sdk::ShowResponse& model) {
    return hasCapability(model, "vision") || hasCapability(model, "audio");
}

// The model's details come first, then the general key, then the largest of the others. The
// general key wins wherever it stands: with 9000 under 'a.context_length' and 8192 under
// 'general.context_length' the result is 8192.
std::int64_t showResponseContextWindow(const sdk::ShowResponse& model) {
    if (model.Details.ContextLength > 0) return model.Details.ContextLength;
    if (!model.ModelInfo) return 0;
    std::int64_t largest = 0;
    for (const auto& entry : *model.ModelInfo) {
        const std::string_view key(entry.key().data(), entry.key().size());
        const auto length = numericModelInfo(entry.value());
        if (key == "general.context_length" && length > 0) return length;
        if (key == "context_length" || key.ends_with(".context_length")) largest = std::max(largest, length);
    }
    return largest;
}

bool sameModelRef(std::string_view one, std::string_view other) {
    one = comparableModelRef(one);
    other = comparableModelRef(other);
    // Comes before the parsing, so equal names match even if they can't be parsed.
    if (text::EqualFold(one, other)) return true;
    const auto a = refname::ParseRef(one), b = refname::ParseRef(other);
    if (!a || !b || !text::EqualFold(a->Base, b->Base)) return false;
    // A name without a source fits any source: 'big:cloud' and 'Big:latest' are the same model,
    // the second being just 'Big' by now. Two different sources don't match.
    return a->Source == b->Source || a->Source == refname::Source::None || b->Source == refname::Source::None;
}

std::int64_t agentContextWindowForModel(base::Context& ctx, const sdk::Client& client, const std::string& model,
                                        std::int64_t fallback) {
    if (text::Trim(model).empty()) return fallback;
    // Only a name that says it is of the cloud is looked up among the recommendations. Without a
    // match there, the engine's description decides, and then the fallback.
    if (refname::HasExplicitCloudSource(model))
        for (const auto& recommended : recommendations(ctx, client))
            if (recommended.ContextLength > 0 && sameModelRef(recommended.Model, model))
                return recommended.ContextLength;
    const auto shown = client.Show(ctx, {.Model = model});
    const auto length = shown ? showResponseContextWindow(*shown) : 0;
    return length > 0 ? length : fallback;
}

base::Result<std::vector<ModelOption>> agentModelOptions(base::Context& ctx, const sdk::Client& client) {
    auto listed = TRY(client.List(ctx));
    std::ranges::stable_sort(listed.Models, {}, [](const auto& model) { return text::Lower(model.Name); });

    std::vector<ModelOption> options;
    std::set<std::string> names;
    // The first row with a name wins, whatever its case. Recommendations are added first, so a
    // model that is also listed keeps its recommended description and place.
    const auto add = [&](ModelOption option) {
        option.Name = text::Trim(option.Name);
        option.Description = text::Trim(option.Description);
        if (!option.Name.empty() && names.insert(text::Lower(option.Name)).second)
            options.push_back(std::move(option));
    };
    const bool cloud = !agentCloudStatusDisabled(ctx, client);
    if (cloud)
        for (const auto& model : recommendations(ctx, client))
            if (refname::HasExplicitCloudSource(model.Model))
                add({.Name = model.Model,
                     .Description = agentRecommendationDescription(model),
                     .Recommended = true,
                     .Cloud = true});
    for (const auto& model : listed.Models) add(listedOption(model));
    // The engine's reason becomes an error only if there is nothing to show; an empty list without
    // a reason is a valid result.
    if (options.empty() && !listed.Reason.empty()) return base::Error(listed.Reason);
    if (cloud) addAvailabilityBadges(ctx, client, options);
    return options;
}

// The local setting decides without a request. An engine that can't tell counts as having its
// cloud switched on.
bool agentCloudStatusDisabled(base::Context& ctx, const sdk::Client& client) {
    if (::config::NoCloud()) return true;
    const auto status = client.CloudStatusExperimental(ctx);
    return status && status->Cloud.Disabled;
}

// Looks at the switch before the account, so nobody is told to sign in to a cloud that is off. A
// failed account request returns its own error.
base::Result<> ensureCloudModelAccess(base::Context& ctx, const sdk::Client& client, const std::string& model) {
    if (agentCloudStatusDisabled(ctx, client)) return base::Error("remote inference is unavailable");
    if (TRY(client.Whoami(ctx)).Name.empty()) return base::Error(model + " requires sign in");
    return {};
}

}  // namespace cli
