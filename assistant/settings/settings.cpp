/*
 * Finds, reads and changes the settings files of a workspace and turns them into one Policy.
 * SettingsFilesFor puts the files in order, ReadSettings reads each, and the class layers adds
 * them up: a later mode replaces an earlier one, while rules and folders pile up. What a folder's
 * file would loosen counts only with consent and otherwise waits; what can't be read, yet might
 * forbid something, is noted as unclear. The policy gets a callback that reads the files again
 * once their stamp changes. UpdateSettings holds the folder's lock from reading to writing.
 */
#include "assistant/settings/settings.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/settings/agent_folders.h"
#include "assistant/settings/hooks.h"
#include "base/files/confined.h"
#include "base/files/file_lock.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/environment.h"
#include "config/home.h"

namespace assistant {
namespace {

constexpr std::uint64_t maxSettingsSize = 1 << 20;

// The caller must hold the folder's lock, which isn't taken here because UpdateSettings holds it
// already. Mode 0600 keeps the file to its owner.
base::Result<> writeLocked(const std::string& path, const Settings& settings) {
    return files::WriteAtomic(path, json::Write(settings, {.Indent = 2}) + "\n", {.Mode = 0600});
}

base::Result<Rule> ruleOf(const json::Entry<std::string>& entry, RuleSource source, Behavior behavior) {
    if (entry.Value) return ParseRule(*entry.Value, source, behavior);
    return base::Error(fmt::format("the {} rule {} is no text", String(behavior), entry.Written.Text));
}

struct hookEvent {
    json::Value Event;
};
constexpr auto JsonFields(const hookEvent&) { return json::Fields{json::Field("event", &hookEvent::Event)}; }

// Whether it would never run, though it may be one that guards the tools, as a rule does.
bool guardsInVain(const json::Entry<Hook>& hook) {
    if (const auto written = json::Read<json::Object>(hook.Written.Text); written && written->empty())
        return false;
    const bool runs = hook.Value && IsHookEvent(hook.Value->Event) && !text::Trim(hook.Value->Command).empty();
    const auto read = json::Read<hookEvent>(hook.Written.Text);
    const auto event = read ? text::Trim(json::Text(&read->Event)) : "";
    // A missing event counts as a guard, since nobody can tell what was meant. "preToolUse" is no
    // known event but matches without regard to case, so it counts too; "Stopp" matches nothing
    // and is let go.
    return !runs && (event.empty() || text::EqualFold(event, hook_event::PreToolUse));
}

std::string faultOf(std::string_view path, const json::Entry<Hook>& hook) {
    return hook.Value
               ? fmt::format("{}: the hook {} lacks its command or a known event", path, hook.Written.Text)
               : UnreadableHook(path, hook).Text();
}

// The permissions of the files, one laid over the other.
class layers {
public:
    explicit layers(const Consent& consent) : consent(consent) {}

    void Add(const Settings& settings, const SettingsFile& file) {
        const auto scope = file.Scope;
        const auto report = [&](std::string_view key, const auto& entry) {
            if (!entry.Value)
                Errors.emplace_back(fmt::format("{}: {} can't be {}", file.Path, key, entry.Written.Text));
        };
        report("defaultMode", settings.DefaultMode);
        report("outputStyle", settings.OutputStyle);
        for (const auto& folder : settings.Permissions.AdditionalDirectories)
            report("additionalDirectories", folder);

        auto found = settings.Rules(scope);
        for (const auto& error : found.Errors) Errors.push_back(error.Wrap(file.Path));
        // Also for a folder's file: a ban that can't be read needs no consent to be heeded.
        if (!found.Unclear.empty()) Close(file.Path + ": " + found.Unclear);
        // A folder's hooks run only with consent, so one that can't run takes no guard away.
        if (!IsOfFolder(scope))
            for (const auto& hook : settings.Hooks)
                if (guardsInVain(hook)) Close(faultOf(file.Path, hook));
        for (auto& rule : found.Value) {
            // Deny and ask rules only tighten, so they count without consent. The entry is made
            // before FromHome changes the content below, and so matches the one that PersistRule
            // records.
            if (rule.Behavior == Behavior::Allow && !counts(scope, AllowRuleEntry(rule.String()))) continue;
            // A shell rule's content is a command, not a path, so it stays as it is.
            if (!IsShellTool(rule.Tool)) rule.Content = FromHome(text::Trim(rule.Content));
            Permissions.Rules.push_back(std::move(rule));
        }

        const auto written = settings.DefaultMode.Value.value_or("");
        const auto mode = ParseMode(written);
        // Without a mode of its own the file leaves the earlier one standing. Plan is taken
        // without consent, and the order of the tests keeps it off the waiting list.
        if (!written.empty() && (mode == Mode::Plan || counts(scope, ModeEntry(written))))
            Permissions.Mode = mode;

        for (const auto& folder : settings.Permissions.AdditionalDirectories.Readable()) {
            const auto path = files::Absolute(FromHome(text::Trim(folder)));
            if (path && !text::Trim(folder).empty() && counts(scope, DirectoryEntry(folder)))
                Permissions.Folders.push_back(*path);
        }
    }

