/*
 * Turns each loosening entry of a folder into one normal form, hashes it, and keeps the digests
 * per folder in consent.json. LoadConsent reads them into a Consent, which the policy and hook
 * loaders ask through Covers; RecordConsent adds to them. Only digests are stored, so a changed
 * entry no longer matches and waits again. Reading fails towards no consent, while recording
 * reports its errors.
 */
#include "assistant/settings/consent.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "assistant/settings/hooks.h"
#include "assistant/settings/settings.h"
#include "base/files/files.h"
#include "base/files/state_file.h"
#include "base/random.h"
#include "base/text.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxFileSize = 16 << 20;

struct consentFile {
    std::map<std::string, std::vector<std::string>> Folders;  // the digests, by the folder's real path
    json::Unlisted Others;
};
constexpr auto JsonFields(const consentFile&) {
    return json::Fields{
        json::Field("folders", &consentFile::Folders),
        json::Rest(&consentFile::Others),
    };
}

base::Result<std::string> keyOf(const std::string& workspace) {
    if (workspace.empty()) return base::Error("consent needs a project directory");
    // The real path makes a folder and a link to it share their consent, while a copy elsewhere
    // has its own.
    auto real = TRY(files::Resolve(workspace));
    // JSON can't hold such a name, and two folders must never share a key.
    return text::IsUtf8(real) ? real : "hex:" + base::Hex(real);
}

std::string digestOf(const FolderEntry& entry) {
    // The zero byte marks where the kind ends: without it, "ab" with "c" and "a" with "bc" would
    // have one digest.
    return base::Hex(base::Sha256(entry.Kind + '\0' + entry.Content));
}

}  // namespace

std::string FolderEntry::Summary() const { return Kind + ": " + text::Visible(Content); }

FolderEntry AllowRuleEntry(std::string_view rule) {
    // The parsed form drops differences in spelling: " bash " and "bash" need consent once. A rule
    // that doesn't parse is kept as written.
    const auto parsed = ParseRule(rule, RuleSource::LocalSettings, Behavior::Allow);
    return {"allow rule", parsed ? parsed->String() : std::string(rule)};
}

std::string FromHome(std::string_view path) {
    // With the home "/h", "~/x" loses its "~" and becomes "/h/x". "~" alone and "~name/x" stay as
    // they are.
    const auto home = path.starts_with("~/") ? files::Home().value_or("") : "";
    return home.empty() ? std::string(path) : home + std::string(path.substr(1));
}

FolderEntry DirectoryEntry(std::string_view folder) {
    // Consent holds for the place a link leads to now; when it leads elsewhere, the content and so
    // the digest differ.
    const auto path = files::Absolute(FromHome(text::Trim(folder))).value_or(std::string(folder));
    return {"working folder", files::Resolve(path).value_or(path)};
}

FolderEntry ModeEntry(std::string_view mode) { return {"mode", std::string(String(ParseMode(mode)))}; }

FolderEntry ServerEntry(std::string_view name, std::string_view record) {
    return {"server", fmt::format("{} {}", text::Quote(name), record)};
}

bool Consent::Covers(const FolderEntry& entry) const { return digests.contains(digestOf(entry)); }

void Consent::Add(const std::vector<FolderEntry>& entries) {
    for (const auto& entry : entries) digests.insert(digestOf(entry));
}

base::Result<std::string> ConsentPath() { return files::Join(TRY(config::UserConfigDir()), "consent.json"); }

Consent LoadConsent(const std::string& workspace) {
    Consent out;
    const auto path = ConsentPath(), key = keyOf(workspace);
    if (!path || !key) return out;
    // A missing, unreadable or malformed file counts as an empty one, so everything waits.
    auto file =
        json::Read<consentFile>(files::ReadRegular(*path, maxFileSize).value_or("")).value_or(consentFile{});
    const auto& digests = file.Folders[*key];
    out.digests = {digests.begin(), digests.end()};
    return out;
}

base::Result<> RecordConsent(const std::string& workspace, const std::vector<FolderEntry>& entries) {
    if (entries.empty()) return {};
    const auto path = TRY(ConsentPath()), key = TRY(keyOf(workspace));
    const auto add = [&](consentFile& file) {
        // Works on the file's content as ChangeState hands it over, so digests recorded earlier
        // stay.
        auto& digests = file.Folders[key];
        for (const auto& entry : entries)
            if (auto digest = digestOf(entry); std::ranges::find(digests, digest) == digests.end())
                digests.push_back(std::move(digest));
    };
    TRY(files::ChangeState<consentFile>(path, {.Mode = 0600, .FolderMode = config::HomeFolderMode}, add),
        "record consent");
    return {};
}

std::vector<FolderEntry> WaitingForConsent(const std::string& workspace, const Consent& consent) {
    auto out = LoadPolicy(workspace, consent).Waiting;
    // Marking happens in a copy, as the caller's consent must not grow by merely listing. The same
    // hook in a settings file and in a plugin gives one entry.
    auto known = consent;  // each is listed once
    for (const auto& hook : LoadHooks(workspace, consent).NeedApproval) {
        const auto entry = HookEntry(hook);
        if (!known.Covers(entry)) out.push_back(entry);
        known.Add({entry});
    }
    return out;
}

}  // namespace assistant
