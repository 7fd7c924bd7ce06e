#include "assistant/ask_model.h"

#include <gtest/gtest.h>

#include "sdk/chat_failure.h"
#include "testing/model.h"

namespace assistant {
namespace {

const auto model = [] { return std::make_shared<test::Model>(); };

TEST(AskModel, RemembersWhatWasAnsweredAndNoFailure) {
    base::Context ctx;
    const auto engine = model();
    engine->FailAfter("A DOG", base::Error("the connection broke"));
    engine->AnswerWith(" \n");
    engine->AnswerWith(" A dog\n");
    engine->AnswerWith("A cat");
    const auto ask = NewAskModel("large", engine);
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(ask(ctx, {.Task = "Which animal?", .Material = "Woof"}), std::nullopt);
    EXPECT_EQ(ask(ctx, {.Task = "Which animal?", .Material = "Woof"}), "A dog");
    EXPECT_EQ(ask(ctx, {.Task = "Which animal?", .Material = "Woof"}), "A dog");
    EXPECT_EQ(ask(ctx, {.Task = "Which animal?", .Material = "Meow"}), "A cat");
    EXPECT_EQ(engine->Requests().size(), 4);
}

TEST(AskModel, LetsAModelThinkThatMust) {
    base::Context ctx;
    const auto engine = model();
    engine->FailAfter("", sdk::ErrThinkingRefused);
    engine->AnswerWith("A dog");
    EXPECT_EQ(NewAskModel("large", engine)(ctx, {.Task = "Which animal?", .Material = "Woof"}), "A dog");
}

TEST(AskModel, WaitsNoLongerThanItSays) {
    base::Context ctx;
    const auto engine = model();
    engine->FallSilentAfter("A");
    const ModelQuestion question{
        .Task = "Which animal?", .Material = "Woof", .Patience = std::chrono::seconds(0)};
    EXPECT_EQ(NewAskModel("large", engine)(ctx, question), std::nullopt);
}

}  // namespace
}  // namespace assistant
