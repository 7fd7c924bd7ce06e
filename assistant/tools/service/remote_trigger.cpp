// remote_trigger: hands a task to another machine, and doesn't wait for it. The model never sees a token.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/args/arguments.h"
#include "assistant/tools/args/scoped.h"
#include "assistant/tools/service/service.h"
#include "base/files/files.h"
#include "base/text.h"
#include "config/gateway_token.h"
#include "config/home.h"
#include "net/client.h"

namespace tools {
namespace {

// Bounds the exchange that hands the task over, not the task, which may go on for much longer over
// there.
constexpr std::chrono::seconds exchangeLimit{30};
constexpr std::size_t mostBytes = 1 << 20;  // of the file, and of an answer

// One machine of the user's list. Name and Description go into texts that the model reads; URL and
// Token are used only to build the request.
struct remoteTarget {
    std::string Name, URL, Token, Description;
};
constexpr auto JsonFields(const remoteTarget&) {
    return json::Fields{
        json::Field("name", &remoteTarget::Name),
        json::Field("url", &remoteTarget::URL),
        json::Field("token", &remoteTarget::Token),
        json::Field("description", &remoteTarget::Description),
    };
}
using targetList = std::vector<remoteTarget>;

// What the other machine answers. Either id may be missing, and startOn chooses between them.
struct startedRun {
    std::string RunID, TaskID;
};
constexpr auto JsonFields(const startedRun&) {
    return json::Fields{json::Field("runId", &startedRun::RunID), json::Field("taskId", &startedRun::TaskID)};
}

// Reports a missing or unreadable file as an error, which loadRemoteTargets then treats as an
// empty list.
base::Result<targetList> readRemotes() {
    const auto path = TRY(config::RemotesFile.Path());
    return json::Read<targetList>(TRY(files::ReadRegular(path, mostBytes)));
}

// The usable ones, by name.
targetList loadRemoteTargets() {
    // A file that can't be read counts as no machines at all. One value of the wrong type has the
    // same effect on the whole list: with "url":7 in the second entry, the first one isn't offered
    // either.
    auto targets = readRemotes().value_or(targetList{});
    for (auto& target : targets) {
        target.Name = std::string(text::Trim(target.Name));
        target.URL = std::string(text::Trim(target.URL));
    }
    std::erase_if(targets, [](const remoteTarget& target) {
        return target.Name.empty() ||
               !(target.URL.starts_with("http://") || target.URL.starts_with("https://"));
    });
    // Stable, so entries of the same name keep the order of the file, and findTarget takes the
    // first of them.
    std::ranges::stable_sort(targets, {}, &remoteTarget::Name);
    return targets;
}

std::vector<std::string> namesOf(const targetList& targets) {
    std::vector<std::string> names;
    for (const auto& target : targets) names.push_back(target.Name);
    return names;
}

// The text for the model, made from the list as it is now. An empty list gives a text that says
// the tool can't be used and where the user sets it up.
std::string describe(const targetList& targets) {
    if (targets.empty())
        return "Start a task on another machine running Kovo Wenlo. No remote machines are configured, so this "
               "tool cannot be used right now: the user configures them in ~/.kovowenlo/remotes.json.";
    std::string said =
        "Start a task on another machine running Kovo Wenlo — a long build, a GPU job, a check that only makes "
        "sense there. The work runs over there and this returns its run id; it does not wait for the result. "
        "Configured machines:";
    // A machine without a description gets its name alone: "- a: fast", but "- b".
    for (const auto& target : targets)
        said += "\n- " + target.Name + (target.Description.empty() ? "" : ": " + target.Description);
    return std::string(text::Trim(said));
}

// Reads the file again, so a machine that was removed after the model saw the list is not called.
// Case and outer blanks don't matter: " Box " finds "box".
base::Result<remoteTarget> findTarget(const std::string& machine) {
    const auto targets = loadRemoteTargets();
    for (const auto& target : targets)
        if (text::EqualFold(target.Name, text::Trim(machine))) return target;
    // Without any machine, the message below would end in an empty list of names, so this case has
    // a text of its own.
    if (targets.empty())
        return base::Error(
            "no remote machines are configured; the user adds them in ~/.kovowenlo/remotes.json");
    return base::Error(fmt::format("no configured machine named {}; available: {}", text::Quote(machine),
                                   text::Join(namesOf(targets), ", ")));
}

// Builds the request that starts the task, or fails when sending the token along would expose it.
base::Result<net::ClientRequest> requestFor(const remoteTarget& target, const std::string& prompt) {
    net::ClientRequest request{
        .Method = "POST",
        .Url = target.URL + (target.URL.ends_with('/') ? "" : "/") + "api/v1/agent/trigger",
        .Headers = {{"Content-Type", "application/json"}},
        .Body = json::Write(json::Object{{"prompt", prompt}}),
    };
    // The rule below is about the token, so a machine without one may be called over plain http on
    // any host.
    if (target.Token.empty()) return request;
    const auto url = TRY(net::Url::Parse(request.Url), target.Name + " could not be reached");
    // On the local host the token does not cross the network, so plain http is accepted there.
    // This check must stay before the header is set.
    if (url.Scheme == "http" && !config::IsLocalHost(url.HostName()))
        return base::Error(
            target.Name +
            " was not called: its token would cross the network unencrypted; the user gives it an "
            "https address in ~/.kovowenlo/remotes.json");
    request.Headers.Set("Authorization", "Bearer " + target.Token);
    return request;
}

// The run's id; empty when the machine names none.
base::Result<std::string> startOn(base::Context& ctx, const remoteTarget& target, const std::string& prompt) {
    // A redirect that is followed drops the task, and the page it leads to would pass for success.
    const net::Client client{.Timeout = exchangeLimit, .Redirects = net::Redirects::Refuse};
    // The TRY passes on requestFor's own message, such as the one about the unencrypted token. A
    // failure of the exchange itself is reported below without its cause.
    const auto answer = client.Do(ctx, TRY(requestFor(target, prompt)));
    if (!answer) return base::Error(target.Name + " could not be reached");
    auto& response = **answer;
    // Any 2xx means started, 202 as well as 200. A redirect ends here too: a 302 is reported as
    // "refused the task (302 Found)".
    if (response.Status / 100 != 2)
        return base::Error(
            fmt::format("{} refused the task ({})", target.Name, net::StatusLine(response.Status)));
    const auto body = net::ReadAll(ctx, response, mostBytes).value_or("");  // it has started all the same
    // An empty body or one that isn't the expected JSON gives empty ids and no error, because an
    // error would read as a task that did not start and invite a second attempt.
    const auto run = json::Read<startedRun>(body).value_or(startedRun{});
    // runId goes first: an answer with "r1" and "t1" gives "r1", and one with only a taskId gives
    // "t1".
    return run.RunID.empty() ? run.TaskID : run.RunID;
}

// Not built on Described, which takes its texts when the tool is constructed. Here they are made
// on request, so a change to the list of machines shows without a new tool.
class remoteTriggerTool : public Tool, public ScopedClassifier, public AlwaysAsks {
public:
    std::string Name() const override { return "remote_trigger"; }
    std::string Description() const override { return describe(loadRemoteTargets()); }

