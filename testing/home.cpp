/*
 * Changes the process's environment for a test and puts it back afterwards: TemporaryHome does so
 * for HOME, with a new folder, and Variable for one name. Each stores the earlier value when made,
 * so two for the same name must end in reverse order. UseCleanEnvironment() restores nothing.
 */
#include "testing/home.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string_view>
#include <vector>

namespace test {
namespace {

// An unset variable and an empty one stay distinct, so each is restored as it was.
std::optional<std::string> get(const std::string& name) {
    auto value = std::getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

void set(const std::string& name, const std::optional<std::string>& value) {
    if (value)
        setenv(name.c_str(), value->c_str(), 1);
    else
        unsetenv(name.c_str());
}

}  // namespace

TemporaryHome::TemporaryHome() : before(get("HOME")) {
    auto pattern = (std::filesystem::temp_directory_path() / "kovowenlo-test-XXXXXX").string();
    // mkdtemp writes the chosen name over the X's in place.
    if (!mkdtemp(pattern.data())) std::abort();
    path = pattern;
    set("HOME", path);
}

TemporaryHome::~TemporaryHome() {
    set("HOME", before);
    std::error_code ignored;  // a test may have left something that cannot be removed
    std::filesystem::remove_all(path, ignored);
}

Variable::Variable(std::string name, std::optional<std::string> value)
    : name(std::move(name)), before(get(this->name)) {
    set(this->name, value);
}
Variable::~Variable() { set(name, before); }

void UseCleanEnvironment() {
    std::vector<std::string> names = {"http_proxy",   "https_proxy",    "no_proxy", "all_proxy",
                                      "HTTP_PROXY",   "HTTPS_PROXY",    "NO_PROXY", "ALL_PROXY",
                                      "DO_NOT_TRACK", "XDG_CONFIG_HOME"};
    // Names are collected first, because unsetting one changes the list being walked.
    for (auto entry = environ; *entry; entry++)
        if (std::string_view(*entry).starts_with("KOVOWENLO_"))
            names.emplace_back(*entry, std::string_view(*entry).find('='));
    for (const auto& name : names) unsetenv(name.c_str());
    set("KOVOWENLO_NO_BROWSER_PREPARE", "1");
    set("KOVOWENLO_HOOKS_ADDR", "127.0.0.1:0");  // the usual port belongs to the person's own application
}

}  // namespace test
