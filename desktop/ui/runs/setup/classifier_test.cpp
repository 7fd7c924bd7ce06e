#include "desktop/ui/runs/setup/classifier.h"

#include <gtest/gtest.h>

#include "testing/model.h"

namespace ui {
namespace {

using assistant::Risk;

TEST(ShellClassifier, TakesAndRemembersOnlyAPlainVerdict) {
    const std::pair<std::string, std::optional<Risk>> cases[] = {
        {" readOnly\n", Risk::ReadOnly},
        {"MUTATING", Risk::Write},
        {"READONLY.", {}},
        {"READ ONLY", {}},
    };
    base::Context ctx;
    for (const auto& [answer, verdict] : cases) {
        const auto model = std::make_shared<test::Model>();
        model->AnswerWith(answer);
        const auto classify = NewShellClassifier(assistant::NewAskModel("large", model));
        EXPECT_EQ(classify(ctx, " tool --check "), verdict) << answer;
        EXPECT_EQ(classify(ctx, "tool --check"), verdict) << answer;
        EXPECT_EQ(model->Requests().size(), 1) << answer;
    }
}

TEST(ShellClassifier, AsksNothingWhereTheProgramTells) {
    base::Context ctx;
    const auto model = std::make_shared<test::Model>();
    for (const auto* command :
         {"mkdir a", "cd web && npm test", "X=1 /usr/bin/make", "go vet", "go list; go get x"})
        EXPECT_EQ(NewShellClassifier(assistant::NewAskModel("large", model))(ctx, command), Risk::Write)
            << command;
    EXPECT_EQ(model->Requests().size(), 0);
    // The first is the way into a Word document that `read` names.
    for (const auto* command :
         {"unzip -p a.docx word/document.xml", "go list ./...", "go doc fmt", "cd api && cargo tree"}) {
        model->AnswerWith("READONLY");
        EXPECT_EQ(NewShellClassifier(assistant::NewAskModel("large", model))(ctx, command), Risk::ReadOnly)
            << command;
    }
}

TEST(ShellClassifier, HasNoVerdictWithoutAWholeAnswer) {
    base::Context ctx;
    const auto model = std::make_shared<test::Model>();
    model->FailAfter("READONLY", base::Error("the connection broke"));
    EXPECT_FALSE(NewShellClassifier(assistant::NewAskModel("large", model))(ctx, "tool"));
    EXPECT_FALSE(NewShellClassifier(assistant::NewAskModel("large", model))(ctx, " "));
    EXPECT_FALSE(NewShellClassifier(assistant::NewAskModel("", model))(ctx, "tool"));
    EXPECT_EQ(model->Requests().size(), 1);
}

}  // namespace
}  // namespace ui
