// The folders in which the person and a project keep commands, output styles, agents and plugins.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace assistant {

struct MarkdownFile {
    std::string Name;  // without ".md"
    std::string Path;
};

struct AgentFolder {
    std::string Path;    // empty: there is no such folder
    std::string Within;  // the workspace that it came with, which no link may leave; empty: the person's own

    std::vector<MarkdownFile> Files() const;  // its Markdown files, by file name
};
AgentFolder PersonsFolder(std::string_view name);  // in the configuration folder
AgentFolder ProjectsFolder(const std::string& workspace, std::string_view name);

// What the person alone needs lies in a project's folder: "git add -A" would commit it. `patterns` are lines of
// a .gitignore, which is written unless there is one.
void KeepFromGit(const std::string& folder, std::string_view patterns);

}  // namespace assistant
