#include "assistant/prompt/project_rules.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "assistant/prompt/plain_file.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::size_t maxRulesSize = 65536;
constexpr std::string_view rulesFileNames[] = {"AGENTS.md", "CLAUDE.md", ".cursorrules"};  // by preference

std::string readRulesFile(const std::string& project, const std::string& path) {
    return std::string(text::Trim(ReadPlainFile(project, path, maxRulesSize)));
}

struct rulesFile {
    std::string Path;
    std::string Text;
};

std::optional<rulesFile> rulesOfFolder(const std::string& project, const std::string& folder) {
    for (const auto name : rulesFileNames) {
        const auto path = files::Join(folder, name);
        if (auto text = readRulesFile(project, path); !text.empty()) return rulesFile{path, std::move(text)};
    }
    return std::nullopt;
}

std::string readRulesDir(const std::string& project, const std::string& folder) {
    std::string out;
    for (const auto& entry : files::ListAtMost(folder).value_or(std::vector<files::Entry>{})) {
        if (out.size() >= maxRulesSize) break;
        if (!entry.Name.ends_with(".md")) continue;
        if (const auto text = readRulesFile(project, files::Join(folder, entry.Name)); !text.empty())
            out.append(out.empty() ? "" : "\n\n").append(text);
    }
    return out;
}

// From the root down to the folder itself.
std::vector<std::string> ancestorChain(const std::string& folder) {
    const auto absolute = files::Absolute(folder);
    if (!absolute) return {folder};
    std::vector<std::string> chain{*absolute};
    while (chain.back() != "/") chain.push_back(std::string(files::Folder(chain.back())));
    std::ranges::reverse(chain);
    return chain;
}

std::string withSlash(const std::string& folder) { return folder.ends_with('/') ? folder : folder + "/"; }

}  // namespace

std::string DiscoverProjectRules(const std::string& workspace) {
    std::vector<std::string> taken;
    std::size_t room = maxRulesSize;
    auto take = [&](std::string_view rules) {
        const auto fitting = text::Trim(text::CutBytes(rules, room));
        if (fitting.empty()) return;
        taken.emplace_back(fitting);
        room -= fitting.size();
    };

    if (const auto own = config::UserConfigDir()) take(readRulesFile("", files::Join(*own, "AGENTS.md")));
    if (!text::Trim(workspace).empty()) {
        // A folder above the workspace may belong to the same download, so its links stay within it too.
        for (const auto& folder : ancestorChain(workspace))
            if (const auto rules = rulesOfFolder(folder, folder)) take(rules->Text);
        take(readRulesDir(workspace, files::Join(workspace, files::Join(config::FolderName, "rules"))));
        take(readRulesDir(workspace, files::Join(workspace, ".claude/rules")));
        take(readRulesFile(workspace, files::Join(workspace, "CLAUDE.local.md")));
    }
    return text::Join(taken, "\n\n");
}

NestedRules::NestedRules(const std::string& workspace)
    : root(files::Absolute(workspace).value_or(files::Clean(workspace))), seen{root} {}

void NestedRules::ObservePaths(const std::vector<std::string>& paths) {
    std::lock_guard lock(mutex);
    for (const auto& path : paths) {
        if (text::Trim(path).empty()) continue;
        for (const auto& folder : enterLocked(path)) {
            const auto rules = rulesOfFolder(root, folder);
            if (!rules) continue;
            if (total + rules->Text.size() > maxRulesSize) return;
            total += rules->Text.size();
            pending.push_back(fmt::format("Rules from {} (apply when working under that directory):\n{}",
                                          rules->Path.substr(withSlash(root).size()), rules->Text));
        }
    }
}

std::vector<std::string> NestedRules::Drain() {
    std::lock_guard lock(mutex);
    return std::exchange(pending, {});
}

// The folders on the way to the path that were not seen before, the outermost first.
std::vector<std::string> NestedRules::enterLocked(const std::string& path) {
    auto folder = path.starts_with('/') ? files::Clean(path) : files::Join(root, path);
    if (!files::IsFolder(folder)) folder = files::Folder(folder);

    std::vector<std::string> entered;
    for (; folder.starts_with(withSlash(root)) && seen.insert(folder).second; folder = files::Folder(folder))
        entered.push_back(folder);
    std::ranges::reverse(entered);
    return entered;
}

}  // namespace assistant
