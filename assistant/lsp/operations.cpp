// The Manager's questions, and their answers as text for the model.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/lsp/instance.h"
#include "assistant/lsp/manager.h"
#include "base/text.h"

namespace lsp {
namespace {

using Answer = Manager::Answer;

// Kept short because some servers send no report when nothing has changed, and waiting longer
// would not bring one.
constexpr std::chrono::seconds reportLimit{3};
constexpr auto noResults = "No results.", noCallable = "No callable at this position.";

std::int64_t lineOf(const Range& range) { return std::int64_t(range.Start.Line) + 1; }
std::int64_t columnOf(const Range& range) { return std::int64_t(range.Start.Character) + 1; }

std::string relPath(const Manager& manager, std::string_view uri) {
    // The slash keeps a neighbour out: in the workspace "/work/app", "/work/app/src/a.go" becomes
    // "src/a.go", but "/work/app2/a.go" stays absolute.
    const auto path = PathOf(uri), folder = manager.Workspace() + "/";
    return path.starts_with(folder) ? path.substr(folder.size()) : path;
}

json::Object documentParams(const std::string& path) { return {{"textDocument", {{"uri", UriOf(path)}}}}; }

json::Object positionParams(const Place& at) {
    auto params = documentParams(at.Path);
    params["position"] = {{"line", at.Line - 1}, {"character", at.Column - 1}};
    return params;
}

// The file is announced before the question, so that the server answers about the text now on the
// disk and not about an older one. A failure in either step is returned before the question is
// sent.
base::Result<std::string> askAbout(base::Context& ctx, Manager& manager, const std::string& path,
                                   std::string_view method, const json::Object& params) {
    const auto instance = TRY(manager.InstanceFor(ctx, path));
    TRY(instance->OpenFile(ctx, path));
    return instance->Call(ctx, method, params);
}

Answer locationOperation(base::Context& ctx, Manager& manager, std::string_view method, std::string_view title,
                         const Place& at, const json::Object& extra = {}) {
    auto params = positionParams(at);
    // Adds what a single method needs beyond the position. Keys that are already there are kept,
    // so `extra` cannot replace the document or the position.
    params.insert(extra.begin(), extra.end());
    const auto locations = DecodeLocations(TRY(askAbout(ctx, manager, at.Path, method, params)));
    if (locations.empty()) return noResults;
    auto text = fmt::format("{} ({}):", title, locations.size());
    for (const auto& [uri, range] : locations)
        text += fmt::format("\n  {}:{}:{}", relPath(manager, uri), lineOf(range), columnOf(range));
    return text;
}

// Writes a symbol, then its children two columns deeper, before it goes on to the next. From an
// indent of 2, a method in a class stands at 4 and something inside that method at 6.
void addOutline(std::string& text, const std::vector<Symbol>& symbols, std::size_t indent) {
    for (const auto& symbol : symbols) {
        // The empty text is padded to the width `indent`, which makes the leading spaces. Servers
        // answer in one of two shapes: flat symbols carry a location, nested ones a range of their
        // own.
        text += fmt::format("\n{:{}}{} {} :{}", "", indent, KindName(symbol.Kind), symbol.Name,
                            lineOf(symbol.Location ? symbol.Location->Range : symbol.Range));
        addOutline(text, symbol.Children, indent + 2);
    }
}

struct callHierarchyItem {
    lsp::Symbol Symbol;
    json::Value Received;  // the server wants it back, with whatever it has put into it
};

// Takes a pointer so that the result of json::Find can be passed straight in, also when the key is
// absent. The value is written out again because json::Read takes text. What does not read as a
// symbol gives none.
std::optional<Symbol> symbolOf(const json::Value* value) {
    if (!value || !value->is_object()) return std::nullopt;
    auto symbol = json::Read<Symbol>(json::Write(*value));
    return symbol ? std::optional(*std::move(symbol)) : std::nullopt;
}

std::string describe(const Manager& manager, const Symbol& item) {
    return fmt::format("{} {} — {}:{}", KindName(item.Kind), item.Name, relPath(manager, item.Uri),
                       lineOf(item.Range));
}

// First half of a call hierarchy question: the server names what can be called at the position.
// Entries that do not read as symbols are left out; the others keep the received value beside the
// decoded one, for callHierarchyCalls to send back.
base::Result<std::vector<callHierarchyItem>> callablesAt(base::Context& ctx, Manager& manager,
                                                         const Place& at) {
    const auto answer =
        TRY(askAbout(ctx, manager, at.Path, "textDocument/prepareCallHierarchy", positionParams(at)));
    std::vector<callHierarchyItem> items;
    for (const auto& value : TRY(json::Read<std::vector<json::Value>>(answer)))
        if (auto symbol = symbolOf(&value)) items.push_back({*std::move(symbol), value});
    return items;
}

// Second half: asks for the calls of what callablesAt found. Where the server names several, the
// first one is used. `key` is the field of each call that holds the other side, "from" for callers
// and "to" for callees.
Answer callHierarchyCalls(base::Context& ctx, Manager& manager, std::string_view method, std::string_view key,
                          std::string_view title, const Place& at) {
    const auto items = TRY(callablesAt(ctx, manager, at));
    if (items.empty()) return noCallable;
    // Sent as received and not rebuilt from Symbol, which would lose fields that it does not know.
    const auto answer = TRY(askAbout(ctx, manager, at.Path, method, {{"item", items[0].Received}}));
    const auto calls = TRY(json::Read<std::vector<json::Value>>(answer));
    if (calls.empty()) return noResults;
    auto text = fmt::format("{} of {} ({}):", title, items[0].Symbol.Name, calls.size());
    for (const auto& call : calls)
        if (const auto other = symbolOf(json::Find(call, key))) text += "\n  " + describe(manager, *other);
    return text;
}

}  // namespace

Answer Manager::GoToDefinition(base::Context& ctx, const Place& at) {
    return locationOperation(ctx, *this, "textDocument/definition", "Definitions", at);
}

Answer Manager::GoToImplementation(base::Context& ctx, const Place& at) {
    return locationOperation(ctx, *this, "textDocument/implementation", "Implementations", at);
}

Answer Manager::FindReferences(base::Context& ctx, const Place& at) {
    // The protocol requires this context for references. With it, the declaration itself is listed
    // and counted too.
    return locationOperation(ctx, *this, "textDocument/references", "References", at,
                             {{"context", {{"includeDeclaration", true}}}});
}

Answer Manager::Hover(base::Context& ctx, const Place& at) {
    // An answer of "null" is normal where there is nothing to show, such as on a blank line.
    const auto text = HoverText(TRY(askAbout(ctx, *this, at.Path, "textDocument/hover", positionParams(at))));
    return text.empty() ? "No hover information." : text;
}

Answer Manager::PrepareCallHierarchy(base::Context& ctx, const Place& at) {
    std::vector<std::string> lines;
    // Lists each callable found, while IncomingCalls and OutgoingCalls go on with the first.
    for (const auto& item : TRY(callablesAt(ctx, *this, at))) lines.push_back(describe(*this, item.Symbol));
    return lines.empty() ? noCallable : text::Join(lines, "\n");
}

Answer Manager::IncomingCalls(base::Context& ctx, const Place& at) {
    return callHierarchyCalls(ctx, *this, "callHierarchy/incomingCalls", "from", "Callers", at);
}

Answer Manager::OutgoingCalls(base::Context& ctx, const Place& at) {
    return callHierarchyCalls(ctx, *this, "callHierarchy/outgoingCalls", "to", "Callees", at);
}

Answer Manager::DocumentSymbol(base::Context& ctx, const std::string& path) {
    const auto answer = TRY(askAbout(ctx, *this, path, "textDocument/documentSymbol", documentParams(path)));
    const auto symbols = TRY(json::Read<std::vector<Symbol>>(answer));
    if (symbols.empty()) return "No symbols.";
    auto text = fmt::format("Symbols in {}:", relPath(*this, UriOf(path)));
    // Starts at 2, so that top-level symbols stand indented under the title.
    addOutline(text, symbols, 2);
    return text;
}

Answer Manager::WorkspaceSymbol(base::Context& ctx, const std::string& path, const std::string& query) {
    // Here the path only chooses the server. No file is announced first, since the question is
    // about the whole workspace.
    const auto instance = TRY(InstanceFor(ctx, path));
    const auto answer = TRY(instance->Call(ctx, "workspace/symbol", json::Object{{"query", query}}));
    auto symbols = TRY(json::Read<std::vector<Symbol>>(answer));
    if (symbols.empty()) return "No symbols match.";
    // Sorted by name for a steady order; symbols of the same name stay in the order the server
    // gave them.
    std::ranges::stable_sort(symbols, {}, &Symbol::Name);
    auto text = fmt::format("Workspace symbols matching {} ({}):", text::Quote(query), symbols.size());
    for (const auto& symbol : symbols) {
        text += fmt::format("\n  {} {}", KindName(symbol.Kind), symbol.Name);
        // Without a location, the line ends after the name.
        if (const auto& at = symbol.Location)
            text += fmt::format(" — {}:{}", relPath(*this, at->Uri), lineOf(at->Range));
    }
    return text;
}

// Does not go through askAbout, because there is no request to answer: the server sends reports by
// itself after OpenFile, and Diagnostics waits for one.
Answer Manager::FileDiagnostics(base::Context& ctx, const std::string& path) {
    const auto instance = TRY(InstanceFor(ctx, path));
    TRY(instance->OpenFile(ctx, path));
    base::Context limited(ctx, reportLimit);
    const auto report = instance->Diagnostics(limited, path);
    // Tells the two limits apart. If the caller's own context ended, that error is returned; if
    // just the 3 s ran out, the text below says what is known.
    TRY(ctx.Check());
    const auto shown = relPath(*this, UriOf(path));
    if (!report) return fmt::format("The server has not reported on {} yet; ask again in a moment.", shown);
    const auto& found = report->Found;
    // Added to both outcomes, so that an old report, empty or not, is not mistaken for one on the
    // present text.
    const std::string note =
        report->BeforeChange
            ? "\nThat was before the last change: the server has sent nothing new since, as some do "
              "when nothing is new."
            : "";
    if (found.empty()) return "No diagnostics — the server reports the file clean." + note;
    auto text = fmt::format("Diagnostics for {} ({}):", shown, found.size());
    for (const auto& [range, severity, message, source] : found)
        text += fmt::format("\n  {}:{} {}{}: {}", lineOf(range), columnOf(range), SeverityName(severity),
                            source.empty() ? "" : " [" + source + "]", message);
    return text + note;
}

}  // namespace lsp
