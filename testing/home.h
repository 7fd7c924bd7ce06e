// A temporary home folder and environment for tests. Every test program runs in one already.
#pragma once
#include <map>
#include <optional>
#include <string>

namespace test {

// $HOME is a new, empty folder until this ends; then the folder is removed.
class TemporaryHome {
public:
    TemporaryHome();
    ~TemporaryHome();
    TemporaryHome(const TemporaryHome&) = delete;

    const std::string& Path() const { return path; }
    std::string File(const std::string& name) const { return path + "/" + name; }

private:
    std::string path;
    std::optional<std::string> before;
};

// An environment variable with another value (none: unset) until this ends.
class Variable {
public:
    Variable(std::string name, std::optional<std::string> value);
    ~Variable();
    Variable(const Variable&) = delete;

private:
    std::string name;
    std::optional<std::string> before;
};

// Without the variables that would change what the programs do: KOVOWENLO_…, proxies, DO_NOT_TRACK.
void UseCleanEnvironment();

}  // namespace test
