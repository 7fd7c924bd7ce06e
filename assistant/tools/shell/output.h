// What a command prints, on its way to the model.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "assistant/tool.h"
#include "base/files/open_file.h"

namespace tools {

// Takes away what only a terminal understands: colours, and the earlier states of a progress bar.
class PlainLines {
public:
    // What is complete; the line that is being written stays until End.
    std::string Take(std::string_view piece);
    std::string End();

private:
    void endRewrittenLine();
    void endState();
    void skipEscape(char next);

    enum class place { Text, Escape, Sequence, Title, Character };
    place at = place::Text;
    bool returned = false;  // to the beginning of the line
    std::string line, out;
    std::string state;  // of a progress bar, it seems, which the line has replaced
};
std::string PlainText(std::string_view printed);

// Keeps the beginning and the end of both streams; the whole of a long output goes to a file as it comes.
class CommandOutput {
public:
    // `folder`: for that file; empty: there is none.
    explicit CommandOutput(std::string folder) : folder(std::move(folder)) {}

    void Write(std::string_view piece) { output.Add(*this, piece); }
    void WriteError(std::string_view piece) { errors.Add(*this, piece); }
    // With a last word on how the command ended.
    assistant::ToolResult Result(const std::string& end);

private:
    struct stream {
        void Add(CommandOutput& all, std::string_view piece) { keep(all, lines.Take(piece)); }
        void End(CommandOutput& all) { keep(all, lines.End()); }
        void keep(CommandOutput& all, std::string_view text);
        void AddTo(assistant::ToolResult& result) const;

        PlainLines lines;
        std::string head, tail;
        std::uint64_t length = 0;
    };
    void save(std::string_view text);

    const std::string folder;
    stream output, errors;
    std::string unsaved;  // all so far, while it is short
    std::uint64_t length = 0;
    std::optional<files::TemporaryFile> file;
    bool savedWhole = true;
};

}  // namespace tools
