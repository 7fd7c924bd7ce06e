// repl: evaluates JavaScript. It runs unasked, because a script reaches nothing outside its interpreter.
#include "assistant/tools/args/arguments.h"
#include "assistant/tools/service/service.h"
#include "base/text.h"
#include "base/text_forms.h"

namespace tools {
namespace {

// Counts bytes of the code, without "repl " and the ellipsis. Sixty letters fit; 59 letters and an
// "ü" make 61 bytes and are cut before the "ü".
constexpr std::size_t summaryBytes = 60;

// Scripts leave their variables in the interpreter for the next call, so the order of calls
// matters and two must not run at once.
class replTool : public Described, public Classifier, public NeverConcurrent {
public:
    explicit replTool(script::Options options)
        : Described(
              "repl",
              "Evaluate JavaScript in a persistent sandboxed interpreter (no filesystem, network, or process "
              "access). Variables persist across calls. console.log output and the final expression value are "
              "returned. Good for calculations, data transforms, and quick algorithm checks.",
              {"code"},
              {{"code", schema::String("JavaScript to evaluate. The last expression's value is the result.")}}),
          interpreter(std::move(options)) {}

    // Names no risk, so the default of Classification holds. Missing code still gives a summary,
    // and Execute is what refuses it.
    Classification Classify(const ToolContext&, const Arguments& arguments) const override {
        return {.Summary = "repl " + text::AbridgeBytes(OptionalString(arguments, "code"), summaryBytes)};
    }

    base::Result<ToolResult> Execute(base::Context& ctx, const ToolContext&,
                                     const Arguments& arguments) override {
        const auto code = TRY(RequiredString(arguments, "code"));
        auto output = TRY(interpreter.Evaluate(ctx, code));
        return ToolResult{.Content = std::move(output)};
    }

private:
    // Belongs to this tool alone and lives as long as it does, which is why two repl tools don't
    // see each other's variables.
    script::Interpreter interpreter;
};

}  // namespace

std::shared_ptr<Tool> NewReplTool(script::Options options) {
    return std::make_shared<replTool>(std::move(options));
}

}  // namespace tools
