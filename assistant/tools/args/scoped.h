// For tools that name what a call is about in their Classification: a query, an address, a machine.
#pragma once
#include "assistant/tool.h"

namespace tools {

// "Allow for this session" covers this tool's calls of the same Scope, which must not depend on the folder.
class ScopedClassifier : public assistant::Classifier, public assistant::ScopedTool {
public:
    std::string ApprovalScope(const assistant::Arguments& arguments) const override {
        return Classify({}, arguments).Scope;
    }
};

}  // namespace tools
