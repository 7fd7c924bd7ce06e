#include "assistant/ask_model.h"

#include <map>
#include <mutex>

#include "base/text.h"
#include "sdk/chat_failure.h"

namespace assistant {
namespace {

class asker {
public:
    asker(std::string model, std::shared_ptr<ChatClient> client)
        : model(std::move(model)), client(std::move(client)) {}

    std::optional<std::string> Ask(base::Context& ctx, const ModelQuestion& question) {
        if (model.empty()) return std::nullopt;
        const std::pair key(std::string(question.Task), question.Material);
        {
            std::lock_guard lock(mutex);
            if (const auto known = answers.find(key); known != answers.end()) return known->second;
        }
        const std::string answer(text::Trim(request(ctx, question).value_or("")));
        if (answer.empty()) return std::nullopt;  // not remembered: the next time it may get through
        std::lock_guard lock(mutex);
        return answers[key] = answer;
    }

private:
    base::Result<std::string> request(base::Context& ctx, const ModelQuestion& question) const {
        base::Context limited(ctx, question.Patience);
        sdk::ChatRequest request{
            .Model = model,
            .Messages = {{"system", std::string(question.Task)}, {"user", question.Material}},
            .Options = json::Object{{"temperature", 0}, {"num_predict", question.MostTokens}},
            .Think = sdk::ThinkValue(false),  // else the few words go into its thoughts
        };
        const auto answer = AnswerText(limited, *client, request);
        if (answer || !answer.error().Is(sdk::ErrThinkingRefused)) return answer;
        request.Think = {};
        return AnswerText(limited, *client, request);
    }

    const std::string model;
    const std::shared_ptr<ChatClient> client;

    std::mutex mutex;
    std::map<std::pair<std::string, std::string>, std::string> answers;  // guarded by mutex
};

}  // namespace

AskModel NewAskModel(std::string model, std::shared_ptr<ChatClient> client) {
    return std::bind_front(&asker::Ask, std::make_shared<asker>(std::move(model), std::move(client)));
}

std::optional<std::string> AskNobody(base::Context&, const ModelQuestion&) { return std::nullopt; }

}  // namespace assistant
