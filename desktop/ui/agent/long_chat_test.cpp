// A chat that outgrows its model's window, again and again.
#include "assistant/truncate.h"
#include "desktop/ui/agent/test_window.h"

namespace ui {
namespace {

using namespace testing;

class LongChat : public test::AgentSocket {
protected:
    LongChat() {
        engine.Server.Answer("GET", "/api/experimental/serverless-status", 200, R"({"model_details":[
            {"name":"large","context_length":65536}, {"name":"small","context_length":32768}]})");
        engine.AnswerWith([this](const auto& chat, net::Request& request, net::ResponseWriter& writer) {
            answer(chat, request.Body, writer);
        });
    }

    // Refuses what a real model could not read, and sums up only what it is shown.
    void answer(const sdk::ChatRequest& chat, const std::string& body, net::ResponseWriter& writer) {
        if (assistant::ApproximateTokens(body) > (chat.Model == "small:cloud" ? 32'768 : 65'536)) {
            refused++;
            writer.Status(400);
            return writer.Write(R"({"error":"prompt is too long","kinds":["context_length"]})");
        }
        const bool summary = body.contains("Conversation to summarise");
        if (summary) summaries.push_back(messages);
        const bool known = body.contains("TULIP");
        const auto text = known ? "The password is TULIP." : "Nothing is known.";
        if (!summary) lastKnew = known;
        writer.Write(test::FrameLine({.Message = {"assistant", text}, .Done = true, .DoneReason = "stop"}));
    }

    void Say(const std::string& words, const std::string& model = "large:cloud") {
        messages++;
        const auto window = Converse({.Model = model, .Prompt = words + std::string(8'000, 'x')});
        EXPECT_THAT(window.Types(), AllOf(Contains("run_finished"), Not(Contains("error")))) << messages;
    }

    std::atomic<int> messages = 0, refused = 0;
    std::vector<int> summaries;  // the message with which each was asked for
    std::atomic<bool> lastKnew = false;
};

TEST_F(LongChat, GoesOnAndStillKnowsItsFirstWords) {
    Say("The password is TULIP. ");
    for (int i = 0; i < 50; i++) Say("More. ");
    EXPECT_TRUE(lastKnew);
    EXPECT_EQ(refused, 0);
    EXPECT_THAT(summaries, SizeIs(AllOf(Ge(2u), Le(10u))));
    EXPECT_EQ(std::set(summaries.begin(), summaries.end()).size(), summaries.size());

    const auto before = summaries.size();
    for (int i = 0; i < 3; i++) Say("With a smaller model. ", "small:cloud");
    EXPECT_TRUE(lastKnew);
    EXPECT_EQ(refused, 0);
    EXPECT_LE(summaries.size(), before + 2);
    EXPECT_EQ(std::ranges::count(desktop.Store.Chat("chat")->Messages, "user", &store::Message::Role), 54);
}

}  // namespace
}  // namespace ui
