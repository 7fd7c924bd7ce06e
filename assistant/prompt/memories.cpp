// The memories' files.
#include "assistant/prompt/memories.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/prompt/plain_file.h"
#include "assistant/settings/agent_folders.h"
#include "base/files/confined.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "base/text_forms.h"
#include "config/environment.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr auto teamVariable = "KOVOWENLO_TEAM_MEMORY";
const auto memoryFolder = files::Join(config::FolderName, "memories");
constexpr std::string_view indexName = "MEMORY.md";
constexpr std::size_t maxSavedSize = 8192;
constexpr std::size_t maxSlugSize = 60;
constexpr std::size_t maxFileSize = 65536;  // of one that was written by hand
constexpr std::size_t maxLoaded = 20;
constexpr std::size_t maxLoadedSize = 32768;
constexpr std::size_t maxIndexSize = 25000;
constexpr std::size_t maxIndexLines = 200;

// Never empty, which would stand for the person's own files.
std::string projectOf(const std::string& workspace) { return files::Clean(workspace); }
std::string memoryDir(const std::string& workspace) { return files::Join(workspace, memoryFolder); }

std::string slugOf(std::string_view title) {
    std::string slug;
    for (const char c : text::Lower(title)) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'))
            slug += c;
        else if (!slug.ends_with('-'))
            slug += '-';
    }
    const auto trimmed = text::TrimAny(slug, "-");
    return trimmed.empty() ? "memory" : std::string(trimmed.substr(0, maxSlugSize));
}

// With a line break in it, a field would be read back as something else.
std::string unbroken(std::string_view field) {
    return field.contains('\n') ? text::OneLine(field) : std::string(text::Trim(field));
}

std::string documentOf(const Memory& memory) {
    std::string fields;
    if (const auto type = unbroken(memory.Type); !type.empty()) fields += fmt::format("type: {}\n", type);
    if (!memory.Tags.empty()) fields += fmt::format("tags: {}\n", unbroken(text::Join(memory.Tags, ", ")));
    return fmt::format("{}# {}\n\n{}\n", fields.empty() ? "" : "---\n" + fields + "---\n\n",
                       unbroken(memory.Title), text::Trim(memory.Content));
}

void readField(std::string_view line, Memory& memory) {
    const auto field = text::Cut(line, ":");
    if (!field) return;
    const auto key = text::Lower(text::Trim(field->first));
    const auto value = text::Trim(text::TrimAny(text::Trim(field->second), "\"'"));
    if (key == "title") memory.Title = value;
    if (key == "type") memory.Type = value;
    if (key == "tags") {
        memory.Tags.clear();
        for (const auto tag : text::Split(value, ","))
            if (!text::Trim(tag).empty()) memory.Tags.emplace_back(text::Trim(tag));
    }
}

// Gives what follows the front matter. That is no YAML: people write "title: Careful: the cache".
std::string_view readFrontMatter(std::string_view document, Memory& memory) {
    const auto parts = document.starts_with("---") ? text::Cut(document.substr(3), "\n---") : std::nullopt;
    if (!parts) return document;
    for (const auto line : text::Split(parts->first, "\n")) readField(line, memory);
    const auto fence = text::Cut(parts->second, "\n");
    return fence ? text::Trim(fence->second) : std::string_view();
}

void parseMemoryFile(std::string_view document, Memory& memory) {
    auto body = readFrontMatter(text::Trim(document), memory);
    if (const auto heading = text::Cut(body, "\n"); memory.Title.empty() && heading && body.starts_with("# ")) {
        memory.Title = text::Trim(heading->first.substr(2));
        body = text::Trim(heading->second);
    }
    memory.Content = body;
    if (const auto name = files::Base(memory.Path); memory.Title.empty())
        memory.Title = name.substr(0, name.size() - files::Extension(name).size());
}

