#include "assistant/run/named_files.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

TEST(NamedFiles, AreFoundWhoeverIsToReadTheirNames) {
    const test::TemporaryHome home;
    for (const auto* name : {"prices.csv", "my notes.txt", "old/prices.csv", "old/a.py"})
        ASSERT_TRUE(files::WriteAtomic(home.File(name), "x"));
    const struct {
        const char* line;
        std::set<std::string> named;
    } cases[] = {
        {"python3 - <<EOF\nfor line in open(\"prices.csv\"): print(2 * 3, line)\nEOF", {"prices.csv"}},
        {"python3 -c 'open(\"my notes.txt\", \"w\")'", {"my notes.txt"}},
        {"find old -name '*.py' | xargs sed -i s/a/b/", {"old", "old/a.py"}},
        {"cd old && sort -o prices.csv a.py", {"old", "prices.csv", "old/prices.csv", "old/a.py"}},
        {"npm run format", {}},
    };
    for (const auto& [line, named] : cases) {
        std::set<std::string> found;
        for (const auto& path : FilesNamedBy({.Scope = line}, home.Path()))
            found.insert(path.substr(home.Path().size() + 1));
        EXPECT_EQ(found, named) << line;
    }
}

}  // namespace
}  // namespace assistant
