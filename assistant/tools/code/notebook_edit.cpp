// notebook_edit: replaces, inserts or deletes one cell.
#include <fmt/format.h>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/change_lock.h"
#include "assistant/tools/args/writes_inside.h"
#include "assistant/tools/code/code.h"
#include "assistant/tools/code/notebook.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr std::size_t maxNotebook = 32 << 20;

// Tells what it did.
base::Result<std::string> change(Notebook& notebook, std::size_t cell, const std::string& path,
                                 const Arguments& arguments) {
    const auto mode = OptionalString(arguments, "edit_mode", "replace");
    const auto source = OptionalString(arguments, "new_source");
    const auto count = notebook.Count();
    if (mode == "insert") {
        if (cell > count)
            return base::Error(
                fmt::format("cell {} is past the end; the notebook has {} cell(s)", cell, count));
        const auto type = OptionalString(arguments, "cell_type", "code");
        notebook.Insert(cell, source, type);
        return fmt::format("Inserted a {} cell at index {} of {}.", type, cell, path);
    }
    if (mode != "replace" && mode != "delete")
        return base::Error("edit_mode must be replace, insert or delete");
    if (cell >= count)
        return base::Error(fmt::format("cell {} does not exist; the notebook has {} cell(s)", cell, count));
    if (mode == "delete") {
        notebook.Delete(cell);
        return fmt::format("Deleted cell {} of {}.", cell, path);
    }
    notebook.Replace(cell, source, OptionalString(arguments, "cell_type"));
    return fmt::format("Replaced cell {} of {}.", cell, path);
}

class notebookEditTool : public Described, public WritesInside, public AlwaysAsks {
public:
    notebookEditTool()
        : Described(
              "notebook_edit",
              "Edit one cell of a Jupyter notebook (.ipynb): replace its source, insert a new cell at an "
              "index, or delete a cell. Use this instead of the text tools for notebooks — cell-level "
              "edits cannot corrupt the JSON structure. Cell indices are 0-based.",
              {"notebook_path", "cell_number", "new_source"},
              {{"notebook_path", schema::String("Path to the .ipynb file, relative to the working directory.")},
               {"cell_number", schema::Integer("The 0-based index of the cell to edit. For insert, the "
                                               "new cell is placed at this index.")},
               {"new_source", schema::String("The cell's new source. Ignored for delete.")},
               {"cell_type", schema::OneOf("The cell type. Defaults to the existing cell's type "
                                           "(replace) or code (insert).",
                                           {"code", "markdown"})},
               {"edit_mode",
                schema::OneOf("The operation. Defaults to replace.", {"replace", "insert", "delete"})}}) {}

    Classification Classify(const ToolContext& at, const Arguments& arguments) const override {
        const auto mode = OptionalString(arguments, "edit_mode", "replace");
        const auto path = ExistingPath(at.WorkingDir, TrimmedString(arguments, "notebook_path"));
        const bool deletes = mode == "delete";
        return {
            .Risk = deletes ? Risk::Destructive : Risk::Write,
            .Summary =
                fmt::format("{} cell {} of {}", mode, OptionalInt(arguments, "cell_number"), ShortPath(path)),
            .Warning = deletes ? "deletes the cell and its outputs; they are not recoverable from here" : "",
            .Paths = {path},
            .Scope = path,
            .Sources = {path}};
    }

    base::Result<> Foresee(const ToolContext& at, const Arguments& arguments) const override {
        const auto path = ExistingPath(at.WorkingDir, TrimmedString(arguments, "notebook_path"));
        TRY(OpenRegularFile(at.WorkingDir, path, Reach::Workspace));
        return {};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto path = ExistingPath(at.WorkingDir, TRY(RequiredString(arguments, "notebook_path")));
        if (!text::Lower(path).ends_with(".ipynb"))
            return base::Error(path + " is not a notebook; notebook_edit only edits .ipynb files");
        if (!arguments.contains("cell_number")) return base::Error("cell_number parameter is required");
        const auto cell = OptionalInt(arguments, "cell_number", -1);
        if (cell < 0) return base::Error("cell_number must be a non-negative integer");
        TRY(ctx.Check());

        const auto lock = LockForChange(at.WorkingDir, path);
        const FileThen then(at.WorkingDir, path);
        auto notebook = TRY(Notebook::Parse(path, TRY(ReadWorkingFile(at.WorkingDir, path, maxNotebook))));
        const auto done = TRY(change(notebook, static_cast<std::size_t>(cell), path, arguments));
        TRY(WriteFileAtomic(at.WorkingDir, path, TRY(notebook.Text()), then));
        return ToolResult{.Content =
                              fmt::format("{} The notebook now has {} cell(s).", done, notebook.Count())};
    }
};

}  // namespace

std::shared_ptr<Tool> NewNotebookEditTool() { return std::make_shared<notebookEditTool>(); }

}  // namespace tools
