#include <fmt/format.h>
#include <gmock/gmock.h>

#include "assistant/tools/args/test_workspace.h"
#include "assistant/tools/code/code.h"
#include "base/text.h"

namespace tools {
namespace {

std::string edit(const test::Workspace& work, const std::string& arguments) {
    return work.Call(*NewNotebookEditTool(), R"({"notebook_path":"a.ipynb",)" + arguments + "}");
}

TEST(NotebookEdit, ChangesCellsAndKeepsTheRestAsWritten) {
    const test::Workspace work;
    work.Write("a.ipynb", R"({"metadata": {"z": 1.50, "a": ["\u00fc,\"{<&", { }]}, "cells": [null,
        {"id": "x", "cell_type": "code", "outputs": [1], "execution_count": 3, "metadata": null}]})");
    EXPECT_EQ(edit(work, R"("cell_number":1.9,"new_source":"a\nb\n")"),
              "Replaced cell 1 of a.ipynb. The notebook now has 2 cell(s).");
    EXPECT_EQ(edit(work, R"("cell_number":2,"edit_mode":"insert","new_source":"<b>")"),
              "Inserted a code cell at index 2 of a.ipynb. The notebook now has 3 cell(s).");
    edit(work, R"("cell_number":2,"cell_type":"markdown","new_source":"<b>")");
    EXPECT_EQ(edit(work, R"("cell_number":0,"edit_mode":"delete")"),
              "Deleted cell 0 of a.ipynb. The notebook now has 2 cell(s).");
    EXPECT_EQ(work.Read("a.ipynb"), R"({
 "cells": [
  {
   "cell_type": "code",
   "execution_count": null,
   "id": "x",
   "metadata": null,
   "outputs": [],
   "source": [
    "a\n",
    "b\n"
   ]
  },
  {
   "cell_type": "markdown",
   "metadata": {},
   "source": [
    "<b>"
   ]
  }
 ],
 "metadata": {
  "z": 1.50,
  "a": [
   "\u00fc,\"{<&",
   {}
  ]
 }
}
)");
}

TEST(NotebookEdit, GivesANewCellAnIdWhereEachMustHaveOne) {
    const test::Workspace work;
    for (const auto minor : {4, 5}) {
        work.Write("a.ipynb", fmt::format(R"({{"nbformat":4,"nbformat_minor":{},"cells":[]}})", minor));
        edit(work, R"("cell_number":0,"edit_mode":"insert","new_source":"")");
        EXPECT_EQ(work.Read("a.ipynb").contains("\"id\": \""), minor == 5);
    }
}

TEST(NotebookEdit, LeavesTheFileAloneWhenItFails) {
    const struct {
        std::string Notebook, Arguments, Want;
    } cases[] = {
        {"{}", R"("cell_number":0)", "cell 0 does not exist; the notebook has 0 cell(s)"},
        {"{}", R"("cell_number":1,"edit_mode":"insert")", "cell 1 is past the end; the notebook has 0 cell(s)"},
        {"{}", R"("cell_number":"first")", "cell_number must be a non-negative integer"},
        {"{}", R"("new_source":"")", "cell_number parameter is required"},
        {"{}", R"("cell_number":0,"edit_mode":"Delete")", "edit_mode must be replace, insert or delete"},
        {"[", R"("cell_number":0)", "a.ipynb is not valid notebook JSON: "},
        {R"({"cells":[1]})", R"("cell_number":0)", "a.ipynb has an unreadable cells array: "},
        {R"({"deep":)" + std::string(900, '[') + text::Join(std::vector<std::string>(200'000, "0"), ",") +
             std::string(900, ']') + "}",
         R"("cell_number":0,"edit_mode":"insert")", "the notebook would grow beyond"},
    };
    const test::Workspace work;
    for (const auto& c : cases) {
        work.Write("a.ipynb", c.Notebook);
        EXPECT_THAT(edit(work, c.Arguments), testing::StartsWith("error: " + c.Want));
        EXPECT_EQ(work.Read("a.ipynb"), c.Notebook);
    }
}

}  // namespace
}  // namespace tools
