// tool_search: brings in tools that were held back from the model.
#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "assistant/callers_tools.h"
#include "assistant/tool_batch.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/plan/plan.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

constexpr std::size_t longestSentence = 160;  // bytes
constexpr std::size_t mostAtOnce = 40;  // some clouds take 128 tools in all, and refuse a request with more

std::string firstSentence(std::string_view description) {
    auto sentence = text::Trim(description);
    if (const auto stop = sentence.find(". ", 1); stop != sentence.npos)
        sentence = sentence.substr(0, stop + 1);
    return text::FitBytes(text::Trim(sentence.substr(0, sentence.find('\n'))), longestSentence);
}

std::vector<std::string> listing(const assistant::Registry& registry,
                                 const std::vector<assistant::DeferredMatch>& matches,
                                 const assistant::ToolBatch& batch) {
    std::set<std::string> groups;
    for (const auto& match : matches)
        if (!match.Group.empty()) groups.insert(match.Group);
    std::vector<std::string> lines;
    for (const auto& name : registry.Names())
        if (groups.contains(registry.GroupOf(name)) && !batch.Offered(name))
            lines.push_back(fmt::format("- {}: {}", name, firstSentence(registry.Get(name)->Description())));
    for (const auto& match : matches)
        if (match.Group.empty()) lines.push_back(fmt::format("- {}: {}", match.Name, match.Hint));
    return lines;
}

// Takes off those beyond the first, and tells how to get them.
std::string leaveOut(std::vector<assistant::DeferredMatch>& matches) {
    std::vector<std::string> names;
    for (std::size_t i = mostAtOnce; i < matches.size(); i++) names.push_back(matches[i].Name);
    if (names.empty()) return "";
    matches.resize(mostAtOnce);
    return fmt::format(
        "\n{} more match and are not callable yet. Search for the name of the one that you need: {}.",
        names.size(), text::Join(names, ", "));
}

class toolSearchTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    explicit toolSearchTool(assistant::Registry registry)
        : Described(
              "tool_search",
              "Make held-back tools callable: the system prompt lists them under \"More tools\". Search by a "
              "group's name, a tool's name or capability keywords (e.g. \"browser\", \"notebook\"). A match "
              "in a group brings the whole group, callable from your next step. Use this before concluding "
              "that something cannot be done.",
              {"keywords"},
              {{"keywords",
                schema::Array("Capability keywords to search for. All must match.", schema::String())}}),
          registry(std::move(registry)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary =
                    "look for tools matching " + text::Join(OptionalStringSlice(arguments, "keywords"), ", ")};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto keywords = OptionalStringSlice(arguments, "keywords");
        if (keywords.empty())
            return base::Error("keywords parameter is required and must be a non-empty array of strings");
        const auto batch = assistant::ToolBatchFrom(ctx);
        const auto* callers = ctx.Get<assistant::CallersTools>();
        const auto& searched = callers && callers->Tools ? *callers->Tools : registry;
        auto matches = searched.Search(keywords, [&](const auto& name) { return batch->Offered(name); });
        if (matches.empty())
            return ToolResult{
                .Content = fmt::format("No additional tools match {}. Work with the tools already listed.",
                                       text::Join(keywords, " "))};

        const auto others = leaveOut(matches);
        std::vector<std::string> names;
        for (const auto& match : matches) names.push_back(match.Name);
        batch->Reveal(names);
        const auto lines = listing(searched, matches, *batch);
        return ToolResult{.Content =
                              fmt::format("{} tool(s) are now available to call:\n{}\n"
                                          "Their full schemas are included from your next message onwards.{}",
                                          lines.size(), text::Join(lines, "\n"), others)};
    }

private:
    const assistant::Registry registry;
};

}  // namespace

std::shared_ptr<Tool> NewToolSearchTool(assistant::Registry registry) {
    return std::make_shared<toolSearchTool>(std::move(registry));
}

}  // namespace tools
