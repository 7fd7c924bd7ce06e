#include "desktop/ui/runs/setup/classifier.h"

#include <map>
#include <mutex>

#include "base/text.h"
#include "desktop/ui/runs/setup/local_model.h"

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

class shellClassifier {
public:
    shellClassifier(std::string model, std::shared_ptr<assistant::ChatClient> client)
        : model(std::move(model)), client(std::move(client)) {}

    std::optional<Risk> Classify(base::Context& ctx, std::string_view written) {
        const std::string command(text::Trim(written));
        if (command.empty() || model.empty()) return std::nullopt;
        if (const auto known = recall(command)) return known;
        const auto verdict = ask(ctx, command);
        std::lock_guard lock(mutex);
        if (verdict) verdicts[command] = *verdict;
        return verdict;
    }

private:
    std::optional<Risk> recall(const std::string& command) {
        std::lock_guard lock(mutex);
        const auto found = verdicts.find(command);
        return found == verdicts.end() ? std::nullopt : std::optional(found->second);
    }

    std::optional<Risk> ask(base::Context& ctx, const std::string& command) const {
        base::Context limited(ctx, timeToAnswer);
        const sdk::ChatRequest request{
            .Model = model,
            .Messages = {{"system", instructions}, {"user", command}},
            .Options = json::Object{{"temperature", 0}, {"num_predict", 8}},
        };
        const auto answer = text::Upper(text::Trim(AnswerText(limited, *client, request).value_or("")));
        if (answer == "READONLY") return Risk::ReadOnly;
        if (answer == "MUTATING") return Risk::Write;
        return std::nullopt;
    }

    const std::string model;
    const std::shared_ptr<assistant::ChatClient> client;

    std::mutex mutex;
    std::map<std::string, Risk> verdicts;  // guarded by mutex
};

}  // namespace

assistant::ShellClassifier NewShellClassifier(std::string model,
                                              std::shared_ptr<assistant::ChatClient> client) {
    return std::bind_front(&shellClassifier::Classify,
                           std::make_shared<shellClassifier>(std::move(model), std::move(client)));
}

}  // namespace ui
