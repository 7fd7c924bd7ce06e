#include "desktop/ui/runs/setup/classifier.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "assistant/permissions/shell_commands.h"
#include "assistant/tools/shell/named_paths.h"
#include "base/text.h"
#include "desktop/ui/runs/setup/local_model.h"
#include "sdk/chat_failure.h"

namespace ui {
namespace {

using assistant::Risk;

constexpr std::chrono::seconds timeToAnswer{10};

constexpr auto instructions =
    "You classify one shell command. Answer with EXACTLY one word:\n"
    "READONLY - the command only reads: it cannot create, modify or delete any file, setting or state, and "
    "does not send data anywhere.\n"
    "MUTATING - the command changes or could change anything, however small, or you are not completely "
    "certain.\n"
    "Uncertainty IS mutation: when in any doubt, answer MUTATING. Never explain.";

// To ask about these costs a request and the wait for it, before a card that comes anyway.
constexpr std::string_view changing[] = {
    "apt",   "apt-get", "brew", "bun",    "cargo", "chmod",    "chown", "cmake", "cp",
    "ctest", "docker",  "go",   "gradle", "kill",  "ln",       "make",  "mkdir", "mv",
    "mvn",   "ninja",   "npm",  "npx",    "pip",   "pip3",     "pkill", "pnpm",  "pytest",
    "rm",    "rmdir",   "sudo", "tee",    "touch", "truncate", "yarn",
};

bool changesByItsName(std::string_view command) {
    constexpr std::string_view looking[] = {"go list", "go doc", "cargo tree"};
    return std::ranges::any_of(assistant::SplitShellCommands(command).Commands, [&](const auto& each) {
        const auto program = tools::ProgramOf(each);
        const auto looks = each.Words.size() > 1 ? fmt::format("{} {}", program, each.Words[1].Text) : "";
        return text::IsOneOf(program, changing) && !text::IsOneOf(looks, looking);
    });
}

class shellClassifier {
public:
    shellClassifier(std::string model, std::shared_ptr<assistant::ChatClient> client)
        : model(std::move(model)), client(std::move(client)) {}

    std::optional<Risk> Classify(base::Context& ctx, std::string_view written) {
        const std::string command(text::Trim(written));
        if (command.empty() || model.empty()) return std::nullopt;
        if (changesByItsName(command)) return Risk::Write;
        {
            std::lock_guard lock(mutex);
            if (const auto known = verdicts.find(command); known != verdicts.end()) return known->second;
        }
        const auto verdict = ask(ctx, command);
        std::lock_guard lock(mutex);
        return verdicts[command] = verdict;
    }

private:
    std::optional<Risk> ask(base::Context& ctx, const std::string& command) const {
        base::Context limited(ctx, timeToAnswer);
        sdk::ChatRequest request{
            .Model = model,
            .Messages = {{"system", instructions}, {"user", command}},
            .Options = json::Object{{"temperature", 0}, {"num_predict", 8}},
            .Think = sdk::ThinkValue(false),  // else the eight words go into its thoughts
        };
        auto said = AnswerText(limited, *client, request);
        if (!said && said.error().Is(sdk::ErrThinkingRefused)) {
            request.Think = {};
            said = AnswerText(limited, *client, request);
        }
        const auto answer = text::Upper(text::Trim(said.value_or("")));
        if (answer == "READONLY") return Risk::ReadOnly;
        if (answer == "MUTATING") return Risk::Write;
        return std::nullopt;
    }

    const std::string model;
    const std::shared_ptr<assistant::ChatClient> client;

    std::mutex mutex;
    std::map<std::string, std::optional<Risk>> verdicts;  // guarded by mutex; none: it could not tell
};

}  // namespace

assistant::ShellClassifier NewShellClassifier(std::string model,
                                              std::shared_ptr<assistant::ChatClient> client) {
    return std::bind_front(&shellClassifier::Classify,
                           std::make_shared<shellClassifier>(std::move(model), std::move(client)));
}

}  // namespace ui
