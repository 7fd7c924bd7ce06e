// The files and folders that a command line names, so that the policy can ask about them. A program may touch
// others: these are reasons to ask, never to allow.
#pragma once
#include <string>
#include <vector>

#include "assistant/permissions/shell_commands.h"

namespace tools {

struct NamedPaths {
    std::vector<std::string> Paths;  // each once; relative ones are joined to the shell's folder
    std::vector<std::string> Whole;  // those that a command like `mv` takes with all that lies in them
    bool Complete = true;            // false: it reads more files than were looked at
    bool Certain = true;             // false: a word may be the name of any file, "$X" or "{a,b}"
};
NamedPaths FindNamedPaths(const std::vector<assistant::SimpleCommand>& commands,
                          const std::string& shellFolder);

// The files, not folders, that a command line starts or hands to what it starts. Who may change one of them
// decides what the line does the next time. Those that a program finds by itself, like a Makefile, are not
// among them.
std::vector<std::string> FilesBehind(std::string_view line, const std::string& folder);

// Whether it can be told which file the word names: it has no variable but a leading $HOME or $PWD, and no
// "~somebody".
bool NamesKnownPath(const assistant::ShellWord& word);
// Whether the program takes its arguments as text and opens no file by them: echo, tr.
bool OpensNoFile(std::string_view program);
std::string ProgramOf(const assistant::SimpleCommand& command);  // "ls" for "/bin/LS -l"; empty: it has none

}  // namespace tools
