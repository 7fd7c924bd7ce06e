// The tools with which the model sets up automations: runs that start later, unattended. The host keeps them.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "assistant/tool.h"
#include "base/time.h"

namespace tools {

struct CronRequest {
    std::string Name;      // may be empty
    std::string Prompt;    // what every run is sent
    std::string Trigger;   // "schedule", "webhook", "folder" or "manual"
    std::string Schedule;  // for the first of them: "@daily 06:30" and the other forms that cron_create offers
    std::string Context;   // "continue" or "fresh"
};

struct CronEntry {
    std::string ID;
    std::string Name;
    std::string Prompt;
    std::string Schedule;
    std::string Summary;  // when it runs, in words; may be empty
    std::string Mode;     // the permission mode of its runs; may be empty
    base::Time NextRun;   // zero: none is planned
    base::Time LastRun;
    std::string LastNote;  // how the last run ended; empty before the first
    bool Paused = false;
    bool Done = false;  // it was to run once, and has
    std::string Trigger;
    std::string Context;
    std::string WebhookURL;
    std::string WebhookCurl;  // a command line that calls it
    std::string Watch;        // the folder
};

// Called by several runs at once. The model reads the errors as they are.
class CronStore {
public:
    virtual ~CronStore() = default;
    // Checks the request, and binds the automation to the chat: its folder, model and permission mode.
    virtual base::Result<CronEntry> Create(const CronRequest& request) = 0;
    virtual std::string Mode() const = 0;  // the permission mode of those that are created now
    virtual base::Result<> Delete(const std::string& id) = 0;
    virtual std::vector<CronEntry> List() const = 0;  // the soonest first
};

std::shared_ptr<assistant::Tool> NewCronCreateTool(std::shared_ptr<CronStore> store);
std::shared_ptr<assistant::Tool> NewCronListTool(std::shared_ptr<CronStore> store);
std::shared_ptr<assistant::Tool> NewCronDeleteTool(std::shared_ptr<CronStore> store);

}  // namespace tools
