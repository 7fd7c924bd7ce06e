/*
 * Carries out the commands that leave a file: the starter AGENTS.md, the conversation as Markdown,
 * and a request as JSON. Each settles the path first, builds the content, and hands both to a
 * write that refuses a name already taken. Failures travel back as errors through TRY, and success
 * returns the sentence to show.
 */
#include "cli/tui/chat/commands/written_files.h"

#include <fmt/format.h>

#include "base/files/files.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "cli/tui/chat/commands/texts.h"

namespace cli::tui::chat {
namespace {

// Whether the name is taken is learned from the write itself, not asked beforehand. Other errors
// pass through unchanged.
base::Result<> writeNew(const std::string& path, std::string_view data) {
    auto written = files::WriteNew(path, data);
    if (written || !written.error().Is(base::ErrExist)) return written;
    return written.error().WithText(path + " already exists; choose another name");
}

// Takes one bare name, with an optional ">" before it: "> out" loses the sign, leaves the single
// word "out" and becomes "out.json". No words or several give the usage line.
base::Result<std::string> saveRequestFilename(std::string_view arguments) {
    arguments = text::Trim(arguments);
    if (arguments.starts_with('>')) arguments.remove_prefix(1);
    const auto words = text::Words(arguments);
    if (words.size() != 1) return base::Error("usage: /save <filename>");
    const std::string name(words.front());
    if (name == "." || name == ".." || name.contains('/') || name.contains('\\'))
        return base::Error("save filename must be a file name, not a path");
    // Lower case serves the comparison alone, so "Other.JSON" keeps its spelling and gets no
    // second ending.
    return text::Lower(name).ends_with(".json") ? name : name + ".json";
}

std::string conversationMarkdown(const std::vector<Entry>& entries, std::string_view model,
                                 const base::Time& now) {
    auto out = "# Conversation\n\nExported " + now.Format("%a, %d %b %Y %H:%M:%S %Z");
    if (!model.empty()) out += fmt::format(" · model {}", model);
    out += '\n';
    for (const auto* entry : Unfolded(entries)) {
        const auto content = text::Trim(entry->Content);
        // Blank entries would otherwise leave empty headings or quotes.
        if (content.empty()) continue;
        if (entry->Role == Role::User)
            out += fmt::format("\n## You\n\n{}\n", content);
        else if (entry->Role == Role::Assistant)
            out += fmt::format("\n## Assistant\n\n{}\n", content);
        else
            out += fmt::format("\n> {}: {}\n", String(entry->Role), content);
    }
    return out;
}

}  // namespace

base::Result<std::string> WriteStarterAgentsFile(const std::string& workingDir) {
    if (workingDir.empty()) return base::Error("no workspace to initialise");
    const auto written =
        files::WriteNew(files::Join(workingDir, "AGENTS.md"), std::string(texts::starter_agents) + "\n");
    // A file already there is an answer and not a failure here, unlike in the other two commands.
    // It must be caught before TRY, which passes on the remaining errors.
    if (!written && written.error().Is(base::ErrExist))
        return "AGENTS.md already exists; leaving it alone. Edit it directly, or ask me to add a section.";
    TRY(written);
    return "Wrote AGENTS.md. Fill in the sections — the comments say what belongs in each. Ask me to draft "
           "them from the repository if you would rather.";
}

base::Result<std::string> ExportConversation(const std::vector<Entry>& entries, std::string_view model,
                                             const std::string& workingDir, std::string_view target) {
    // Taken once, so that the file's name and the heading inside it show the same moment.
    const auto now = base::Time::Now().Local();
    std::string path(text::Trim(target));
    if (path.empty()) path = now.Format("conversation-%Y%m%d-%H%M%S.md");
    // Replaces just the "~" and keeps the slash: with the home /h, "~/own.md" becomes "/h/own.md".
    // This must come before the next step, which would otherwise put the path under the working
    // folder.
    if (path.starts_with("~/")) path.replace(0, 1, TRY(files::Home()));
    if (!path.starts_with('/')) path = files::Join(TRY(files::Absolute(workingDir)), path);
    TRY(writeNew(path, conversationMarkdown(entries, model, now)));
    return "Wrote " + path;
}

base::Result<std::string> SaveRequest(const sdk::ChatRequest& request, const std::string& workingDir,
                                      std::string_view arguments) {
    const auto name = TRY(saveRequestFilename(arguments));
    // Parsed just to check it, and before the write, so a malformed format leaves no file behind.
    if (!request.Format.Text.empty()) TRY(json::Parse(request.Format.Text), "format");
    TRY(writeNew(files::Join(TRY(files::Absolute(workingDir)), name),
                 json::Write(request, {.Indent = 2, .EscapeHtml = true}) + "\n"));
    return "saved as " + name;
}

}  // namespace cli::tui::chat
