#include "assistant/tool_batch.h"

#include <gtest/gtest.h>

namespace assistant {
namespace {

using namespace std::chrono_literals;

TEST(ToolBatch, AllWaitsEndTogether) {
    ToolBatch batch;
    const auto start = ToolBatch::Clock::now();
    EXPECT_EQ(batch.Wait(5s, 280s, start), 5s);
    EXPECT_EQ(batch.Wait(400s, 280s, start + 100s), 180s);
    EXPECT_EQ(batch.Wait(400s, 900s, start + 300s), 0s);
}

TEST(ToolBatch, ACallOutsideARunIsAlone) {
    base::Context ctx;
    EXPECT_EQ(ToolBatchFrom(ctx)->Use("sleep"), 0);
    EXPECT_EQ(ToolBatchFrom(ctx)->Use("sleep"), 0);
    EXPECT_EQ(ToolBatchFrom(ctx)->Wait(400s, 280s), 280s);
}

}  // namespace
}  // namespace assistant
