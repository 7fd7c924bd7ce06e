#include "cli/tui/chat/dialogs/inspector.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/text.h"
#include "base/text_forms.h"
#include "cli/tui/chat/dialogs/think_picker.h"
#include "cli/tui/theme.h"
#include "humanize/humanize.h"

namespace cli::tui::chat {
namespace {

using term::Row;

constexpr int aroundBody = 4;  // rows of header and footer
constexpr int leastWidth = 20;
constexpr std::size_t resultRunes = 400;
constexpr std::string_view empty = "_empty_";

std::string formatPromptTokenCount(std::int64_t count) {
    if (count < 100'000) return std::to_string(count);
    if (count < 950'000) return fmt::format("{}k", (count + 512) / 1024);
    return fmt::format("{}M", (count + 500'000) / 1'000'000);
}

std::string_view orElse(std::string_view text, std::string_view otherwise) {
    return text::Trim(text).empty() ? otherwise : text::Trim(text);
}

std::map<std::string, json::Value> sorted(const json::Object& object) {
    std::map<std::string, json::Value> members;
    for (const auto& member : object) members.emplace(std::string(member.key()), member.value());
    return members;
}

std::string valueText(const json::Value& value) {
    if (value.is_string()) return std::string(json::Text(&value));
    if (value.is_double()) return humanize::ExactNumber(value.get_double());
    std::vector<std::string> parts;
    if (value.is_array()) {
        for (const auto& element : value.get_array()) parts.push_back(valueText(element));
    } else if (value.is_object()) {
        for (const auto& [key, member] : sorted(value.get_object()))
            parts.push_back(key + ": " + valueText(member));
    } else {
        return json::Write(value);
    }
    return text::Join(parts, ", ");
}

std::string propertyDetails(const sdk::ToolProperty& property) {
    std::vector<std::string> parts;
    if (!property.Enum.empty())
        parts.push_back("one of " + valueText(json::Array(property.Enum.begin(), property.Enum.end())));
    if (const auto count = property.Properties.Len(); count > 0)
        parts.push_back(fmt::format("{} nested {}", count, count == 1 ? "property" : "properties"));
    if (const auto items = json::Parse(property.Items.Text); items && !items->is_null())
        parts.push_back("array items: " + valueText(*items));
    return text::Join(parts, "; ");
}

term::Style roleStyle(std::string_view role) {
    if (role == "user") return theme::User;
    if (role == "assistant") return theme::Assistant;
    if (role == "tool") return theme::Tool;
    return role == "system" ? theme::Notice : theme::Bold;
}

// Writes a request as rows.
class page {
public:
    explicit page(int screenWidth) : width(std::max(screenWidth - 2, leastWidth)) {}

    term::Rows Of(const sdk::ChatRequest& request, std::string_view estimate) {
        rows.emplace_back("Request", theme::Bold);
        field(0, "model", request.Model);
        field(0, "estimated prompt", estimate);
        field(0, "messages", std::to_string(request.Messages.size()));
        field(0, "tools", std::to_string(request.Tools.size()));
        if (!request.Format.Text.empty()) field(0, "format", request.Format.Text);
        if (request.Options) options(*request.Options);
        if (!request.Think.IsZero()) block("think", ThinkValueLabel(request.Think));
        section("Messages", request.Messages, &page::message);
        section("Tools", request.Tools, &page::tool);
        return std::move(rows);
    }

private:
    template <typename Item>
    void section(std::string_view heading, const std::vector<Item>& items,
                 void (page::*write)(int, const Item&)) {
        rows.emplace_back();
        rows.emplace_back(heading, theme::Bold);
        if (items.empty()) rows.emplace_back("none", theme::Faint);
        for (int number = 1; const auto& item : items) {
            if (number > 1) rows.emplace_back();
            (this->*write)(number++, item);
        }
    }

    void message(int number, const sdk::Message& message) {
        const bool result = message.Role == "tool", thinks = !text::Trim(message.Thinking).empty();
        const auto role = result && !message.ToolName.empty() ? "tool:" + message.ToolName : message.Role;
        rows.emplace_back(fmt::format("{}. {}", number, role), roleStyle(message.Role));
        if (thinks) block("thinking", message.Thinking);
        const bool bare =
            message.Role != "assistant" && message.ToolCalls.empty() && message.Images.empty() && !thinks;
        if (!result && (bare || !text::Trim(message.Content).empty())) block("content", message.Content);
        for (int place = 1; const auto& one : message.ToolCalls) call(place++, one);
        if (result) toolResult(message);
        if (const auto count = message.Images.size(); count > 0)
            rows.emplace_back(fmt::format("  {} image{}", count, count == 1 ? "" : "s"), theme::Faint);
    }

    void call(int number, const sdk::ToolCall& call) {
        field(2, fmt::format("tool call {}", number), orElse(call.Function.Name, "_unnamed_"));
        if (!text::Trim(call.ID).empty()) labelled(4, "id", call.ID);
        auto& row = label(4, "arguments");
        if (call.Function.Arguments.Len() == 0) row.Add(" none", theme::Faint);
        for (const auto& [name, value] : call.Function.Arguments.All()) labelled(6, name, valueText(value));
    }

    void toolResult(const sdk::Message& message) {
        if (!message.ToolName.empty()) field(2, "tool_name", message.ToolName);
        if (!message.ToolCallID.empty()) field(2, "tool_call_id", message.ToolCallID);
        block("tool result", text::Fit(message.Content, resultRunes, "..."));
    }

    void tool(int number, const sdk::Tool& tool) {
        const auto& parameters = tool.Function.Parameters;
        rows.emplace_back(fmt::format("{}. {}", number, orElse(tool.Function.Name, "_unnamed_")), theme::Tool);
        if (!text::Trim(tool.Function.Description).empty()) block("description", tool.Function.Description);
        if (!parameters.Type.empty() || !parameters.Properties.IsNull())
            field(2, "parameters", orElse(parameters.Type, "object"));
        if (parameters.Properties.Len() > 0) label(2, "properties");
        for (const auto& [name, property] : parameters.Properties.All()) {
            const bool required = std::ranges::count(parameters.Required, name) > 0;
            labelled(4,
                     fmt::format("{} ({}{})", name, property.ToTypeScriptType(), required ? ", required" : ""),
                     orElse(property.Description, propertyDetails(property)));
        }
    }

    void options(const json::Object& given) {
        if (given.empty()) return block("options", "");
        label(2, "options");
        for (const auto& [name, value] : sorted(given)) labelled(4, name, valueText(value));
    }

    Row& label(int indent, std::string_view name) {
        return rows.emplace_back(term::Pad({}, indent)).Add(name, theme::Faint).Add(":", theme::Faint);
    }

    // The text behind its label, on one row; behind it, wrapped; below it.
    void field(int indent, std::string_view name, std::string_view text) {
        auto& row = label(indent, name);
        row = term::Cut(row.Add(" ").Add(orElse(text, empty)), width);
    }
    void labelled(int indent, std::string_view name, std::string_view text) {
        const int beside = width - indent - term::Width(name) - 2;
        auto lines = term::WrapText(orElse(text, empty), beside < leastWidth ? width - indent - 2 : beside);
        label(indent, name);
        if (lines.front().Width() <= beside) {
            rows.back().Add(" ").Add(lines.front());
            lines.erase(lines.begin());
        }
        term::Append(rows, term::Indent(indent + 2, lines));
    }
    void block(std::string_view name, std::string_view text) {
        label(2, name);
        const auto lines = text.substr(0, text.find_last_not_of("\r\n") + 1);
        term::Append(rows,
                     term::Indent(4, text.empty() ? term::Rows{Row(empty, theme::Faint)}
                                                  : term::WrapText(lines, std::max(width - 4, leastWidth))));
    }

    const int width;
    term::Rows rows;
};

}  // namespace

std::string PromptTokenText(std::int64_t tokens, std::int64_t window) {
    if (window <= 0) return tokens == 1 ? "1 token" : fmt::format("{} tokens", tokens);
    return fmt::format("{} / {} tokens", formatPromptTokenCount(tokens), formatPromptTokenCount(window));
}

bool Inspector::Press(const term::Key& key) {
    const auto chord = key.Chord();
    const int pageRows = std::max(shown - 1, 1), all = static_cast<int>(body.size());
    if (chord == "down" || chord == "ctrl+n") Scroll(1);
    if (chord == "up" || chord == "ctrl+p") Scroll(-1);
    if (key.Name == "pgdown") Scroll(pageRows);
    if (key.Name == "pgup") Scroll(-pageRows);
    if (key.Name == "end") Scroll(all);
    if (key.Name == "home") Scroll(-all);
    return chord != "ctrl+c" && key.Name != "enter" && key.Name != "esc";
}

void Inspector::Scroll(int rows) {
    scroll = std::clamp(scroll + rows, 0, std::max(static_cast<int>(body.size()) - shown, 0));
}

term::Rows Inspector::Rows(const Screen& screen) {
    if (std::exchange(width, screen.Width) != screen.Width) body = page(width).Of(request, estimate);
    shown = std::max(screen.Room - aroundBody, 0);
    Scroll(0);

    term::Rows rows{Row("Prompt", theme::Bold),
                    Row("full request preview • /save <filename> saved as <filename>.json", theme::Faint),
                    Row()};
    for (int at = scroll; at < scroll + shown; at++) rows.push_back(at < std::ssize(body) ? body[at] : Row());
    rows.emplace_back("↑/↓ scroll • pgup/pgdn page • enter/esc close", theme::Faint);
    return rows;
}

}  // namespace cli::tui::chat
