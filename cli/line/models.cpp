#include "cli/line/models.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/process/console.h"
#include "base/text.h"
#include "cli/engine/engine.h"
#include "cli/line/run.h"
#include "cli/line/table.h"
#include "humanize/humanize.h"
#include "net/url.h"

namespace cli {
namespace {

std::string listServedBy(const std::string& host) {
    if (host.empty()) return "-";
    const auto url = net::Url::Parse(host);
    return url && !url->HostName().empty() ? url->HostName() : host;
}

std::string valueText(const json::Value& value) {
    switch (value.kind()) {
    case boost::json::kind::null:
        return "<nil>";
    case boost::json::kind::bool_:
        return value.get_bool() ? "true" : "false";
    case boost::json::kind::int64:
        return humanize::ExactNumber(static_cast<double>(value.get_int64()));
    case boost::json::kind::uint64:
        return humanize::ExactNumber(static_cast<double>(value.get_uint64()));
    case boost::json::kind::double_:
        return humanize::ExactNumber(value.get_double());
    case boost::json::kind::string:
        return std::string(json::Text(&value));
    case boost::json::kind::object:
        return "map[string]any";
    case boost::json::kind::array:
        break;
    }
    // As many elements as fit a short line, and at least one.
    constexpr int room = 10;
    const auto& list = value.get_array();
    std::string out = "[";
    int width = 1;
    for (std::size_t i = 0; i < list.size(); i++) {
        const auto element = valueText(list[i]);
        width += text::Width(element) + (i > 0 ? 2 : 0);
        if (i > 0 && width > room) return out + fmt::format(" ...+{} more]", list.size() - i);
        out += (i > 0 ? " " : "") + element;
    }
    return out + "]";
}

std::int64_t contextLength(const sdk::ShowResponse& model) {
    const auto* length = model.ModelInfo ? model.ModelInfo->if_contains("context_length") : nullptr;
    if (!length) return 0;
    if (length->is_int64()) return length->get_int64();
    if (length->is_double() && std::abs(length->get_double()) < 9e18)
        return static_cast<std::int64_t>(length->get_double());
    return 0;
}

using rows = std::vector<std::vector<std::string>>;

void printSection(std::FILE* to, std::string_view title, const rows& rows) {
    base::Print(to, "  {}\n{}\n", title, tableText(rows));
}

}  // namespace

base::Result<> ListEndpoint(base::Context& ctx, const std::string& prefix) {
    const auto listed = TRY(engineClient().List(ctx));
    if (listed.Models.empty()) {
        const auto why = whyNoModels(ctx, listed);
        // The notice to sign in counts as a success, and a script would take it for the list.
        return why.As<sdk::AuthorizationError>() ? base::Error("you are not signed in; run 'kovowenlo signin'")
                                                 : why;
    }
    rows rows{{"NAME", "SERVED BY"}};
    for (const auto& model : listed.Models)
        if (text::Lower(model.Name).starts_with(text::Lower(prefix)))
            rows.push_back({model.Name, listServedBy(model.RemoteHost)});
    base::Print(stdout, "{}", tableText(rows));
    return {};
}

base::Result<> ShowEndpoint(base::Context& ctx, const std::string& model, bool verbose) {
    const auto shown = TRY(describeModel(ctx, {.Verbose = verbose, .Name = model}));
    if (hasCapability(shown.Capabilities, "image"))
        return base::Error("image generation models are not currently supported");
    showInfo(shown, verbose, stdout);
    return {};
}

void showInfo(const sdk::ShowResponse& model, bool verbose, std::FILE* to) {
    rows about;
    if (!model.RemoteModel.empty()) about.push_back({"", "model", model.RemoteModel});
    if (!model.RemoteHost.empty()) about.push_back({"", "served by", model.RemoteHost});
    if (const auto length = contextLength(model); length > 0)
        about.push_back({"", "context length", std::to_string(length)});
    printSection(to, "Model", about);

    rows capabilities;
    for (const auto& capability : model.Capabilities) capabilities.push_back({"", capability});
    if (!capabilities.empty()) printSection(to, "Capabilities", capabilities);

    if (!verbose) return;
    rows metadata;
    for (const auto& [key, value] : model.ModelInfo.value_or(json::Object()))
        metadata.push_back({"", key, valueText(value)});
    std::ranges::sort(metadata);
    printSection(to, "Metadata", metadata);
}

}  // namespace cli