    // Reasons are joined with "; ", so several files can each give theirs. While one stands, the
    // policy refuses changes, even when permissions are bypassed.
    void Close(const std::string& why) {
        auto& unclear = Permissions.Unclear;
        unclear += (unclear.empty() ? "" : "; ") + why;
    }

    assistant::Permissions Permissions;
    std::vector<FolderEntry> Waiting;
    std::vector<base::Error> Errors;

private:
    bool counts(RuleSource scope, FolderEntry entry) {
        if (!IsOfFolder(scope) || consent.Covers(entry)) return true;
        // The same entry in the shared and the private file is listed once. The zero byte keeps
        // kind and content apart, so that two pairs can't run together into one key.
        if (listed.insert(entry.Kind + '\0' + entry.Content).second) Waiting.push_back(std::move(entry));
        return false;
    }

    // Held by reference, so the consent must outlive this object.
    const Consent& consent;
    std::set<std::string> listed;
};

}  // namespace

FolderEntry HookEntry(const Hook& hook) {
    // Without the keys that we don't know: they do nothing, and could bury the command that the person is to
    // read.
    return {"hook", json::Write(Hook{hook.Event, hook.Matcher, hook.Command, hook.TimeoutSeconds})};
}

base::Error UnreadableHook(std::string_view where, const json::Entry<Hook>& hook) {
    return hook.Value.error().Wrap(fmt::format("{}: the hook {}", where, hook.Written.Text));
}

LoadedRules Settings::Rules(RuleSource source) const {
    LoadedRules out;
    auto add = [&](const json::Entries<std::string>& entries, Behavior behavior) {
        for (const auto& entry : entries) {
            if (entry.Value && text::Trim(*entry.Value).empty()) continue;
            auto rule = ruleOf(entry, source, behavior);
            if (rule) {
                out.Value.push_back(*std::move(rule));
                continue;
            }
            // A lost allow rule only permits less, but a lost deny or ask might have forbidden
            // something. The first reason is enough here, as Errors keeps them all.
            if (behavior != Behavior::Allow && out.Unclear.empty()) out.Unclear = rule.error().Text();
            out.Errors.push_back(rule.error());
        }
    };
    add(Permissions.Deny, Behavior::Deny);
    add(Permissions.Ask, Behavior::Ask);
    add(Permissions.Allow, Behavior::Allow);
    return out;
}

base::Result<std::string> SettingsPath(RuleSource scope, const std::string& workspace) {
    switch (scope) {
    case RuleSource::UserSettings:
        if (auto path = config::QuotedVar("KOVOWENLO_USER_SETTINGS"); !path.empty())
            return files::Absolute(path);
        return files::Join(TRY(config::UserConfigDir()), "settings.json");
    case RuleSource::ProjectSettings:
        if (workspace.empty()) return base::Error("project settings need a project directory");
        return files::Confined(workspace, files::Join(config::FolderName, "settings.json"));
    case RuleSource::LocalSettings:
        if (workspace.empty()) return base::Error("local settings need a project directory");
        return files::Confined(workspace, files::Join(config::FolderName, "settings.local.json"));
    case RuleSource::PolicySettings:
        if (auto path = config::QuotedVar("KOVOWENLO_POLICY_SETTINGS"); !path.empty())
            return files::Absolute(path);
        return "";
    case RuleSource::Session:
        break;
    }
    return base::Error("scope " + text::Quote(String(scope)) + " is not persisted");
}

Loaded<std::vector<SettingsFile>> SettingsFilesFor(const std::string& workspace) {
    Loaded<std::vector<SettingsFile>> out;
    for (const auto scope : {RuleSource::UserSettings, RuleSource::ProjectSettings, RuleSource::LocalSettings,
                             RuleSource::PolicySettings}) {
        auto path = SettingsPath(scope, workspace);
        // A scope without a path here is merely dropped; only a link that leads out is reported.
        if (!path && path.error().Is(files::ErrLeadsOut)) out.Errors.push_back(path.error());
        if (!path || path->empty()) continue;
        // With the home folder as workspace, the project's file is the person's own. It is kept
        // once, under the user's scope, and so needs no consent.
        const bool known = IsOfFolder(scope) && std::ranges::any_of(out.Value, [&](const SettingsFile& file) {
                               return files::IsSame(file.Path, *path);
                           });
        if (!known) out.Value.push_back({scope, *std::move(path)});
    }
    return out;
}

base::Result<Settings> ReadSettings(const std::string& path) {
    if (path.empty()) return Settings{};
    const auto text = files::ReadRegular(path, maxSettingsSize);
    if (!text) {
        // No file and a blank one both mean no settings; any other failure is an error, so that it
        // isn't taken for a file without rules.
        if (text.error().Is(base::ErrNotExist)) return Settings{};
        if (text.error().Is(files::ErrTooLarge))
            return base::Error(fmt::format("{} is larger than {} bytes", path, maxSettingsSize));
        return text.error();
    }
    if (text::Trim(*text).empty()) return Settings{};
    return TRY(json::ReadHandwritten<Settings>(*text), path + " is not valid JSON");
}

base::Result<> WriteSettings(const std::string& path, const Settings& settings) {
    if (path.empty()) return base::Error("no settings path");
    const auto held = TRY(base::FolderLock::TakeFor(path));
    return writeLocked(path, settings);
}

base::Result<> UpdateSettings(RuleSource scope, const std::string& workspace,
                              const std::function<bool(Settings&)>& change,
                              const std::vector<FolderEntry>& approved) {
    if (scope == RuleSource::PolicySettings)
        return base::Error("policy settings are administrator-managed and cannot be changed from a session");
    const auto path = TRY(SettingsPath(scope, workspace));
    {
        // Given up before the consent is recorded: in the home folder both files have the same lock.
        const auto held =
            TRY(base::FolderLock::TakeFor(path, IsOfFolder(scope) ? 0755 : config::HomeFolderMode));
        // Read under the lock, so what another writer has just saved is kept. A file that can't be
        // read ends it here and stays untouched.
        auto settings = TRY(ReadSettings(path));
        if (change(settings)) {
            // Has to be asked before the write, after which the file is there in any case.
            const bool isNew = !files::LStat(path);
            TRY(writeLocked(path, settings));
            if (isNew && scope == RuleSource::LocalSettings)
                KeepFromGit(std::string(files::Folder(path)), "/.gitignore\n/settings.local.json\n");
        }
    }
    // Reached also when `change` answered false, since an entry may stand in the file without
    // consent. A failed write returns earlier and records none.
    return IsOfFolder(scope) ? RecordConsent(workspace, approved) : base::Result<>();
}

LoadedPolicy LoadPolicy(const std::string& workspace) { return LoadPolicy(workspace, LoadConsent(workspace)); }

namespace {

layers readLayers(const std::string& workspace, const Consent& consent) {
    layers all(consent);
    all.Permissions.Workspace = all.Permissions.SettingsFolder = workspace;
    const auto found = SettingsFilesFor(workspace);
    std::ranges::copy(found.Errors, std::back_inserter(all.Errors));
    for (const auto& file : found.Value) {
        if (!IsOfFolder(file.Scope)) all.Permissions.PersonsSettings.push_back(file.Path);
        if (const auto settings = ReadSettings(file.Path)) {
            all.Add(*settings, file);
        } else {
            all.Errors.push_back(settings.error());
            all.Close(settings.error().Text());
        }
    }
    return all;
}

// Changes when one of the files does from which the rules are read.
std::string stampOf(const std::string& workspace) {
    std::string stamp;
    const auto add = [&](const std::string& path) {
        const auto info = files::Stat(path);
        // A missing file adds its path alone, so the stamp changes when it appears or goes.
        stamp += info ? fmt::format("{} {} {}\n", path, info->Size, info->Modified.Text()) : path + "\n";
    };
    for (const auto& file : SettingsFilesFor(workspace).Value) add(file.Path);
    add(ConsentPath().value_or(""));
    return stamp;
}

}  // namespace

LoadedPolicy LoadPolicy(const std::string& workspace, const Consent& consent) {
    // Comes first, so that the reading and the first stamp see the rewritten files.
    auto migrated = MigrateSettings(workspace);
    auto all = readLayers(workspace, consent);
    all.Errors.insert(all.Errors.begin(), migrated.begin(), migrated.end());
    const auto policy = std::make_shared<Policy>(std::move(all.Permissions));
    // Captures copies, because the policy keeps the callback after this call returns. It answers
    // none while the stamp is the same.
    policy->Follow([workspace, consent, known = stampOf(workspace)]() mutable -> std::optional<Permissions> {
        auto now = stampOf(workspace);
        if (now == known) return std::nullopt;
        known = std::move(now);
        auto given = LoadConsent(workspace);
        // The consent passed in may not be recorded, so it is added to the loaded one; otherwise
        // its entries would drop out at the first change.
        given.Add(consent);
        return readLayers(workspace, given).Permissions;
    });
    return {{policy, std::move(all.Errors)}, std::move(all.Waiting)};
}

base::Result<> PersistRule(Policy* policy, const std::string& workspace, const Rule& rule) {
    const auto text = rule.String();
    auto add = [&](Settings& settings) {
        auto& permissions = settings.Permissions;
        auto& list = rule.Behavior == Behavior::Ask    ? permissions.Ask
                     : rule.Behavior == Behavior::Deny ? permissions.Deny
                                                       : permissions.Allow;
        // Saving a rule twice leaves the file alone, though consent and the grant still follow.
        if (list.Contains(text)) return false;
        list.emplace_back(text);
        return true;
    };
    std::vector<FolderEntry> approved;
    if (rule.Behavior != Behavior::Ask && rule.Behavior != Behavior::Deny)
        approved.push_back(AllowRuleEntry(text));
    // Saved first: when that fails, the policy isn't granted a rule that nobody would remember. A
    // session's rule skips the file.
    if (rule.Source != RuleSource::Session) TRY(UpdateSettings(rule.Source, workspace, add, approved));
    if (policy) policy->Grant({rule});
    return {};
}

}  // namespace assistant
