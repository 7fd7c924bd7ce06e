// The files that match a pattern at one moment, and how two such moments differ.
#pragma once
#include <map>
#include <string>

#include "base/context.h"
#include "base/time.h"

namespace tools {

struct FileStamp {
    std::uint64_t Size = 0;
    base::Time Modified;

    bool operator==(const FileStamp&) const = default;
};
using Snapshot = std::map<std::string, FileStamp>;  // by the path from the working folder

// An element "**" stands for any number of folders, and follows no link. What can't be read is passed over.
base::Result<Snapshot> SnapshotPattern(base::Context& ctx, const std::string& workingDir,
                                       std::string_view pattern);

// "created: a, b; modified: c". Empty: nothing differs.
std::string DescribeSnapshotDiff(const Snapshot& before, const Snapshot& after);

}  // namespace tools
