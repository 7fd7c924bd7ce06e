/*
 * Gives the model tools to set up, list and cancel agent runs that start later and unattended.
 * Each works on the CronStore it was constructed with; when that is null, the tool can still be
 * described and classified, but Execute fails. To create a run, the arguments become a checked
 * CronRequest, the store turns that into a CronEntry, and the entry is put into words for the
 * model. Classify and Execute share the reading of the trigger, so that the person approves what
 * is then set up.
 */
#include "assistant/tools/service/schedules.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/service/texts.h"
#include "base/text.h"

namespace tools {
namespace {

constexpr base::ErrorKind errNoStore{"scheduling is not available in this session"};

// Serves both the choices in the schema and the check in readRequest, so what is offered is what
// is accepted. A new trigger also needs its own branch in whatStartsIt and in
// createTool::Classify, which otherwise present it as a scheduled time.
std::vector<std::string> triggers() { return {"schedule", "webhook", "folder", "manual"}; }

// The defaults named in these texts are set elsewhere, "schedule" in triggerOf and "continue" in
// readRequest, and have to be changed together with them.
std::vector<Property> createParameters() {
    return {
        {"prompt",
         schema::String(
             "The instructions every run is sent, word for word. Start from the user's own request, in "
             "their words, and add only what a run needs to do it unattended (where to look, what to "
             "report). Make it self-contained: a fresh run sees nothing else, and a continued one may run "
             "long after this conversation. The user reads exactly this text in the chat and on the "
             "Scheduled page, and can change it there.")},
        {"trigger",
         schema::OneOf(
             "What starts the run: \"schedule\" (the default: at the time in schedule), \"webhook\" (when "
             "a local URL on this computer is POSTed to; any body is given to the run as data), "
             "\"folder\" (after files in this chat's folder are added or changed, at most every 5 "
             "minutes; the run gets the changed paths), or \"manual\" (only when the user presses Run now).",
             triggers())},
        {"schedule", schema::String(fmt::format("For the schedule trigger only. {}", texts::schedule_formats))},
        {"context",
         schema::OneOf(
             "\"continue\" (the default): every run lands in this chat and sees the conversation so far. "
             "\"fresh\": every run starts a new task that sees only the prompt, filed in a sidebar group "
             "named after the automation. Choose fresh only when the user wants separate results.",
             {"continue", "fresh"})},
        {"name", schema::String("Optional short name, a few words, shown on the app's Scheduled page, e.g. "
                                "\"Inbox summary\".")},
    };
}

// Trims and lowers the value, so " Webhook " is read as "webhook"; without the argument it is
// "schedule".
std::string triggerOf(const Arguments& arguments) {
    return text::Lower(TrimmedString(arguments, "trigger", "schedule"));
}

// Turns the arguments into a request or the first error found, without touching the store.
base::Result<CronRequest> readRequest(const Arguments& arguments) {
    CronRequest request;
    // Not trimmed, unlike the other arguments, because the schema promises that runs are sent this
    // text word for word.
    request.Prompt = TRY(RequiredString(arguments, "prompt"));
    request.Trigger = triggerOf(arguments);
    if (!std::ranges::count(triggers(), request.Trigger))
        return base::Error("trigger must be one of " + text::Join(triggers(), ", "));
    request.Context = text::Lower(TrimmedString(arguments, "context", "continue"));
    if (request.Context != "continue" && request.Context != "fresh")
        return base::Error("context must be continue or fresh");
    // A schedule that comes with another trigger is dropped, not refused: with "manual" and "every
    // day", the request is for a manual run without a schedule. Whether a given schedule can be
    // understood is not checked here.
    if (request.Trigger == "schedule") {
        request.Schedule = TrimmedString(arguments, "schedule");
        if (request.Schedule.empty())
            return base::Error("schedule parameter is required for the schedule trigger");
    }
    request.Name = TrimmedString(arguments, "name");
    return request;
}

// The opening sentences of the confirmation. Manual, folder and webhook runs have no first time to
// announce, so each returns early with its own text, and what remains is treated as a scheduled
// time.
std::string whatStartsIt(const CronEntry& entry) {
    // Both choices are strings of `entry`, so the reference stays valid without a copy. The
    // schedule as it was given stands in for a missing summary.
    const auto& when = entry.Summary.empty() ? entry.Schedule : entry.Summary;
    const auto setUp = fmt::format("Set up automation {}: it runs {}", entry.ID, when);
    if (entry.Trigger == "manual") return setUp + ".";
    if (entry.Trigger == "folder")
        return fmt::format(
            "{} ({}). Files already there do not count; hidden files and partial downloads are ignored.", setUp,
            entry.Watch);
    if (entry.Trigger == "webhook")
        return fmt::format(
            "{}. URL (this computer only): {}. Example call: {} . The secret in it is like a password: anyone "
            "on this computer who has it can start the run. A JSON or text body is given to the run as data.",
            setUp, entry.WebhookURL, entry.WebhookCurl);
    return fmt::format("Scheduled task {}: {}; first run {} (local time).", entry.ID, when,
                       entry.NextRun.Local().Format("%a %-d %b %Y at %H:%M"));
}

// Puts a permission mode into words. Any mode but these two gets the last text, and so does the
// empty one that Classify passes when there is no store.
std::string_view accessOf(std::string_view mode) {
    if (mode == "plan") return "read only: it can look but not change anything";
    if (mode == "bypassPermissions") return "full access: it runs commands and changes files without asking";
    return "it edits files in its folder without asking; anything else that needs approval is skipped and "
           "reported";
}

// The same split of modes as in accessOf: where approvals are skipped, the user has to tick
// connections beforehand, and the longer text has the model say so.
std::string_view lacksOf(std::string_view mode) {
    if (mode == "plan" || mode == "bypassPermissions")
        return " It has no browser and can't operate other programs.";
    return " It has no browser and can't operate other programs, and it can use a connection (mail, a "
           "calendar) only "
           "once the user has ticked it: Edit, \"Connections and skills\", \"Only these\". If the task needs "
           "one, tell "
           "them which.";
}

// Written for the model, not for the user: first the facts about the new run, then how to pass
// them on.
std::string confirmation(const CronEntry& entry) {
    auto said = whatStartsIt(entry);
    said += entry.Context == "fresh" ? " Each run starts a new task, filed in a sidebar group named after it."
                                     : " Each run lands in this chat.";
    // An empty mode leaves out the sentence on access, but lacksOf still adds its longer text.
    if (!entry.Mode.empty()) said += fmt::format(" Access: {}.", accessOf(entry.Mode));
    said += lacksOf(entry.Mode);
    return said +
           " Confirm this to the user in plain words. The app shows them the exact instructions each run is "
           "sent, with Edit, so do not repeat them in full; say what it will do and when. They can see, edit, "
           "pause, run or delete it on the Scheduled page; cron_list reviews and cron_delete cancels.";
}

// Names the time zone, as the time is not converted to local time here, unlike in whatStartsIt.
std::string stamp(const base::Time& time) { return time.Format("%a, %d %b %Y %H:%M:%S %Z"); }

// What is ahead for this run, as the end of its line in the list. Done comes before paused, and
// both return early, so neither a next time nor a URL is shown for such a run.
std::string outlook(const CronEntry& entry) {
    if (entry.Done) return ", done: it ran once and will not run again";
    if (entry.Paused) return ", paused by the user";
    std::string said;
    // A zero time means that none is known, and it is left out instead of being printed as a date.
    if (!entry.NextRun.IsZero()) said += ", next " + stamp(entry.NextRun);
    if (!entry.WebhookURL.empty()) said += ", URL " + entry.WebhookURL;
    return said;
}

// One line of cron_list, in the form: id — "name": "prompt" (summary, schedule), next time; last
// run time: note. The name and the summary may be absent.
std::string lineOf(const CronEntry& entry) {
    const auto name = entry.Name.empty() ? "" : text::Quote(entry.Name) + ": ";
    // A summary that equals the schedule would print the same words twice, so just the schedule
    // stays in the brackets.
    const auto summary = entry.Summary.empty() || entry.Summary == entry.Schedule ? "" : entry.Summary + ", ";
    auto line = fmt::format("{} — {}{} ({}{}){}", entry.ID, name, text::Quote(entry.Prompt), summary,
                            entry.Schedule, outlook(entry));
    // The note decides whether a last run is shown; LastRun alone does not appear.
    if (!entry.LastNote.empty()) line += fmt::format("; last run {}: {}", stamp(entry.LastRun), entry.LastNote);
    return line;
}

class createTool : public Described, public ScopedClassifier {
public:
    // In the initialiser, the inner `store` is the parameter and the outer one the member. Code in
    // the constructor's body would see the parameter, which has been moved from.
    explicit createTool(std::shared_ptr<CronStore> store)
        : Described("cron_create", fmt::format("{} {}", texts::cron_create, texts::schedule_formats),
                    {"prompt"}, createParameters()),
          store(std::move(store)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        // Read as Execute reads it: the person must not approve a time and get a webhook.
        const auto trigger = triggerOf(arguments);
        // A schedule sent with another trigger is overwritten below, as readRequest drops it too:
        // "webhook" with "every day" is shown as "when its webhook URL is called". An unknown
        // trigger keeps it here and is refused by Execute.
        auto when = OptionalString(arguments, "schedule");
        if (trigger == "folder") when = "when files in this folder change";
        if (trigger == "manual") when = "only on Run now";
        if (trigger == "webhook") when = "when its webhook URL is called";
        // The warning tells what the runs may do without asking. accessOf returns views of string
        // literals, so the mode it was given need not outlive the call.
        return {
            .Risk = Risk::Write,
            .Summary = "schedule an agent run (" + when + ")",
            .Warning =
                fmt::format("The scheduled run starts unattended, with this chat's folder and model; {}.",
                            accessOf(store ? store->Mode() : "")),
            .Scope = when,
        };
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        if (!store) return errNoStore;
        // All arguments are checked before the store is called, so a refused request leaves no
        // half-made run behind.
        const auto request = TRY(readRequest(arguments));
        const auto entry = TRY(store->Create(request));
        // Built from the entry and not from the request, because the id, the first run and the
        // webhook URL come from the store.
        return ToolResult{.Content = confirmation(entry)};
    }

private:
    const std::shared_ptr<CronStore> store;
};

// Only reads from the store, and is marked AlwaysConcurrent.
class listTool : public Described, public Classifier, public AlwaysConcurrent {
public:
    explicit listTool(std::shared_ptr<CronStore> store)
        : Described(
              "cron_list",
              "List every scheduled agent run, soonest first, with each one's schedule and last outcome."),
          store(std::move(store)) {}

