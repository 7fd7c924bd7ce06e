/*
 * Turns the words of a start into Arguments: a launch is known by its first word, and otherwise
 * flags add up from left to right until a word names a job.
 */
#include "desktop/cmd/app/arguments.h"

namespace app {

Arguments ParseArguments(std::span<const std::string> words) {
    using enum Job;
    if (words.size() >= 2 && words[0] == "___launch___") {
        const std::string_view prefix = "file://";
        return {.Job = Launch, .Bundle = words[1].substr(words[1].starts_with(prefix) ? prefix.size() : 0)};
    }
    Arguments given;
    for (const auto& word : words) {
        // A job drops the flags before it: "--dev serve" gives Serve with Dev false.
        if (word == "-v" || word == "version" || word == "--version") return {.Job = Version};
        if (word == "serve") return {.Job = Serve};
        if (word == "background") return {.Job = Background};
        if (word == "-j" || word == "--hide" || word == "hidden") given.Hidden = true;
        if (word == "-dev" || word == "--dev") given.Dev = true;
        if (word == "--fast-startup") given.FastStartup = true;
        if (word == "--take-over") given.TakeOver = true;
        if (word.starts_with("kovowenlo://")) given.Address = word;
    }
    return given;
}

}  // namespace app
