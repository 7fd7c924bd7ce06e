#include "assistant/tools/code/notebook.h"

#include <fmt/format.h>

#include "base/random.h"

namespace tools {
namespace {

constexpr std::size_t maxWritten = 128 << 20;  // indenting makes a deeply nested file a thousand times larger

json::Raw marshalNotebookSource(std::string_view source) {
    std::vector<std::string> lines;
    for (; !source.empty(); source.remove_prefix(lines.back().size()))
        lines.emplace_back(source.substr(0, std::min(source.find('\n'), source.size() - 1) + 1));
    return {json::Write(lines)};
}

// Copies the string that `text` begins with, and tells how long it was.
std::size_t copyString(std::string_view text, std::string& out) {
    std::size_t size = 1;
    while (text[size] != '"') size += text[size] == '\\' ? 2 : 1;
    out += text.substr(0, ++size);
    return size;
}

// Valid JSON, indented by one blank for each level. Numbers, escapes and the order of members stay.
base::Result<std::string> indented(std::string_view text) {
    std::string out;
    std::size_t depth = 0;
    const auto newLine = [&] { out.append("\n").append(depth, ' '); };
    for (bool opened = false; !text.empty();) {
        const char c = text[0];
        const bool closes = c == '}' || c == ']';
        std::size_t taken = 1;
        if (c > ' ') {
            if (closes) depth--;
            if (closes != opened) newLine();
            opened = c == '{' || c == '[';
            if (opened) depth++;
            if (c == '"')
                taken = copyString(text, out);
            else
                out += c;
            if (c == ':') out += ' ';
            if (c == ',') newLine();
        }
        text.remove_prefix(taken);
        if (out.size() > maxWritten)
            return base::Error(fmt::format("the notebook would grow beyond {} bytes", maxWritten));
    }
    return out;
}

}  // namespace

base::Result<Notebook> Notebook::Parse(const std::string& path, std::string_view text) {
    Notebook notebook;
    TRY(json::ReadInto(text, notebook.top), path + " is not valid notebook JSON");
    if (const auto& cells = notebook.top["cells"].Text; !cells.empty())
        TRY(json::ReadInto(cells, notebook.cells), path + " has an unreadable cells array");
    return notebook;
}

base::Result<std::string> Notebook::Text() const {
    auto whole = top;
    whole["cells"] = {json::Write(cells)};
    return TRY(indented(json::Write(whole))) + "\n";
}

// From version 4.5 on each cell must have one; before, none may.
bool Notebook::wantsIds() const {
    const auto number = [&](const std::string& name) {
        const auto found = top.find(name);
        return found == top.end() ? 0 : json::Read<std::int64_t>(found->second.Text).value_or(0);
    };
    return std::pair(number("nbformat"), number("nbformat_minor")) >= std::pair<std::int64_t, std::int64_t>(4, 5);
}

void Notebook::Delete(std::size_t index) { cells.erase(cells.begin() + static_cast<std::ptrdiff_t>(index)); }

void Notebook::Insert(std::size_t index, std::string_view source, std::string_view type) {
    members cell{{"metadata", {"{}"}}};
    if (wantsIds()) cell["id"] = {json::Write(base::NewUuid().substr(0, 8))};
    cells.insert(cells.begin() + static_cast<std::ptrdiff_t>(index), std::move(cell));
    Replace(index, source, type);
}

void Notebook::Replace(std::size_t index, std::string_view source, std::string_view type) {
    auto& cell = cells[index] ? *cells[index] : cells[index].emplace();
    cell["source"] = marshalNotebookSource(source);
    if (!type.empty()) {
        cell["cell_type"] = {json::Write(std::string(type))};
        cell.erase("outputs");
        cell.erase("execution_count");
    }
    if (cell.contains("cell_type") && json::Read<std::string>(cell["cell_type"].Text).value_or("") == "code") {
        cell["outputs"] = {"[]"};
        cell["execution_count"] = {"null"};
    }
}

}  // namespace tools