    Classification Classify(const ToolContext&, const Arguments&) const override {
        return {.Summary = "list scheduled runs"};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments&) override {
        if (!store) return errNoStore;
        std::vector<std::string> lines;
        // Nothing is sorted here: the promised order, soonest first, has to come from List.
        for (const auto& entry : store->List()) lines.push_back(lineOf(entry));
        return ToolResult{.Content = lines.empty() ? "No scheduled runs." : text::Join(lines, "\n")};
    }

private:
    const std::shared_ptr<CronStore> store;
};

class deleteTool : public Described, public ScopedClassifier {
public:
    explicit deleteTool(std::shared_ptr<CronStore> store)
        : Described("cron_delete", "Cancel a scheduled agent run by its id (from cron_create or cron_list).",
                    {"id"}, {{"id", schema::String("The scheduled task id to cancel.")}}),
          store(std::move(store)) {}

    // Shows the id as it was given; whether such a run exists is not looked up before Execute.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto id = OptionalString(arguments, "id");
        return {.Risk = Risk::Destructive, .Summary = "cancel scheduled run " + id, .Scope = id};
    }

    base::Result<ToolResult> Execute(base::Context&, const ToolContext&, const Arguments& arguments) override {
        if (!store) return errNoStore;
        // An id that is missing or made of blanks is refused here, before the store is asked to
        // delete anything.
        const auto id = TRY(RequiredTrimmed(arguments, "id"));
        // A failure of Delete becomes the answer, so the text below is only given once the store
        // has reported success.
        TRY(store->Delete(id));
        return ToolResult{.Content = "Cancelled scheduled task " + id + "."};
    }

private:
    const std::shared_ptr<CronStore> store;
};

}  // namespace

std::shared_ptr<Tool> NewCronCreateTool(std::shared_ptr<CronStore> store) {
    return std::make_shared<createTool>(std::move(store));
}

std::shared_ptr<Tool> NewCronListTool(std::shared_ptr<CronStore> store) {
    return std::make_shared<listTool>(std::move(store));
}

std::shared_ptr<Tool> NewCronDeleteTool(std::shared_ptr<CronStore> store) {
    return std::make_shared<deleteTool>(std::move(store));
}

}  // namespace tools
