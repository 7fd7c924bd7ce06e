// Asks the person about what a folder's own files would loosen (assistant/settings/consent.h).
#pragma once
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "assistant/permissions/approvals.h"
#include "assistant/settings/consent.h"

namespace ui {

struct ConsentQuestion {
    std::string ChatID;
    std::string Workspace;
    std::vector<assistant::FolderEntry> Waiting;
};

struct ConsentAnswer {
    std::vector<assistant::FolderEntry> Agreed;
    std::optional<base::Error> NotRecorded;  // it was for good, but holds for this run only
};

// Remembers what each chat has declined, or allowed for its session. Safe to use from several threads.
class FolderConsent {
public:
    assistant::Consent AgreedIn(const std::string& chatID, const std::string& workspace);
    // Straight to the person, past the gate: no mode, rule, hook or grant answers for them.
    ConsentAnswer Ask(base::Context& ctx, assistant::ApprovalPrompter& person, ConsentQuestion question);

private:
    using consents = std::map<std::pair<std::string, std::string>, assistant::Consent>;  // by chat and folder

    std::mutex mutex;
    consents declined, agreed;
};

}  // namespace ui
