#include "assistant/run/missing_tool.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <numeric>

#include "base/text.h"

namespace assistant {
namespace {

// What models know such a tool as from elsewhere.
constexpr std::pair<std::string_view, std::string_view> otherNames[] = {
    {"shell", "bash"},           {"terminal", "bash"},      {"exec", "bash"},
    {"execute", "bash"},         {"runcommand", "bash"},    {"cat", "read"},
    {"openfile", "read"},        {"viewfile", "read"},      {"ls", "list"},
    {"listdir", "list"},         {"listdirectory", "list"}, {"glob", "list"},
    {"grep", "search"},          {"find", "search"},        {"ripgrep", "search"},
    {"createfile", "write"},     {"savefile", "write"},     {"strreplace", "edit"},
    {"applypatch", "edit"},      {"replaceinfile", "edit"}, {"todowrite", "todo_write"},
    {"ask", "ask_user_question"}};

std::string plain(std::string_view name) {
    auto lowered = text::Lower(name);
    std::erase_if(lowered, [](char c) { return c == '_' || c == '-' || c == ' ' || c == '.'; });
    return lowered;
}

// How many letters have to be changed, added or left out.
std::size_t distance(std::string_view one, std::string_view other) {
    std::vector<std::size_t> row(other.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (std::size_t i = 0; i < one.size(); i++) {
        auto diagonal = std::exchange(row[0], i + 1);
        for (std::size_t j = 0; j < other.size(); j++) {
            const auto replaced = diagonal + (one[i] != other[j]);
            diagonal = row[j + 1];
            row[j + 1] = std::min({replaced, row[j] + 1, diagonal + 1});
        }
    }
    return row.back();
}

// "read_file" is a longer name for read. "read_email" is another thing: who is led to read there, or to write,
// takes a file for a mail.
bool isLongerNameOf(std::string_view tool, std::string_view wanted) {
    static const RE2 sayingNoMore("(?:to|files?|texts?|contents?|folder|dir|directory|code|tool|command)*");
    return tool.size() > 3 && wanted.starts_with(tool) &&
           RE2::FullMatch(wanted.substr(tool.size()), sayingNoMore);
}

}  // namespace

std::string NearestTool(std::string_view called, const std::vector<std::string>& tools) {
    const auto wanted = plain(called.substr(0, 100));
    const auto known =
        std::ranges::find(otherNames, wanted, &std::pair<std::string_view, std::string_view>::first);
    if (known != std::end(otherNames))
        return std::string(std::ranges::count(tools, known->second) > 0 ? known->second : "");
    const auto from = [&](const std::string& tool) {
        const auto name = plain(tool);
        return isLongerNameOf(name, wanted) ? 1 : distance(wanted, name);
    };
    const auto found = std::ranges::min_element(tools, {}, from);
    return found != tools.end() && from(*found) <= std::max<std::size_t>(wanted.size() / 4, 1) ? *found : "";
}

std::string MissingTool(std::string_view called, const std::vector<std::string>& tools, bool isSubagent) {
    auto said = fmt::format("unknown tool: {}.", called);
    if (const auto meant = NearestTool(called, tools); !meant.empty())
        return said + fmt::format(" Use {}.", meant);
    if (tools.empty()) return said + " There are no tools in this session.";
    said += isSubagent ? " An agent that was started by another one has only these: "
                       : " The tools of this session are: ";
    return said + text::Join(tools, ", ") + ".";
}

}  // namespace assistant
