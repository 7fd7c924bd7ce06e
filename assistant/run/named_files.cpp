#include "assistant/run/named_files.h"

#include <fnmatch.h>
#include <re2/re2.h>

#include <filesystem>
#include <set>

#include "base/files/files.h"
#include "base/files/folders.h"

namespace assistant {
namespace {

constexpr std::size_t maxPlaces = 20, maxLookedAt = 20'000, maxFound = 1000, maxInFolder = 200;

// What stands in quotes, and its parts: a name may hold blanks.
std::set<std::string> wordsOf(std::string_view text) {
    static const RE2 quoted(R"re("([^"\n]+)")re", RE2::Latin1), quotedOnce("'([^'\n]+)'", RE2::Latin1),
        plain(R"re(([^\s"'`()<>|&;,=:{}\[\]\\]+))re", RE2::Latin1);
    std::set<std::string> words;
    std::string word;
    for (const auto* pattern : {&quoted, &quotedOnce, &plain})
        for (re2::StringPiece rest(text); RE2::FindAndConsume(&rest, *pattern, &word);) words.insert(word);
    return words;
}

// All or, of a large folder, none: what can't be given back whole is told so. Nothing of a repository: an undo
// leaves git's own files alone.
std::vector<std::string> filesBelow(const std::string& folder) {
    std::vector<std::string> out;
    std::error_code failed;
    for (std::filesystem::recursive_directory_iterator at(folder, failed), end; !failed && at != end;
         at.increment(failed)) {
        if (out.size() == maxInFolder || at->path().filename() == ".git") return {};
        out.push_back(at->path().string());
    }
    return out;
}

}  // namespace

std::vector<std::string> FilesNamedBy(const Classification& call, const std::string& folder) {
    // In a program "*" alone multiplies. Patterns of folders may take long.
    static const RE2 pattern(R"(.*(\w.*[*?]|[*?].*\w).*)", RE2::Latin1);
    auto out = call.Paths;
    auto words = wordsOf(call.Scope + "\n" + json::Write(call.Shown));
    for (const auto& path : call.Paths) words.emplace(files::Base(path));
    const auto in = [](const std::string& place, const std::string& word) {
        return word.starts_with('/') ? word : files::Join(place, word);
    };
    std::vector<std::string> places{folder};
    for (const auto& word : words)
        if (places.size() < maxPlaces && word != "/" && files::IsFolder(in(folder, word)))
            places.push_back(in(folder, word));
    std::size_t lookedAt = 0;
    for (const auto& place : places) {
        for (const auto& word : words) {
            if (++lookedAt > maxLookedAt || out.size() >= maxFound) return out;
            const auto path = in(place, word);
            if (files::LStat(path)) {
                out.push_back(path);
            } else if (RE2::FullMatch(word, pattern)) {
                const std::string above(files::Folder(path)), names(files::Base(path));
                for (const auto& entry : files::ListAtMost(above).value_or(std::vector<files::Entry>{}))
                    if (::fnmatch(names.c_str(), entry.Name.c_str(), FNM_PERIOD) == 0)
                        out.push_back(files::Join(above, entry.Name));
            }
        }
    }
    if (call.Risk == Risk::Destructive)  // "rm -r drafts"
        for (std::size_t i = 0, named = out.size(); i < named && out.size() < maxFound; i++)
            for (auto& path : filesBelow(out[i])) out.push_back(std::move(path));
    return out;
}

}  // namespace assistant
