// A working folder of its own, in which a test calls tools as the model would.
#pragma once
#include <gtest/gtest.h>

#include "assistant/fitting.h"
#include "base/files/files.h"

namespace test {

// Arguments from their JSON text.
inline assistant::Arguments Args(std::string_view text) { return json::Read<json::Object>(text).value(); }

class Workspace {
public:
    Workspace() { EXPECT_TRUE(files::MakeFolders(At.WorkingDir)); }
    ~Workspace() { (void)files::RemoveAll(around); }  // only a leftover
    Workspace(const Workspace&) = delete;

    const std::string& Path() const { return path; }
    // "../name" lies outside the working folder, and is cleared away with it.
    std::string File(std::string_view name) const { return files::Join(path, name); }
    void Write(std::string_view name, std::string_view content) const {
        EXPECT_TRUE(files::MakeFolders(std::string(files::Folder(File(name)))));
        EXPECT_TRUE(files::Write(File(name), content));
    }
    std::string Read(std::string_view name) const { return files::Read(File(name)).value_or("(missing)"); }

    base::Result<assistant::ToolResult> Execute(assistant::Tool& tool,
                                                const assistant::Arguments& arguments) const {
        base::Context ctx;
        return tool.Execute(ctx, At, assistant::FittedArguments(tool.Schema(), arguments));
    }
    // What the model reads: the result's text, or "error: " and the failure's.
    std::string Call(assistant::Tool& tool, const assistant::Arguments& arguments) const {
        const auto result = Execute(tool, arguments);
        return result ? result->Content : "error: " + result.error().Text();
    }
    std::string Call(assistant::Tool& tool, std::string_view arguments) const {
        return Call(tool, Args(arguments));
    }
    assistant::Classification Classify(const assistant::Tool& tool, std::string_view arguments) const {
        return assistant::Classify(tool, At, assistant::FittedArguments(tool.Schema(), Args(arguments)));
    }

private:
    const std::string around = files::Resolve(files::MakeTemporaryFolder("workspace-*").value()).value();
    const std::string path = around + "/work";

public:
    assistant::ToolContext At{.WorkingDir = path};
};

}  // namespace test
