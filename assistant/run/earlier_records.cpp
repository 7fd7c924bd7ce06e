// Earlier versions noted of each step what a file held before it, and what the run left there.
#include "assistant/run/checkpoint_paths.h"
#include "assistant/run/file_states.h"
#include "base/files/files.h"

namespace assistant::checkpoint {
namespace {

// AfterSHA is a bare hash with no copy named beside it, so what a step left can be recognised by
// it but not rebuilt from it.
struct earlierStep {
    CheckpointFile Before;
    std::string AfterSHA, FromOutside, NewFolder;
    bool TooLarge = false, ByCommand = false;
};
constexpr auto JsonFields(const earlierStep&) {
    return json::Fields{
        json::Embed(&earlierStep::Before),
        json::Field("afterSha", &earlierStep::AfterSHA),
        json::Field("fromOutside", &earlierStep::FromOutside),
        json::Field("newFolder", &earlierStep::NewFolder),
        json::Field("tooLarge", &earlierStep::TooLarge),
        json::Field("byCommand", &earlierStep::ByCommand),
    };
}

struct earlierRecord {
    Checkpoint Head;
    std::vector<earlierStep> Files;
};
constexpr auto JsonFields(const earlierRecord&) {
    return json::Fields{
        json::Field("files", &earlierRecord::Files),
        json::Embed(&earlierRecord::Head),
    };
}

// One old step becomes several states in order of time: new folders, what was there before, what
// was left. HistoryOf reads `out` from its end, so this order carries meaning.
void addStates(const std::string& workspace, earlierStep step, std::vector<CheckpointFile>& out) {
    const auto stateNow = [&](const std::string& path) { return StateOf(files::Join(workspace, path)).SHA; };
    const auto path = step.Before.Path;
    // NewFolder counts just by its length. With path `a/b/c.txt` and NewFolder `a`, `end` is 1 and
    // then 3, giving `a` and `a/b`, first absent and then made. An empty NewFolder skips the loop.
    for (auto end = step.NewFolder.size(); end > 0 && end < path.size(); end = path.find('/', end + 1)) {
        out.push_back({.Path = path.substr(0, end)});
        out.push_back({.Path = path.substr(0, end), .SHA = stateNow(path.substr(0, end)), .By = left_by::Tool});
    }
    if (step.TooLarge) step.Before.SHA = "too large";
    CheckpointFile after{.Path = path, .SHA = step.AfterSHA, .By = left_by::Tool};
    std::swap(after.MovedFrom, step.Before.MovedFrom);
    std::swap(after.CopiedFrom, step.Before.CopiedFrom);
    if (after.MovedFrom.empty()) {
        // Unless that is what the step before had left, others have written it.
        auto place = path;
        // HistoryOf rewrites the path it is given, hence the copy.
        const auto known = HistoryOf(out, place, out.size());
        if (known.empty() || out[known[0]].SHA != step.Before.SHA) out.push_back(step.Before);
    }
    if (step.ByCommand) after.By = left_by::Unknown;
    // Must come before the next line: stateNow looks inside the workspace, where a path from
    // outside can't be found.
    if (!after.CopiedFrom.empty()) after.SHA = stateNow(after.CopiedFrom);
    if (!step.FromOutside.empty()) after.CopiedFrom = step.FromOutside;
    out.push_back(std::move(after));
}

}  // namespace

base::Result<Checkpoint> ReadRecord(const std::string& workspace, const std::string& folder) {
    // A record in the new form that can be read but not parsed is an error; the old file isn't
    // tried then.
    if (const auto record = ReadFrom(folder, RecordName)) return json::Read<Checkpoint>(*record);
    auto earlier = TRY(json::Read<earlierRecord>(TRY(ReadFrom(folder, "checkpoint.json"))));
    earlier.Head.Files.clear();
    // In order, since addStates looks back at what it has added.
    for (auto& step : earlier.Files) addStates(workspace, std::move(step), earlier.Head.Files);
    return std::move(earlier.Head);
}

}  // namespace assistant::checkpoint
