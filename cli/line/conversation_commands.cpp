/*
 * Carries out the lines of a conversation that begin with "/". runCommand splits a line into words
 * and picks a handler by the first; the handlers change session.Options, which the next message is
 * sent with, and report on the terminal. The value they return decides what becomes of text
 * collected before the command: Send passes it on as a message, if there is any, while Read leaves
 * it waiting. setSystemMessage and report also serve the loop that reads the lines.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/process/console.h"
#include "base/text.h"
#include "cli/engine/engine.h"
#include "cli/internal/filedata/filedata.h"
#include "cli/line/conversation.h"
#include "cli/line/models.h"
#include "sdk/options.h"

namespace cli {
namespace {

using words = std::vector<std::string_view>;  // the command's own first

// Needs `from` to be at most words.size(). For "/set parameter stop a b", from 3 with ", " gives
// "a, b".
std::string joined(const words& words, std::size_t from, std::string_view separator) {
    return text::Join({words.begin() + static_cast<std::ptrdiff_t>(from), words.end()}, separator);
}

next unknown(std::string_view command) {
    base::Print(stdout, "Unknown command '{}'. Type /? for help\n", command);
    return next::Send;
}

next help(const conversation& session, const words& words) {
    const auto about = words.size() > 1 ? words[1] : "";
    if (about.empty()) usage(session.Options.MultiModal);
    if (about == "set" || about == "/set") usageSet();
    if (about == "show" || about == "/show") usageShow();
    if (about == "shortcut" || about == "shortcuts") usageShortcuts();
    return next::Send;
}

// Forgets what was said but keeps the system message, which lives in options.System as well as in
// the list. Both /clear and /load begin this way.
void beginAnew(runOptions& options) {
    options.Messages.clear();
    if (!options.System.empty()) options.Messages.push_back({.Role = "system", .Content = options.System});
}

next clear(conversation& session) {
    beginAnew(session.Options);
    base::Print(stdout, "Cleared session context\n");
    return next::Read;
}

// ---- /set

// Settings that are one word.
constexpr struct {
    // The word is matched whole against the one after "/set". Where Says is empty, as for the
    // history settings, nothing is shown.
    std::string_view Word;
    void (*Set)(conversation&);
    std::string_view Says;
} switches[] = {
    {"quiet", [](conversation& s) { s.Options.Verbose = false; }, "Set 'quiet' mode.\n"},
    {"verbose", [](conversation& s) { s.Options.Verbose = true; }, "Set 'verbose' mode.\n"},
    {"noformat", [](conversation& s) { s.Options.Format.clear(); }, "Disabled format.\n"},
    {"wordwrap", [](conversation& s) { s.Options.WordWrap = true; }, "Set 'wordwrap' mode.\n"},
    {"nowordwrap", [](conversation& s) { s.Options.WordWrap = false; }, "Set 'nowordwrap' mode.\n"},
    {"history", [](conversation& s) { s.Reader.HistoryEnable(); }, ""},
    {"nohistory", [](conversation& s) { s.Reader.HistoryDisable(); }, ""},
};

void setThink(conversation& session, sdk::ThinkValue think) {
    session.Options.Think = std::move(think);
    // From now on /load passes this on to inferThinkingOption, so that the choice outlasts a
    // change of model.
    session.ThinkChosen = true;
    // A model that cannot think brings a warning here, before the caller confirms the setting. The
    // value stays set all the same.
    ensureThinkingSupport(session.Ctx, session.Options.Model);
}

next setParameter(conversation& session, const words& words) {
    // The command, "parameter", a name and at least one value make four words.
    if (words.size() < 4) {
        usageParameters();
        return next::Read;
    }
    const std::string name(words[2]);
    // Turns the words into values of the parameter's type: "0.7" becomes a number, "a b" for stop
    // a list of two strings. With "warm" for temperature it fails, and the value set earlier
    // stays.
    const auto values = sdk::FormatParams({{name, {words.begin() + 3, words.end()}}});
    if (!values) {
        base::Print(stdout, "Couldn't set parameter: {}\n", text::Quote(values.error().Text()));
        return next::Read;
    }
    base::Print(stdout, "Set parameter '{}' to '{}'\n", name, joined(words, 3, ", "));
    session.Options.Options[name] = values->at(name);
    return next::Send;
}

next setSystem(conversation& session, const words& words) {
    auto text = joined(words, 2, " ");
    // The opening quotes go before the end is looked at, so a lone """ opens a text and doesn't
    // close it as well. After `/set system """Be` Collected holds "Be" and a newline, and Open
    // sends the following lines to continueText until closing quotes come. Text closed on the same
    // line is set at once.
    if (text.starts_with(quotes)) {
        text.erase(0, quotes.size());
        if (!text.ends_with(quotes)) {
            session.Collected = text + "\n";
            session.Open = conversation::System;
            return next::Read;
        }
        text.resize(text.size() - quotes.size());
    }
    setSystemMessage(session, std::move(text));
    return next::Read;
}

next set(conversation& session, const words& words) {
    const auto word = words.size() > 1 ? words[1] : "";
    const auto value = words.size() > 2 ? words[2] : "";
    for (const auto& setting : switches) {
        if (setting.Word != word) continue;
        setting.Set(session);
        base::Print(stdout, "{}", setting.Says);
        return next::Send;
    }
    if (word == "parameter") return setParameter(session, words);
    // Without a text, "system" falls through to the help below.
    if (word == "system" && !value.empty()) return setSystem(session, words);
    if (word.empty() || word == "system") {
        usageSet();
    } else if (word == "think") {
        // "/set think" alone gives true, "/set think high" the string "high". The word isn't
        // checked here; a value that is refused shows up when a message is sent.
        setThink(session, value.empty() ? sdk::ThinkValue(true) : sdk::ThinkValue(std::string(value)));
        base::Print(stdout, "Set 'think' mode{}.\n", value.empty() ? "" : fmt::format(" to '{}'", value));
    } else if (word == "nothink") {
        setThink(session, false);
        base::Print(stdout, "Set 'nothink' mode.\n");
    } else if (word == "format" && value == "json") {
        session.Options.Format = value;
        base::Print(stdout, "Set format to '{}' mode.\n", value);
    } else if (word == "format") {
        base::Print(stdout, "Invalid or missing format. For 'json' mode use '/set format json'\n");
    } else {
        return unknown(fmt::format("/set {}", word));
    }
    return next::Send;
}

// ---- /show

std::string valueText(const json::Value& value) {
    // Strings are shown without quotes and lists by recursion, so that ["a","b"] becomes [a b].
    if (value.is_string()) return std::string(json::Text(&value));
    if (!value.is_array())
        return value.is_double() ? fmt::format("{}", value.get_double()) : json::Write(value);
    std::vector<std::string> elements;
    for (const auto& element : value.get_array()) elements.push_back(valueText(element));
    return "[" + text::Join(elements, " ") + "]";
}

void showParameters(const json::Object& parameters) {
    base::Print(
        stdout, "{}\n",
        parameters.empty() ? "No parameters were set in this session." : "Parameters set in this session:");
    for (const auto& [name, value] : parameters)
        base::Print(stdout, "  {:<30} {}\n", std::string_view(name), valueText(value));
    base::Print(stdout, "\n");
}

next show(const conversation& session, const words& words) {
    if (words.size() < 2) {
        usageShow();
        return next::Send;
    }
    // The model is asked for before the second word is looked at, so with no engine to answer,
    // "/show system" ends in an error too.
    const auto model = engineClient().Show(session.Ctx, {.Model = session.Options.Model});
    if (!model) {
        base::Print(stdout, "error: couldn't get model\n");
        report(model.error());
        return next::Send;
    }
    if (words[1] == "info")
        showInfo(*model, false, stderr);
    else if (words[1] == "parameters")
        showParameters(session.Options.Options);
    else if (words[1] != "system")
        return unknown(fmt::format("/show {}", words[1]));
    else if (session.Options.System.empty())
        base::Print(stdout, "No system message was set in this session.\n\n");
    else
        base::Print(stdout, "{}\n\n", session.Options.System);
    return next::Send;
}

// ---- /load

base::Result<> switchModel(conversation& session, std::string_view name) {
    // Changes the session step by step and may fail halfway, after the model was replaced and the
    // messages were dropped. The caller has to put the old options back.
    auto& options = session.Options;
    options.Model = name;
    beginAnew(options);
    base::Print(stdout, "Loading model '{}'\n", name);
    // Flushed so that the line is seen while the engine is still busy loading.
    std::fflush(stdout);
    const auto capabilities = TRY(engineClient().Show(session.Ctx, {.Model = options.Model})).Capabilities;
    options.Think = inferThinkingOption(capabilities, options, session.ThinkChosen);
    options.MultiModal = hasCapability(capabilities, "vision") || hasCapability(capabilities, "audio");
    return loadOrUnloadModel(session.Ctx, options);
}

next load(conversation& session, const words& words) {
    if (words.size() != 2) {
        base::Print(stdout, "Usage:\n  /load <modelname>\n");
        return next::Read;
    }
    // A full copy, messages included, because switchModel clears them before it knows whether the
    // model exists. When "/load x" fails, the conversation goes on with the old model and all that
    // was said.
    const auto before = session.Options;
    const auto loaded = switchModel(session, words[1]);
    if (loaded) return next::Read;
    session.Options = before;
    if (const auto* refused = loaded.error().As<sdk::StatusError>(); refused && refused->StatusCode == 404)
        base::Print(stdout, "Couldn't find model '{}'\n", words[1]);
    else
        report(loaded.error());
    return next::Read;
}

bool beginsWithFile(std::string_view line) {
    // Tells "/home/ada/cat.png what is this?" from a command: the path has to stand at the very
    // start of the line.
    const auto mentions = filedata::MentionsIn(line);
    return !mentions.empty() && mentions.front().Begin == 0;
}

}  // namespace

next runCommand(conversation& session, std::string_view line) {
    const auto words = text::Words(line);
    // Compares the whole first word, so "/clearance" is not "/clear". The line must hold at least
    // one word, which its leading "/" ensures. Known commands are tried first, even when pasted
    // text is waiting.
    const auto is = [&](std::string_view command) { return words.front() == command; };
    if (is("/list")) {
        const auto listed = ListEndpoint(session.Ctx, words.size() > 1 ? std::string(words[1]) : "");
        if (!listed) report(listed.error());
        return next::Send;
    }
    if (is("/load")) return load(session, words);
    if (is("/clear")) return clear(session);
    if (is("/set")) return set(session, words);
    if (is("/show")) return show(session, words);
    if (is("/help") || is("/?")) return help(session, words);
    if (is("/exit") || is("/bye")) return next::Leave;

    // The end of a text that was pasted, or a picture's path.
    if (!session.Collected.empty() || (session.Options.MultiModal && beginsWithFile(line))) {
        // A paste of "/five", "  six" and "/seven" leaves the first two in Collected, and "/seven"
        // arrives here as the line that Enter ends. It completes the text, which is then sent.
        session.Collected += line;
        return next::Send;
    }
    // Nothing is collected at this point, so the Send that unknown returns is dropped in favour of
    // Read.
    unknown(words.front());
    return next::Read;
}

void setSystemMessage(conversation& session, std::string text) {
    auto& messages = session.Options.Messages;
    // The list holds at most one system message, at its front, however often it is set in
    // mid-conversation. Options.System keeps a copy from which beginAnew restores it.
    std::erase_if(messages, [](const sdk::Message& message) { return message.Role == "system"; });
    messages.insert(messages.begin(), {.Role = "system", .Content = text});
    session.Options.System = std::move(text);
    // A text in triple quotes was gathered here; left in place, it would also be sent as a message
    // from the person.
    session.Collected.clear();
    base::Print(stdout, "Set system message.\n");
}

void report(const base::Error& error) {
    // Where handleCloudAuthorizationError returns true it has dealt with the error, and no further
    // line is printed.
    if (!handleCloudAuthorizationError(error)) base::Print(stdout, "error: {}\n", withStartHint(error).Text());
}

}  // namespace cli