    sdk::ToolFunction Schema() const override {
        // Loaded once for the description and the choices, so that both name the same machines
        // even if the file changes meanwhile.
        const auto targets = loadRemoteTargets();
        const auto names = namesOf(targets);
        return Function(
            Name(), describe(targets), {"machine", "prompt"},
            {
                {"machine",
                 schema::OneOf("Which configured machine to use: " + text::Join(names, ", "), names)},
                {"prompt", schema::String("The task for that machine, self-contained: it has none of this "
                                          "conversation's context.")},
            });
    }

    // Uses the name as the model gave it, without looking it up, so an unknown machine is still
    // classified and is refused later by Execute.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        const auto machine = OptionalString(arguments, "machine", "another machine");
        return {
            .Risk = Risk::Write,
            .Summary = "start a task on " + machine,
            .Warning = "Work starts on another machine, with that machine's own permissions.",
            .Scope = machine,
        };
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto machine = TRY(RequiredString(arguments, "machine"));
        // Sent on as written, outer blanks included; the other machine gets " Build. " and not
        // "Build.".
        const auto prompt = TRY(RequiredString(arguments, "prompt"));
        const auto target = TRY(findTarget(machine));
        const auto run = TRY(startOn(ctx, target, prompt));
        return ToolResult{.Content = fmt::format(
                              "Started the task on {}{}. It is running there; this conversation will not see "
                              "its output.",
                              target.Name, run.empty() ? "" : " (run " + run + ")")};
    }
};

}  // namespace

std::shared_ptr<Tool> NewRemoteTriggerTool() { return std::make_shared<remoteTriggerTool>(); }
// Counts the usable machines only: a file that lists nothing but an ftp address gives false.
bool HasRemoteMachines() { return !loadRemoteTargets().empty(); }

}  // namespace tools
