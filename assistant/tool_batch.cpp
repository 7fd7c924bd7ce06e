#include "assistant/tool_batch.h"

#include <algorithm>

namespace assistant {

int ToolBatch::Use(const std::string& key) {
    std::lock_guard lock(mutex);
    return uses[key]++;
}

ToolBatch::Clock::duration ToolBatch::Wait(Clock::duration want, Clock::duration most, Clock::time_point now) {
    std::lock_guard lock(mutex);
    if (!waitEnd) waitEnd = now + most;
    return std::max(std::min({want, most, *waitEnd - now}), Clock::duration::zero());
}

void ToolBatch::NoteSecret(const std::string& text) {
    std::lock_guard lock(mutex);
    secrets.push_back(text);
}

std::vector<std::string> ToolBatch::Secrets() const {
    std::lock_guard lock(mutex);
    return secrets;
}

bool ToolBatch::Offered(std::string_view tool) const {
    return std::ranges::find(offered, tool) != offered.end();
}

void ToolBatch::Reveal(const std::vector<std::string>& tools) const {
    if (reveal) reveal(tools);
}

void WithToolBatch(base::Context& ctx, std::shared_ptr<ToolBatch> batch) { ctx.Set(std::move(batch)); }

std::shared_ptr<ToolBatch> ToolBatchFrom(const base::Context& ctx) {
    const auto* batch = ctx.Get<std::shared_ptr<ToolBatch>>();
    return batch ? *batch : std::make_shared<ToolBatch>();
}

}  // namespace assistant
