// config: the few settings that the model may read and, with the person's approval, change.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/settings/output_styles.h"
#include "assistant/settings/settings.h"
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/service/service.h"
#include "base/text.h"

namespace tools {
namespace {

using assistant::Mode;
using assistant::RuleSource;
using assistant::Settings;

// Compared letter for letter in checkSupported, applyTo and approvedBy, and used as labels in the
// report, so each name is spelled in one place.
constexpr auto modeSetting = "defaultMode", styleSetting = "outputStyle",
               foldersSetting = "permissions.additionalDirectories";

// Feeds both the tool's description and checkSupported. A new row alone makes a setting pass that
// check, but applyTo refuses it until it has a branch there, and valuesOf does not report it until
// it gets a line.
constexpr struct {
    std::string_view Name, Description;
} supported[] = {
    {modeSetting,
     "The permission mode future sessions start in: default, plan, acceptEdits or dontAsk. (The current "
     "session's mode changes with the plan-mode tools, not here.)"},
    {styleSetting,
     "How the agent communicates: concise, explanatory, learning, default, or the name of a file in "
     ".kovowenlo/output-styles. Prose only; permissions are untouched."},
    {foldersSetting,
     "Extra directories that are read without asking; file tools never write there. Use add/remove."},
};

std::string description() {
    std::string said = "Read or change the agent's own configuration. Only these settings are supported:\n";
    for (const auto& setting : supported) said += fmt::format("- {}: {}\n", setting.Name, setting.Description);
    return said +
           "Operations: get (everything or one setting), set (defaultMode), add/remove (list settings). Scope "
           "is local (this checkout, default), project (committed) or user (every project).";
}

// The result is appended right after the colon in report, which is why each value brings its own
// line break and the phrase for no values begins with a space. Empty values are left out.
std::string valuesOf(const Settings& settings) {
    std::string said;
    auto add = [&](std::string_view name, const std::string& value) {
        if (!value.empty()) said += fmt::format("\n    {}: {}", name, value);
    };
    add(modeSetting, settings.DefaultMode.Value.value_or(""));
    add(styleSetting, settings.OutputStyle.Value.value_or(""));
    add(foldersSetting, text::Join(settings.Permissions.AdditionalDirectories.Readable(), ", "));
    return said.empty() ? " no supported settings set" : said;
}

std::string report(const std::string& workspace) {
    std::string said = "Configuration (per scope; later scopes win for defaultMode):";
    // Ordered as the heading promises: a later scope wins over an earlier one for defaultMode.
    for (const auto scope :
         {RuleSource::UserSettings, RuleSource::ProjectSettings, RuleSource::LocalSettings}) {
        const auto path = assistant::SettingsPath(scope, workspace);
        // A scope without a path is skipped silently, as project and local are when there is no
        // working directory. A file that cannot be read gets a line with its error, and the other
        // scopes are still reported.
        if (!path || path->empty()) continue;
        if (const auto settings = assistant::ReadSettings(*path))
            said += fmt::format("\n- {} ({}):{}", String(scope), *path, valuesOf(*settings));
        else
            said += fmt::format("\n- {}: unreadable ({})", String(scope), settings.error().Text());
    }
    return said;
}

// One requested change after Execute has checked its setting and parsed its scope. Value is still
// as the model gave it, and whether Operation suits Setting is left to applyTo.
struct change {
    std::string Operation, Setting, Value;
    RuleSource Scope;
    std::string Workspace;
};

base::Result<> checkSupported(const std::string& setting) {
    std::vector<std::string> names;
    for (const auto& known : supported) names.emplace_back(known.Name);
    if (std::ranges::count(names, setting)) return {};
    return base::Error(fmt::format("{} is not a supported setting; config manages only: {}",
                                   text::Quote(setting), text::Join(names, ", ")));
}

base::Result<RuleSource> scopeNamed(const std::string& name) {
    // Spaces and case are forgiven here, so " Project" means project; settings, operations and
    // values get no such trimming.
    const auto word = text::Lower(text::Trim(name));
    if (word == "local") return RuleSource::LocalSettings;
    if (word == "project") return RuleSource::ProjectSettings;
    if (word == "user") return RuleSource::UserSettings;
    return base::Error(fmt::format("scope {} is not writable; use local, project or user", text::Quote(name)));
}

base::Result<std::string> modeNamed(const std::string& value) {
    const auto mode = assistant::ParseMode(value);
    // ParseMode returns a mode even for a word it does not know, so the mode's own name is
    // compared with the value. "Plan" comes back as another mode and is refused; "DEFAULT" comes
    // back as default, which matches once case is ignored.
    if (!text::EqualFold(String(mode), value))
        return base::Error(text::Quote(value) +
                           " is not a mode; use one of: default, plan, acceptEdits, dontAsk");
    if (mode == Mode::BypassPermissions)
        return base::Error("bypass cannot be set through the config tool; the user must choose it themselves");
    // Returns the mode's own spelling, so that "DEFAULT" is stored as default.
    return std::string(String(mode));
}

base::Result<std::string> styleNamed(const std::string& value, const std::string& workspace) {
    // "default" needs no style file. Other names count as known only if loading them yields some
    // text. The value is returned as written, unlike a mode.
    if (text::EqualFold(value, "default") || !assistant::LoadOutputStyle(workspace, value).empty())
        return value;
    return base::Error(fmt::format("{} is not a known style; available: {}", text::Quote(value),
                                   text::Join(assistant::OutputStyleNames(workspace), ", ")));
}

// False: the folder to add is listed already.
base::Result<bool> applyTo(Settings& settings, const change& wanted) {
    // Both comparisons are exact, so an operation such as "get " with a trailing space matches no
    // branch and ends in the error below.
    auto is = [&](std::string_view operation, std::string_view setting) {
        return wanted.Operation == operation && wanted.Setting == setting;
    };
    auto& folders = settings.Permissions.AdditionalDirectories;
    if (is("set", modeSetting)) {
        settings.DefaultMode = TRY(modeNamed(wanted.Value));
    } else if (is("set", styleSetting)) {
        settings.OutputStyle = TRY(styleNamed(wanted.Value, wanted.Workspace));
    } else if (is("add", foldersSetting)) {
        if (folders.Contains(wanted.Value)) return false;
        folders.emplace_back(wanted.Value);
    } else if (is("remove", foldersSetting)) {
        // std::erase removes every equal entry and returns how many there were; 0 means that the
        // folder was not listed, which is an error and not a silent success.
        if (std::erase(folders, wanted.Value) == 0)
            return base::Error(
                fmt::format("{} is not in the {} additionalDirectories", wanted.Value, String(wanted.Scope)));
    } else {
        return base::Error(
            fmt::format("operation {} does not apply to {}", text::Quote(wanted.Operation), wanted.Setting));
    }
    return true;
}

// What the person agreed to with this call. Whatever else stands in the file goes on waiting.
std::vector<assistant::FolderEntry> approvedBy(const change& wanted) {
    // Parsing again is sound only because carryOut has already had applyTo accept the value on a
    // copy; otherwise an unknown word would give consent to whatever mode ParseMode falls back to.
    if (wanted.Setting == modeSetting)
        return {assistant::ModeEntry(String(assistant::ParseMode(wanted.Value)))};
    // The folder list is the one setting for which applyTo accepts "add", so the setting need not
    // be checked again. A style or a removal adds no entry to the consent.
    if (wanted.Operation == "add") return {assistant::DirectoryEntry(wanted.Value)};
    return {};
}

base::Result<ToolResult> carryOut(const change& wanted) {
    const auto path = TRY(assistant::SettingsPath(wanted.Scope, wanted.Workspace));
    // Tried on a copy first: a change that is refused gets no consent, and leaves no folder behind.
    auto copy = TRY(
        assistant::ReadSettings(path),
        fmt::format("the {} settings could not be read (fix or remove {} first)", String(wanted.Scope), path));
    // Only an error stops here. The false for a folder that is listed already is dropped on
    // purpose: the call must still reach UpdateSettings, so that the person's consent to that
    // folder is recorded even though the list stays the same.
    TRY(applyTo(copy, wanted));

    // The callback can return only a bool, so the full result is kept outside it. An error and
    // "listed already" both tell UpdateSettings that nothing changed; the TRY after the update
    // tells them apart again. The change is applied to the settings that UpdateSettings hands
    // over, not to the copy.
    base::Result<bool> changed = false;
    auto update = [&](Settings& settings) {
        changed = applyTo(settings, wanted);
        return changed.value_or(false);
    };
    TRY(assistant::UpdateSettings(wanted.Scope, wanted.Workspace, update, approvedBy(wanted)));
    if (!TRY(changed)) return ToolResult{.Content = wanted.Value + " is already listed."};
    // The window sends a mode with each message.
    const auto* reach = wanted.Setting == modeSetting
                            ? "It applies to future sessions in the terminal and to automations. A task in the "
                              "window works in the mode that is chosen below its message field: tell the user to "
                              "choose it there too."
                            : "It applies to future sessions.";
    return ToolResult{.Content = fmt::format("Updated {} in the {} settings ({}). {}", wanted.Setting,
                                             String(wanted.Scope), path, reach)};
}

class configTool : public Described, public ScopedClassifier, public AlwaysAsks, public NeverConcurrent {
public:
    // Only operation is required by the schema, because get needs nothing else; Execute demands
    // setting and value for the rest.
    configTool()
        : Described("config", description(), {"operation"},
                    {
                        {"operation", schema::OneOf("What to do.", {"get", "set", "add", "remove"})},
                        {"setting", schema::String("Which supported setting. Required for set/add/remove.")},
                        {"value", schema::String("The value to set, add or remove.")},
                        {"scope", schema::OneOf("Which settings file to change. Defaults to local.",
                                                {"local", "project", "user"})},
                    }) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // A missing operation is judged as a read, which is harmless because Execute refuses the
        // call without one. Both methods compare with "get" exactly, so a call that is judged a
        // read cannot reach carryOut.
        const auto operation = OptionalString(arguments, "operation", "get");
        if (operation == "get") return {.Summary = "read the agent configuration"};
        const auto setting = OptionalString(arguments, "setting");
        // ApprovalScope reuses this summary, so it has to keep operation, setting, value and
        // scope. Adding /srv reads "add permissions.additionalDirectories = /srv in local
        // settings"; without the value, one approval would cover any folder.
        return {
            .Risk = Risk::Write,
            .Summary =
                fmt::format("{} {} = {} in {} settings", operation, setting, OptionalString(arguments, "value"),
                            OptionalString(arguments, "scope", "local")),
            .Warning = "Changes how much the agent may do in future sessions.",
            .Scope = setting,
        };
    }

    // The change that was shown: who lets one folder be read for this session has not said so of "/".
    std::string ApprovalScope(const Arguments& arguments) const override {
        // Classify ignores its context, so an empty one will do.
        return Classify({}, arguments).Summary;
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext& at,
                                     const Arguments& arguments) override {
        const auto operation = TRY(RequiredString(arguments, "operation"));
        if (operation == "get") return ToolResult{.Content = report(at.WorkingDir)};
        const auto setting = TRY(RequiredString(arguments, "setting"));
        // Checked before the value is asked for, so an unsupported setting is named even when the
        // value is missing too. A value of only spaces counts as missing.
        TRY(checkSupported(setting));
        const auto value = TRY(RequiredString(arguments, "value"));
        const auto scope = TRY(scopeNamed(OptionalString(arguments, "scope", "local")));
        return carryOut({operation, setting, value, scope, at.WorkingDir});
    }
};

}  // namespace

std::shared_ptr<Tool> NewConfigTool() { return std::make_shared<configTool>(); }

}  // namespace tools
