// What every browser and recipe tool stands on. An action goes through acting.h, an address through
// admission.h.
#pragma once
#include "assistant/tools/args/schema.h"
#include "assistant/tools/browser/core/chat.h"

namespace tools {

// Registered only through WithNotes. One that changes where or when others read is NeverConcurrent too, though
// it changes nothing on the page.
class BrowserTool : public Described, public Classifier, public AlwaysAsks {
public:
    BrowserTool(BrowserChat chat, std::string name, std::string description,
                std::vector<std::string> required = {}, const std::vector<Property>& properties = {})
        : Described(std::move(name), std::move(description), std::move(required), properties),
          Chat(std::move(chat)) {}

    // Whether the call is made again when the browser stopped during it. A press may have arrived before that,
    // and must not order twice.
    virtual bool Repeatable(const ToolContext& at, const Arguments& arguments) const {
        return Classify(at, arguments).Risk == Risk::ReadOnly;
    }

    // As in assistant::HoldsSecrets.
    virtual Arguments WithoutSecrets(const Arguments& arguments) const { return arguments; }

    const BrowserChat Chat;
};

// One that the person is not asked about, where no rule of theirs says so.
class UnaskedBrowserTool : public BrowserTool {
public:
    using BrowserTool::BrowserTool;
    bool RequiresApproval(const Arguments&) const override { return false; }
};

// The tool with the browser's notices in front of its answers, and with the way back from a crash.
std::shared_ptr<Tool> WithNotes(std::shared_ptr<BrowserTool> tool);

}  // namespace tools
