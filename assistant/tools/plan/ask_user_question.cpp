// ask_user_question: puts a few questions to the person in the middle of a run.
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/plan/plan.h"
#include "base/text.h"

namespace tools {
namespace {

// Counts questions that were kept, not entries read, so an unusable entry takes up no place. With
// six good entries the first four are asked and the last two are dropped without an error.
constexpr std::size_t mostQuestions = 4;

// Models also give a choice as {"label": …, "description": …}.
std::vector<std::string> readOptions(const Arguments& fields) {
    auto options = OptionalStringSlice(fields, "options");
    const auto* list = fields.if_contains("options");
    if (!options.empty() || !list || !list->is_array()) return options;
    for (const auto& element : list->get_array()) {
        const auto* option = element.if_object();
        const auto label = option ? TrimmedString(*option, "label") : "";
        const auto more = option ? TrimmedString(*option, "description") : "";
        // {"label": "SQLite", "description": "no server"} becomes "SQLite — no server". An element
        // that is not an object has an empty label here, so it is left out, as is a description
        // without a label.
        if (!label.empty()) options.push_back(more.empty() ? label : label + " — " + more);
    }
    return options;
}

Question readQuestion(const Arguments& fields) {
    return {.Question = OptionalString(fields, "question"),
            .Header = OptionalString(fields, "header"),
            .Options = readOptions(fields)};
}

// A non-empty `questions` array wins over the single form, even when none of its entries is
// usable. The result is then empty, which Execute turns into an error.
std::vector<Question> readQuestions(const Arguments& arguments) {
    const auto* list = arguments.if_contains("questions");
    if (!list || !list->is_array() || list->get_array().empty()) {
        auto single = readQuestion(arguments);
        if (single.Question.empty()) return {};
        // The trimmed text becomes a string of its own before the assignment, so the source is not
        // overwritten while it is still being read.
        single.Question = std::string(text::Trim(single.Question));
        return {single};
    }
    std::vector<Question> questions;
    for (const auto& element : list->get_array()) {
        const auto* fields = element.if_object();
        if (!fields || questions.size() == mostQuestions) continue;
        auto question = readQuestion(*fields);
        // The schema offers `multi_select`, while Question's own JSON form says `multiSelect`;
        // either spelling turns it on.
        question.MultiSelect = OptionalBool(*fields, "multi_select") || OptionalBool(*fields, "multiSelect");
        if (!question.Question.empty()) questions.push_back(std::move(question));
    }
    return questions;
}

// Pairs questions and answers by index. For two questions and the one answer {"a", "b"}, the first
// gets "A: a; b" and the second the skipped text.
std::string report(const std::vector<Question>& questions, const std::vector<Answer>& answers) {
    std::vector<std::string> lines;
    bool answered = false;
    for (std::size_t i = 0; i < questions.size(); i++) {
        std::string said;
        // The bounds check must come first, since the asker may return fewer answers than
        // questions. A blank answer ends up empty and counts as skipped too.
        if (i < answers.size() && !answers[i].Skipped) said = text::Trim(text::Join(answers[i].Selected, "; "));
        answered |= !said.empty();
        if (said.empty()) said = "(skipped — proceed on your best judgement and say which assumption you made)";
        lines.push_back("Q: " + questions[i].Question + "\nA: " + said);
    }
    // One real answer is enough for the full list; with none, a single sentence replaces the
    // repeated skipped lines.
    if (answered) return text::Join(lines, "\n");
    return "The user did not answer. Proceed with your best judgement and say which assumption you made.";
}

// Neither `questions` nor `question` is marked as required, because either will do; Execute checks
// that one of them is there.
std::vector<Property> parameters() {
    const auto question = schema::Object(
        "", {"question"},
        {
            {"question", schema::String("The question, in full.")},
            {"header", schema::String("A short label, e.g. \"Database\".")},
            {"options",
             schema::Array("Two to four concrete choices. Omit for an open question.", schema::String())},
            {"multi_select", schema::Boolean("Allow choosing several options.")},
        });
    return {
        {"questions", schema::Array("1-4 questions to put to the user together.", question)},
        {"question", schema::String("A single question, as an alternative to `questions`.")},
        {"header", schema::String("A short label for the single question.")},
        {"options", schema::Array("Choices for the single question.", schema::String())},
    };
}

class askTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit askTool(std::shared_ptr<Asker> asker)
        : Described(
              "ask_user_question",
              "Ask the user 1-4 focused questions when a decision is genuinely ambiguous and the choice would "
              "change what you build. Offer concrete options when you can; set multi_select when several may "
              "apply. The user can always answer in their own words or skip. Do not use this for things you "
              "can determine by reading the project.",
              {}, parameters()),
          asker(std::move(asker)) {}

    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "ask: " + OptionalString(arguments, "question")};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto questions = readQuestions(arguments);
        // Checked before the asker, so a call without a question is an error even in a session
        // that can't ask.
        if (questions.empty()) return base::Error("provide `questions` (1-4 entries) or a single `question`");
        // A plain result, not an error: the model is told to choose for itself and carry on.
        if (!asker)
            return ToolResult{
                .Content =
                    "This session cannot ask the user questions. Choose the most reasonable option, "
                    "state the assumption you made, and continue."};
        // A failed wait leaves here as an error, so report sees only what the asker returned,
        // skipped questions included.
        const auto answers = TRY(asker->AskUser(ctx, questions));
        return ToolResult{.Content = report(questions, answers)};
    }

private:
    // May be null for the tool's whole life, as it is set only in the constructor.
    const std::shared_ptr<Asker> asker;
};

}  // namespace

std::shared_ptr<Tool> NewAskUserQuestionTool(std::shared_ptr<Asker> asker) {
    return std::make_shared<askTool>(std::move(asker));
}

}  // namespace tools