// By name, with only Path and Saved.
std::vector<Memory> filesIn(const std::string& folder) {
    std::vector<Memory> out;
    for (const auto& entry : files::ListAtMost(folder).value_or(std::vector<files::Entry>{})) {
        if (!entry.Name.ends_with(".md") || entry.Name == indexName) continue;
        const auto path = files::Join(folder, entry.Name);
        if (const auto info = files::Stat(path)) out.push_back({.Saved = info->Modified, .Path = path});
    }
    return out;
}

// False for a file that holds nothing, or that may not or can't be read.
bool read(const std::string& project, Memory& memory) {
    const auto document = ReadPlainFile(project, memory.Path, maxFileSize);
    if (document.empty()) return false;
    parseMemoryFile(document, memory);
    return true;
}

}  // namespace

base::Result<std::string> SaveTypedMemory(const std::string& workspace, const Memory& memory) {
    const auto content = text::Trim(memory.Content);
    if (text::Trim(memory.Title).empty() || content.empty())
        return base::Error("a memory needs both a title and content");
    if (content.size() > maxSavedSize)
        return base::Error(
            fmt::format("a memory should be a lesson, not a transcript; keep it under {} bytes", maxSavedSize));

    const auto folder = memory.Team ? TeamMemoryDir() : memoryDir(workspace);
    if (folder.empty())
        return base::Error(fmt::format("no team memory directory is configured ({})", teamVariable));
    if (!memory.Team) TRY(files::Confined(projectOf(workspace), memoryFolder));
    TRY(files::MakeFolders(folder));
    if (!memory.Team) KeepFromGit(folder, "*\n");
    const auto name = base::Time::Now().Format("%Y%m%d-%H%M%S-") + slugOf(memory.Title);
    return files::WriteUnderFreeName(files::Join(folder, name), ".md", documentOf(memory));
}

std::vector<Memory> LoadMemories(const std::string& workspace) {
    auto found = filesIn(memoryDir(workspace));
    std::ranges::stable_sort(found, std::greater(), &Memory::Saved);

    std::vector<Memory> out;
    std::size_t size = 0;
    for (auto& memory : found) {
        if (!read(projectOf(workspace), memory)) continue;
        size += memory.Title.size() + memory.Content.size();
        if (size > maxLoadedSize) break;
        out.push_back(std::move(memory));
        if (out.size() == maxLoaded) break;
    }
    return out;
}

std::vector<Memory> LoadAllMemories(const std::string& workspace) {
    auto out = LoadMemories(workspace);
    const auto team = TeamMemoryDir();
    if (team.empty()) return out;
    for (auto& memory : filesIn(team)) {
        memory.Team = true;
        if (read("", memory)) out.push_back(std::move(memory));
    }
    return out;
}

base::Result<> DeleteMemory(const std::string& workspace, std::string_view title) {
    title = text::Trim(title);
    for (const auto& memory : LoadMemories(workspace)) {
        if (!text::EqualFold(memory.Title, title) && files::Base(memory.Path) != title) continue;
        // Also the folder: one that lies elsewhere can hold a link that leads back in.
        TRY(files::Confined(projectOf(workspace), memoryFolder));
        return files::Remove(memory.Path);
    }
    return base::Error("no memory titled " + text::Quote(title));
}

std::string MemoryIndexPath(const std::string& workspace) {
    return files::Join(memoryDir(workspace), indexName);
}

std::string LoadMemoryIndex(const std::string& workspace) {
    const auto file = ReadPlainFile(projectOf(workspace), MemoryIndexPath(workspace), maxFileSize);
    // The model has made it with the file tools.
    if (!file.empty()) KeepFromGit(memoryDir(workspace), "*\n");
    const auto index = text::CutBytes(text::Trim(file), maxIndexSize);
    const auto lines = text::Split(index, "\n");
    if (lines.size() <= maxIndexLines) return std::string(index);
    return std::string(index.data(), lines[maxIndexLines].data()) + "(index truncated)";
}

std::string TeamMemoryDir() {
    const auto named = config::QuotedVar(teamVariable);
    return files::IsFolder(named) ? files::Absolute(named).value_or("") : "";
}

}  // namespace assistant
