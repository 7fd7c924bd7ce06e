#include "assistant/tools/browser/core/admission.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "assistant/browser/tab/destinations.h"
#include "assistant/tools/args/workspace.h"
#include "base/text.h"
#include "net/target.h"

namespace tools {
namespace {

constexpr net::TargetRule browsersRule{
    .AllowLoopback = true,
    .Reason =
        "the browser opens public sites, this machine (localhost) and files in the working directory, "
        "not other machines on the network"};

bool isWeb(std::string_view lowered) {
    return lowered.starts_with("http://") || lowered.starts_with("https://");
}

// Models leave blanks in a path or a query as they are, and the browser puts up with it.
base::Result<net::Url> parse(std::string_view address) {
    const auto afterHost = std::min(address.find_first_of("/?#", address.find("//") + 2), address.size());
    return net::Url::Parse(std::string(address.substr(0, afterHost)) +
                           text::ReplaceAll(address.substr(afterHost), " ", "%20"));
}

base::Result<std::string> pathOfFile(std::string_view address) {
    const auto url = TRY(parse(address), "that is not a valid file address");
    if (!url.Host.empty() && !text::EqualFold(url.Host, "localhost"))
        return base::Error("a file:// address may not name a host");
    auto path = TRY(net::Unescape(url.Path), "that file address could not be decoded");
    if (text::Trim(path).empty()) return base::Error("that file address names no file");
    return path;
}

base::Result<> checkLocalPageURL(std::string_view address, const std::string& workingDir) {
    if (text::Trim(workingDir).empty())
        return base::Error("this session has no working directory, so a local file cannot be opened");
    const auto path = TRY(pathOfFile(address));
    const auto relative = CleanWorkspacePath(workingDir, path);
    if (!relative && relative.error().As<OutsideWorkspaceError>())
        return base::Error(fmt::format(
            "{} is outside the working directory ({}); the browser opens local files only inside it", path,
            workingDir));
    if (!relative) return relative.error();

    const auto info = TRY(OpenWorkingRoot(workingDir)).Stat(*relative);
    if (!info) return base::Error(path + " does not exist in the working directory");
    if (info->IsFolder) return base::Error(path + " is a directory, not a page");
    return {};
}

}  // namespace

std::string AgentAddress(std::string_view typed, const std::string& workingDir) {
    const std::string trimmed(text::Trim(typed));
    const auto lowered = text::Lower(trimmed);
    if (isWeb(lowered) || lowered.starts_with("file://") || lowered.starts_with("about:")) return trimmed;
    if (!workingDir.empty()) {
        const bool standsAlone = trimmed.starts_with('/') || trimmed.starts_with('~');
        if (const auto file =
                browser::PathDestination(standsAlone ? trimmed : files::Join(workingDir, trimmed)))
            return file->URL;
    }
    return browser::Destinations(trimmed).front().URL;
}

base::Result<> CheckBrowsableURL(base::Context& ctx, std::string_view given, const std::string& workingDir) {
    const auto address = text::Trim(given);
    const auto lowered = text::Lower(address);
    if (lowered == "about:blank") return {};
    if (lowered.starts_with("file://")) return checkLocalPageURL(address, workingDir);
    if (!isWeb(lowered))
        return base::Error("only http, https and file:// addresses inside the working directory can be opened");
    TRY(net::CheckTarget(ctx, parse(address).value_or(net::Url()), browsersRule));
    return {};
}

bool LeadsToWeb(const std::string& file) {
    constexpr std::uint64_t longestPage = 50u << 20;
    static constexpr std::string_view pages[] = {".html", ".htm", ".xhtml", ".svg"};
    static const RE2 away(R"((?i)\b(https?|wss?)://|(src|href|action|poster)\s*=\s*["']?//)");
    const auto name = text::Lower(file);
    if (std::ranges::none_of(pages, [&](auto end) { return name.ends_with(end); })) return false;
    auto page = files::Read(file, longestPage).value_or("");
    RE2::GlobalReplace(&page, R"((?i)http://www\.w3\.org/)", "");  // names of languages, which nobody loads
    return RE2::PartialMatch(page, away);
}

base::Result<std::string> AdmitAddress(base::Context& ctx, std::string_view typed,
                                       const std::string& workingDir) {
    auto address = AgentAddress(typed, workingDir);
    TRY(CheckBrowsableURL(ctx, address, workingDir));
    return address;
}

}  // namespace tools
