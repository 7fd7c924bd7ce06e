// Whatever a run and a person have done side by side, undo loses nothing.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <set>

#include "assistant/run/checkpoints.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "testing/home.h"

namespace assistant {
namespace {

using Change = enum Classification::Change;

// A small folder in which files are written, moved, copied and deleted at random.
struct busyFolder {
    explicit busyFolder(unsigned seed) : dice(seed) {
        std::filesystem::create_directories(Path);
        for (int i = 0; i < 5; i++) step("first", {.Risk = Risk::Write}, nullptr);
    }

    std::map<std::string, std::string> Files() const {
        std::map<std::string, std::string> found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(Path)) {
            const auto name = std::filesystem::relative(entry.path(), Path).string();
            if (entry.is_regular_file() && !name.starts_with(".kovowenlo"))
                found[name] = files::Read(entry.path().string()).value();
        }
        return found;
    }
    // Null: the person does it.
    void Step(CheckpointStore* run) {
        const Change changes[] = {Change::Written, Change::Written, Change::Moved, Change::Moved,
                                  Change::Copied};
        const auto risk = roll(3) == 0 ? Risk::Destructive : Risk::Write;
        step(run ? "agent" : "person", {.Risk = risk, .Change = changes[roll(5)]}, run);
    }

    test::TemporaryHome Home;
    const std::string Path = Home.File("w");
    std::string Story;

private:
    std::size_t roll(std::size_t sides) { return dice() % sides; }
    std::string at(const std::string& name) const { return files::Join(Path, name); }
    bool isFree(const std::string& name) const {
        for (auto above = files::Folder(name); above != "."; above = files::Folder(above))
            if (files::Exists(at(std::string(above))) && !files::IsFolder(at(std::string(above)))) return false;
        return !files::Exists(at(name));
    }

    void step(const std::string& who, Classification call, CheckpointStore* run) {
        constexpr std::string_view names[] = {"a", "b", "c", "d/a", "d/b", "e/a", "e/f/b"},
                                   folders[] = {"d", "e", "g", "e/f", "d/h"};
        const bool folder = call.Change == Change::Moved && roll(2) == 0;
        const std::string from(folder ? folders[roll(5)] : names[roll(7)]),
            to(folder ? folders[roll(5)] : names[roll(7)]);
        const bool isFile = files::Exists(at(from)) && !files::IsFolder(at(from));
        std::function<void()> work;
        call.Paths = {from};
        if (call.Change == Change::Written && call.Risk == Risk::Destructive) {
            if (!isFile || !run) return;
            work = [&] { EXPECT_TRUE(files::Remove(at(from))); };
        } else if (call.Change == Change::Written) {
            if (!isFile && !isFree(from)) return;
            work = [&] { EXPECT_TRUE(files::WriteAtomic(at(from), fmt::format("{} {}", who, ++written))); };
        } else {
            const bool replaces =
                run && !folder && from != to && files::Exists(at(to)) && !files::IsFolder(at(to));
            if (!(folder ? files::IsFolder(at(from)) : isFile) || to.starts_with(from + "/")) return;
            if (!isFree(to) && !replaces) return;
            call.Paths = {from, to};
            if (call.Change == Change::Copied) {
                call.Paths = {to};
                call.Sources = {from};
            }
            work = [&] {
                EXPECT_TRUE(files::MakeFolders(std::string(files::Folder(at(to)))));
                if (call.Change == Change::Moved)
                    EXPECT_TRUE(files::Rename(at(from), at(to)));
                else
                    EXPECT_TRUE(files::Write(at(to), files::Read(at(from)).value()));
            };
        }
        Story += fmt::format("{}: {} {} {}\n", who, static_cast<int>(call.Change), String(call.Risk),
                             text::Join(call.Paths, " "));
        if (run) run->Record(call, Path);
        work();
        if (run) run->NoteResult(call, Path);
    }

    std::mt19937 dice;
    int written = 0;
};

TEST(Undo, GivesTheFolderBackAsItWas) {
    for (unsigned seed = 0; seed < 12; seed++) {
        busyFolder folder(seed);
        const auto before = folder.Files();
        CheckpointStore run(folder.Path);
        run.Begin("", "");
        for (int i = 0; i < 25; i++) folder.Step(&run);
        run.Finish();
        ASSERT_TRUE(run.Restore(run.List().at(0).ID, false));
        EXPECT_EQ(folder.Files(), before) << "seed " << seed << "\n" << folder.Story;
    }
}

TEST(Undo, LosesNothingThatAPersonHadInTheFolder) {
    for (unsigned seed = 100; seed < 112; seed++) {
        busyFolder folder(seed);
        CheckpointStore run(folder.Path);
        run.Begin("", "");
        for (int i = 0; i < 25; i++) folder.Step(i % 4 == 3 ? nullptr : &run);
        run.Finish();
        const auto before = folder.Files();
        ASSERT_TRUE(run.Restore(run.List().at(0).ID, false));
        std::set<std::string> left;
        for (const auto& [name, words] : folder.Files()) left.insert(words);
        for (const auto& [name, words] : before)
            EXPECT_TRUE(words.starts_with("agent") || left.contains(words))
                << words << ", seed " << seed << "\n"
                << folder.Story;
    }
}

}  // namespace
}  // namespace assistant
