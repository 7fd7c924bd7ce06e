// A small listener of its own, on this computer only, by which other programs start automations:
// POST /hooks/ID with the secret as a bearer token, or POST /hooks/ID/SECRET.
#pragma once
#include <deque>

#include "desktop/ui/automations/scheduler.h"
#include "net/server/server.h"

namespace ui {

struct HooksStatus {
    std::string Address;
    bool Running = false;
    std::string Problem;  // why not
};
constexpr auto JsonFields(const HooksStatus&) {
    return json::Fields{
        json::Field("address", &HooksStatus::Address),
        json::Field("running", &HooksStatus::Running),
        json::Field("problem", &HooksStatus::Problem, json::WhenSet),
    };
}

struct WebhookOptions {
    std::string Address;  // empty: the usual one; "off": none
    std::function<base::Time()> Now = base::Time::Now;
    std::chrono::milliseconds Retry = std::chrono::minutes(1);  // while the port is taken
};

// Safe to use from several threads.
class Webhooks {
public:
    Webhooks(Scheduler& scheduler, WebhookOptions options);
    ~Webhooks() { Stop(); }

    void Start();
    void Stop();

    HooksStatus Status() const;
    std::string URLFor(const std::string& id) const;
    std::string CurlFor(const ScheduledTask& task) const;  // a command line that calls it

private:
    std::unique_ptr<net::Server> listen();
    void setProblem(std::string problem);
    void serve(net::Request& request, net::ResponseWriter& writer);
    base::Result<RunCause> admit(const net::Request& request, net::Headers& answer);
    base::Result<RunCause> triggerWithinRate(const std::string& id, RunCause cause, net::Headers& answer);

    Scheduler& scheduler;
    const WebhookOptions options;
    base::Context life;

    // Guarded by mu.
    mutable std::mutex mu;
    HooksStatus status;

    // Guarded by rateMu, which is taken before the scheduler's lock.
    std::mutex rateMu;
    std::map<std::string, std::deque<base::Time>> recent;  // the accepted calls of the last hour

    std::jthread listening;
};

}  // namespace ui
