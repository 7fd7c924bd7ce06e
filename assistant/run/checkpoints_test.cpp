#include "assistant/run/checkpoints.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "assistant/run/file_states.h"
#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"
#include "testing/full_disk.h"
#include "testing/home.h"

namespace assistant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Checkpoints : public testing::Test {
protected:
    Checkpoints() { EXPECT_TRUE(files::MakeFolders(workspace)); }
    std::string file(std::string_view name) const { return files::Join(workspace, name); }
    void write(std::string_view name, std::string_view text, mode_t mode = 0644) {
        ASSERT_TRUE(files::WriteAtomic(file(name), text, {.Mode = mode}));
    }
    std::string read(std::string_view name) const { return files::Read(file(name)).value_or("(missing)"); }
    void link(std::string_view name, const std::string& target) {
        ASSERT_EQ(::symlink(target.c_str(), file(name).c_str()), 0);
    }
    // As a tool does it.
    void change(const std::string& name, std::string_view text) {
        const Classification call{.Risk = Risk::Write, .Paths = {name}};
        store.Record(call, workspace);
        write(name, text);
        store.NoteResult(call, workspace);
    }
    void transfer(const Classification& call, const std::string& to, const std::function<void()>& doIt) {
        store.Record(call, workspace);
        ASSERT_TRUE(files::MakeFolders(std::string(files::Folder(file(to)))));
        doIt();
        store.NoteResult(call, workspace);
    }
    void move(const std::string& from, const std::string& to) {
        transfer({.Risk = Risk::Write, .Paths = {from, to}, .Change = Classification::Change::Moved}, to,
                 [&] { ASSERT_TRUE(files::Rename(file(from), file(to))); });
    }
    void copy(const std::string& from, const std::string& to) {
        transfer(
            {.Risk = Risk::Write, .Paths = {to}, .Sources = {from}, .Change = Classification::Change::Copied},
            to, [&] { write(to, read(from)); });
    }
    void remove(const std::string& name) {
        const Classification call{.Risk = Risk::Destructive, .Paths = {name}};
        store.Record(call, workspace);
        ASSERT_TRUE(files::Remove(file(name)));
        store.NoteResult(call, workspace);
    }
    void setDate(std::string_view name, std::int64_t seconds) {
        const timespec dates[2] = {{.tv_sec = seconds, .tv_nsec = 5}, {.tv_sec = seconds, .tv_nsec = 5}};
        ASSERT_EQ(::utimensat(AT_FDCWD, file(name).c_str(), dates, 0), 0);
    }
    base::Time date(std::string_view name) const { return files::Stat(file(name))->Modified; }
    // Everything that a person sees in the folder.
    std::string all() const {
        base::Context ctx;
        return base::Run(ctx, {.Arguments = {"sh", "-c",
                                             "find . -name .kovowenlo -prune -o -mindepth 1 -print | sort"},
                               .Folder = workspace})
            .value()
            .Output;
    }
    void plant(const std::string& id, std::string_view files = R"({"path": "x"})") {
        write(".kovowenlo/checkpoints/" + id + "/checkpoint.json",
              fmt::format(R"({{"id": "{}", "files": [{}]}})", id, files));
    }
    std::string restore(bool force = false) {
        auto all = store.List();
        // Not those of this function itself, outside of a run.
        std::erase_if(all, [](const Checkpoint& each) { return each.Prompt.starts_with("undo of "); });
        const auto done = store.Restore(all.at(0).ID, force);
        if (!done) return done.error().Text();
        auto told = fmt::format("restored {}; deleted {}; skipped {}", text::Join(done->Restored, " "),
                                text::Join(done->Deleted, " "), text::Join(done->Skipped, " "));
        if (!done->NotKept.empty()) told += "; not kept " + text::Join(done->NotKept, " ");
        if (!done->Failed.empty()) told += "; failed " + text::Join(done->Failed, " ");
        if (!done->Partly.empty()) told += "; partly " + text::Join(done->Partly, " ");
        if (!done->Stayed.empty()) told += "; stayed " + text::Join(done->Stayed, " ");
        return told;
    }

    test::TemporaryHome home;
    const std::string workspace = home.File("w");
    CheckpointStore store{workspace};
};

TEST_F(Checkpoints, UndoWhatARunChanged) {
    write("a.txt", "old");
    write("bin/run", "script", 0755);
    link("alias", "a.txt");
    const auto written = files::Stat(file("a.txt"))->Modified.Text();
    store.Begin("run-1", " " + std::string(198, 'p') + "ä");
    change("a.txt", "first");
    change("alias", "second");
    change("new/b.txt", "made");
    const Classification removal{.Risk = Risk::Destructive, .Paths = {"run"}};
    store.Record(removal, file("bin"));
    ASSERT_TRUE(files::RemoveAll(file("bin")));
    store.NoteResult(removal, file("bin"));
    store.Finish();

    const auto kept = store.List().at(0);
    EXPECT_THAT(kept.ID, testing::MatchesRegex(kept.Created.Utc().Format("%Y%m%d-%H%M%S") + "\\.[0-9]{3}"));
    EXPECT_EQ(kept.Prompt, std::string(198, 'p'));
    EXPECT_EQ(json::Write(kept.Files.at(0)),
              R"({"path":"a.txt","sha":"cba06b5736faf67e54b07b561eae9439",)"
              R"("stored":"cba06b5736faf67e54b07b561eae9439.kept","mode":420,"modified":")" +
                  written + "\"}");
    EXPECT_EQ(json::Write(kept.Files.at(1)),
              fmt::format(R"({{"path":"a.txt","sha":"{}","mode":420,"modified":"{}","by":"tool"}})",
                          checkpoint::HashBytes("first"), kept.Files.at(1).Modified->Text()));
    EXPECT_EQ(files::Stat(file(".kovowenlo/checkpoints/" + kept.ID + "/" + kept.Files[0].Stored))->Mode, 0600u);

    ASSERT_EQ(::chmod(file("a.txt").c_str(), 0640), 0);
    EXPECT_EQ(restore(), "restored a.txt bin/run; deleted new/b.txt; skipped ");
    EXPECT_EQ(read("a.txt"), "old");
    EXPECT_EQ(files::Stat(file("a.txt"))->Mode, 0640u);
    EXPECT_EQ(files::Stat(file("bin/run"))->Mode, 0755u);
    EXPECT_EQ(read("new/b.txt"), "(missing)");
    EXPECT_EQ(store.Restore("x", false).error().Text(), "no checkpoint \"x\"");
}

// A film of 12 MB was once removed by "undo that", and was nowhere.
TEST_F(Checkpoints, PutBackWhatWasMovedWhateverItsSize) {
    const std::string film(9 << 20, 'f');
    write("film.mp4", film);
    write("letter.txt", "long ago");
    write("old/a.txt", "a");
    write("old/b.txt", "b");
    setDate("film.mp4", 1'000'000'000);
    const auto before = all();
    store.Begin("run-1", "tidy up");
    move("film.mp4", "films/2020/film.mp4");
    move("letter.txt", "letters/1.txt");
    change("letters/1.txt", "rewritten");
    move("letters/1.txt", "letters/2.txt");
    change("old/a.txt", "changed in its old place");
    move("old", "archive");
    change("archive/b.txt", "changed in its new place");
    store.Finish();
    // What was moved has no copy, which would take as long as the film is.
    EXPECT_EQ(files::List(file(".kovowenlo/checkpoints/" + store.List().at(0).ID))->size(), 4u);

    EXPECT_EQ(restore(), "restored film.mp4 letter.txt old/a.txt old old/b.txt; deleted ; skipped ");
    EXPECT_EQ(all(), before);
    EXPECT_TRUE(read("film.mp4") == film);
    EXPECT_EQ(date("film.mp4"), base::Time::Unix(1'000'000'000, 5));
    EXPECT_EQ(read("letter.txt") + read("old/a.txt") + read("old/b.txt"), "long agoab");
    EXPECT_EQ(restore(), "restored ; deleted ; skipped ");
    EXPECT_EQ(all(), before);
}

TEST_F(Checkpoints, NeverRemoveTheLastCopy) {
    const std::string film(9 << 20, 'f');
    write("film", film);
    write("photo", "p");
    write("song", "s");
    write("taken", "old");
    store.Begin("", "");
    copy("film", "films/film");
    remove("film");
    copy("photo", "photos/photo");
    copy("song", "songs/song");
    move("taken", "moved");
    store.Finish();
    write("song", "the person's");
    write("taken", "the person's");

    EXPECT_EQ(restore(true),
              "restored film; deleted photos/photo; skipped ; not kept songs/song; stayed moved");
    EXPECT_TRUE(read("film") == film);
    EXPECT_EQ(read("photo") + read("songs/song") + read("moved"), "psold");
    EXPECT_EQ(read("song") + read("taken"), "the person'sthe person's");
    EXPECT_EQ(all(), "./film\n./moved\n./photo\n./song\n./songs\n./songs/song\n./taken\n");
}

// A download, say. Not on the list, "undo that" would mean the turn before.
TEST_F(Checkpoints, TakeBackWhatWasCopiedFromElsewhere) {
    write("../download", "new");
    write("a", "old");
    store.Begin("", "");
    copy("../download", "a");
    copy("../download", "made/b");
    store.Finish();
    EXPECT_EQ(restore(), "restored a; deleted made/b; skipped ");
    EXPECT_EQ(read("a") + read("../download"), "oldnew");
    EXPECT_EQ(all(), "./a\n");
}

// "Move the invoice from my downloads to here": copied, and then deleted there by a command.
TEST_F(Checkpoints, KeepWhatWasCopiedFromElsewhereAndIsGoneThere) {
    write("../download", "the only invoice");
    write("../logo", "new");
    write("logo", "old");
    store.Begin("", "");
    copy("../download", "invoice");
    copy("../logo", "logo");
    const Classification mistaken{.Risk = Risk::Write,
                                  .Paths = {"notes"},
                                  .Sources = {"../nowhere"},
                                  .Change = Classification::Change::Copied};
    store.Record(mistaken, workspace);
    store.NoteResult(mistaken, workspace, false);
    change("notes", "written after all");
    ASSERT_TRUE(files::Remove(file("../download")) && files::Remove(file("../logo")));
    store.Finish();
    store.Begin("", "undo");
    EXPECT_EQ(restore(), "restored logo; deleted notes; skipped ; not kept invoice");
    EXPECT_EQ(read("invoice") + read("logo"), "the only invoiceold");
    store.Finish();
    EXPECT_EQ(restore(), "restored notes logo; deleted ; skipped ");
    EXPECT_EQ(read("logo"), "new");
}

// "Move the invoice from my downloads to here, and note that it is paid."
TEST_F(Checkpoints, PutBackWhatWasCopiedFromElsewhereAndThenChanged) {
    for (const auto* name : {"../invoice", "../receipt", "../template"}) write(name, "as it came");
    store.Begin("", "");
    for (const auto* name : {"invoice", "receipt"}) {
        copy(fmt::format("../{}", name), name);
        ASSERT_TRUE(files::Remove(file(fmt::format("../{}", name))));
    }
    copy("../template", "letter");
    change("invoice", "paid");
    change("invoice", "paid today");
    remove("receipt");
    change("letter", "Dear Sir");
    store.Finish();
    store.Begin("", "undo");
    EXPECT_EQ(restore(), "restored ; deleted letter; skipped ; not kept invoice receipt");
    EXPECT_EQ(read("invoice") + ", " + read("receipt"), "as it came, as it came");
    store.Finish();
    restore();
    EXPECT_EQ(read("invoice") + ", " + read("letter"), "paid today, Dear Sir");
}

// Looked at by one command, and laid out by another, which doesn't name it.
TEST_F(Checkpoints, TakeBackWhatWasCopiedFromElsewhereAndChangedByACommand) {
    const Classification look{.Risk = Risk::Write, .Paths = {"data"}, .PathsOnlyTighten = true};
    const Classification format{.Risk = Risk::Write, .PathsOnlyTighten = true};
    write("../data", "as it came");
    store.Begin("", "");
    copy("../data", "data");
    setDate("data", 1000);
    store.Record(look, workspace);
    store.NoteResult(look, workspace);
    store.Record(format, workspace);
    write("data", "laid out");
    store.NoteResult(format, workspace);
    store.Finish();
    EXPECT_EQ(restore(), "restored ; deleted data; skipped ");
}

// Its own steps are taken back without a record of what was there.
TEST_F(Checkpoints, ARunThatTakesBackItsCopyFromElsewhereKeepsTheOnlyOne) {
    write("../logo", "the only new one");
    write("../photo", "new");
    for (const auto* name : {"logo", "photo"}) write(name, "old");
    store.Begin("", "");
    copy("../logo", "logo");
    copy("../photo", "photo");
    ASSERT_TRUE(files::Remove(file("../logo")));
    const auto done = store.Restore(store.List().at(0).ID, false).value();
    EXPECT_EQ(read("logo") + read("photo"), "oldold");
    ASSERT_THAT(done.Copies, ElementsAre(testing::Key("logo")));
    store.Finish();
    EXPECT_EQ(read(done.Copies.at(0).second), "the only new one");
}

TEST_F(Checkpoints, WhatWasMadeAndThenMovedIsNotToldAsPutBack) {
    store.Begin("", "");
    change("draft", "x");
    move("draft", "notes/draft");
    store.Finish();
    EXPECT_EQ(restore(), "restored ; deleted draft; skipped ");
    EXPECT_EQ(all(), "");
}

// They knew no moves: what was moved there was "created", and had no copy from its old place.
TEST_F(Checkpoints, OfEarlierVersionsRemoveNoLargeFile) {
    const std::string film(9 << 20, 'f');
    write("films/film", film);
    write("letters/letter", "l");
    plant("20260102-150405.250",
          fmt::format(
              R"({{"path": "films/film", "afterSha": "{}"}}, {{"path": "letters/letter", "afterSha": "{}"}})",
              checkpoint::HashBytes(film), checkpoint::HashBytes("l")));
    for (const bool force : {false, true}) {
        EXPECT_THAT(restore(force), testing::EndsWith("; skipped ; not kept films/film"));
        EXPECT_TRUE(read("films/film") == film);
    }
    EXPECT_EQ(all(), "./films\n./films/film\n./letters\n");
}

TEST_F(Checkpoints, OfEarlierVersionsAreUndone) {
    const auto hash = [](std::string_view text) { return checkpoint::HashBytes(text); };
    write("a", "second");
    write("b", "agent, formatted");
    write("new/c", "made");
    write("films/film", std::string(9 << 20, 'f'));
    write("photo", "p");
    write("photos/photo", "p");
    write("large", "agent");
    plant("20260102-150405.250",
          fmt::format(R"({{"path": "a", "stored": "a.txt", "mode": 384, "sha": "{}", "afterSha": "{}"}},)"
                      R"({{"path": "a", "stored": "b.txt", "sha": "{}", "afterSha": "{}"}},)"
                      R"({{"path": "b", "stored": "a.txt", "sha": "{}", "afterSha": "{}", "byCommand": true}},)"
                      R"({{"path": "new/c", "afterSha": "{}", "newFolder": "new"}},)"
                      R"({{"path": "gone", "stored": "a.txt", "mode": 384, "sha": "{}"}},)"
                      R"({{"path": "films/film", "movedFrom": "film", "newFolder": "films"}},)"
                      R"({{"path": "photos/photo", "copiedFrom": "photo", "newFolder": "photos"}},)"
                      R"({{"path": "large", "tooLarge": true, "afterSha": ""}})",
                      hash("old"), hash("first"), hash("the person's"), hash("second"), hash("old"),
                      hash("agent, formatted"), hash("made"), hash("old")));
    write(".kovowenlo/checkpoints/20260102-150405.250/a.txt", "old");
    write(".kovowenlo/checkpoints/20260102-150405.250/b.txt", "the person's");
    EXPECT_EQ(restore(), "restored b gone film; deleted new/c photos/photo; skipped large; partly a");
    EXPECT_EQ(read("a") + ", " + read("b") + ", " + read("gone"), "the person's, old, old");
    EXPECT_EQ(all(), "./a\n./b\n./film\n./gone\n./large\n./photo\n");
}

// "grep -rn" would find old lines in them, and a formatter spoil them.
TEST_F(Checkpoints, AreLeftAloneByWhatWorksOnTheWholeProject) {
    const std::string binary("\0\t\xff\xfe e\r\n \n\n", 11), text = "die \"Größe\"\tist 1  \r\n";
    write("a", text);
    write("b", binary);
    store.Begin("", "");
    change("a", "new");
    change("b", "new");
    const Classification command{.Risk = Risk::Write, .PathsOnlyTighten = true};
    store.Record(command, workspace);
    base::Context ctx;
    const auto found =
        base::Run(ctx, {.Arguments = {"sh", "-c",
                                      "grep -rnaE 'e|ö|Gr' .kovowenlo;"
                                      "find . -type f -exec sed -i 's/\t/    /g; s/[[:alpha:]]/x/g;"
                                      " s/[[:space:]]*$//; $s/$/\\n/' {} +"},
                        .Folder = workspace});
    EXPECT_EQ(found->Output, "");
    EXPECT_EQ(read("a"), "xxx\n");
    store.NoteResult(command, workspace);
    store.Finish();
    EXPECT_EQ(restore(), "restored a b; deleted ; skipped ");
    EXPECT_EQ(read("a"), text);
    EXPECT_EQ(read("b"), binary);
}

TEST_F(Checkpoints, UndoWhatCommandsMadeOfTheirFiles) {
    const Classification format{.Risk = Risk::Write, .PathsOnlyTighten = true};  // names no file
    write("a", "old");
    write("b", "old");
    store.Begin("r", "");
    change("a", "new");
    change("b", "new");
    write("b", "new, and the person's");
    for (const auto* name : {"new", "newer"}) {
        change("a", name);
        store.Record(format, workspace);
        store.Record(format, workspace);  // of a helper at the same time
        write("a", std::string(name) + ", formatted");
        write("b", "new, and the person's, formatted");
        store.NoteResult(format, workspace);
        write("a", std::string(name) + ", formatted twice");
        store.NoteResult(format, workspace);
    }
    store.Finish();
    EXPECT_EQ(restore(), "restored a; deleted ; skipped ; partly b");
    EXPECT_EQ(read("a") + read("b"), "oldnew, and the person's");
}

TEST_F(Checkpoints, GiveBackAFolderThatACommandRemoved) {
    write("drafts/letter", "the person's");
    write("drafts/old/letter", "the person's, too");
    ASSERT_TRUE(files::MakeFolders(file("drafts/empty")));
    for (int i = 0; i < 300; i++) write(fmt::format("parts/{}", i), "x");
    const auto before = all();
    store.Begin("r", "");
    const auto remove = [&](const std::string& name) {
        const Classification call{
            .Risk = Risk::Destructive, .Scope = "rm -r " + name, .PathsOnlyTighten = true};
        store.Record(call, workspace);
        ASSERT_TRUE(files::RemoveAll(file(name == "draft*" ? "drafts" : name)));
        store.NoteResult(call, workspace);
    };
    remove("draft*");
    EXPECT_EQ(restore(), "restored drafts/empty drafts/letter drafts/old/letter; deleted ; skipped ");
    EXPECT_EQ(all(), before);
    EXPECT_EQ(read("drafts/old/letter"), "the person's, too");
    store.Begin("r", "");
    remove("parts");
    EXPECT_EQ(restore(), "restored ; deleted ; skipped ; not kept parts");
}

// A colleague's work stays. What git has thrown away comes back, be it the person's.
TEST_F(Checkpoints, TellWhatGitBroughtFromWhatItDiscarded) {
    base::Context ctx;
    std::string in;  // the folder of the repository
    const auto shell = [&](const std::string& line) {
        (void)base::Run(ctx, {.Arguments = {"sh", "-c", line}, .Folder = file(in)}).value();
    };
    constexpr std::pair<const char*, bool> commands[] = {
        {"git commit -qam mine; git merge -q theirs", true},
        {"git commit -qam mine; git rebase -q theirs", true},
        {"git commit -qam mine; git merge -q clash", true},  // with conflicts, to be settled
        {"git commit -qam mine; git checkout -q theirs", true},
        {"git reset -q --hard theirs", true},
        {"git checkout -q -b new; echo laid out >> a; git commit -qam 'merge the lists'", false},
        {"git checkout -q .", false},
        {"git stash -q", false},
        {"git reset -q --hard HEAD; echo tested >> a", false},
    };
    for (const auto* place : {"project", ""}) {
        in = place;
        const auto a = files::Join(in, "a");
        write(a, "1\n2\n3\n4\n5\n");
        shell(
            "git init -q -b main; git config user.name a; git config user.email a@a; git add a; git commit -qm "
            "a;"
            "git checkout -q -b theirs; echo theirs >> a; git commit -qam b;"
            "git checkout -q -b clash main; sed -i s/1/one/ a; git commit -qam c");
        for (const auto& [command, brings] : commands) {
            shell("git merge --abort; git reset -q --hard; git checkout -q -B work main");
            write(a, "1\n2, the person's\n3\n4\n5\n");
            const auto before = read(a);
            const Classification call{.Risk = Risk::Destructive, .Scope = command, .PathsOnlyTighten = true};
            store.Begin("r", "");
            change(a, "0\n2, the person's\n3\n4\n5\n");
            store.Record(call, workspace);
            shell(command);
            store.NoteResult(call, workspace);
            store.Finish();
            const auto after = read(a);
            EXPECT_EQ(restore(),
                      brings ? "restored ; deleted ; skipped " + a : "restored " + a + "; deleted ; skipped ")
                << command;
            EXPECT_EQ(read(a), brings ? after : before) << command;
        }
    }
}

TEST_F(Checkpoints, UndoWhatTheSecondCommandMadeOfACopiedFile) {
    const Classification command{.Risk = Risk::Write, .PathsOnlyTighten = true};
    write("a", "old");
    store.Begin("r", "");
    change("a", "new");
    copy("a", "b");
    setDate("a", 1);
    for (const auto* text : {"new", "formatted"}) {
        store.Record(command, workspace);
        if (read("a") != text) write("a", text);
        store.NoteResult(command, workspace);
    }
    store.Finish();
    EXPECT_EQ(restore(), "restored a; deleted b; skipped ");
    EXPECT_EQ(read("a"), "old");
}

// Tests may run for minutes.
TEST_F(Checkpoints, KeepWhatThePersonSavedWhileACommandRan) {
    const Classification tests{.Risk = Risk::Write, .PathsOnlyTighten = true};
    for (const bool inOwnTurn : {true, false}) {
        write("a.txt", "old");
        store.Begin("r", "");
        change("a.txt", "new");
        change("b.txt", "new");
        store.Record(tests, workspace);
        write("a.txt", "the person's");
        store.NoteResult(tests, workspace);
        const auto id = store.List().at(0).ID;
        if (!inOwnTurn) store.Begin("undo", "");
        const auto done = store.Restore(id, false).value();
        EXPECT_EQ(read("a.txt"), "old");
        store.Finish();
        ASSERT_THAT(done.Copies, ElementsAre(testing::Key("a.txt")));
        EXPECT_EQ(read(done.Copies.at(0).second), "the person's");
    }
}

TEST_F(Checkpoints, AnUndoOfACopyOverAnotherFileCanBeUndone) {
    write("a", "one");
    write("b", "two");
    store.Begin("", "");
    copy("a", "b");
    store.Begin("", "undo");
    EXPECT_TRUE(store.Restore(store.List().at(0).ID, false));
    EXPECT_EQ(read("b"), "two");
    store.Finish();
    EXPECT_EQ(restore(), "restored b; deleted ; skipped ");
    EXPECT_EQ(read("b"), "one");
}

// Before a command that names the file, and again while it runs.
TEST_F(Checkpoints, KeepWhatThePersonSavedTwice) {
    const Classification build{.Risk = Risk::Write, .Paths = {"a"}, .PathsOnlyTighten = true};
    write("a", "old");
    store.Begin("r", "");
    change("a", "new");
    write("a", "the person's");
    store.Record(build, workspace);
    write("a", "the person's, and more");
    store.NoteResult(build, workspace);
    const auto done = store.Restore(store.List().at(0).ID, false).value();
    EXPECT_EQ(read("a"), "the person's");
    ASSERT_THAT(done.Copies, ElementsAre(testing::Key("a")));
    EXPECT_EQ(read(done.Copies.at(0).second), "the person's, and more");
}

// A helper's command may outlive the turn.
TEST_F(Checkpoints, ACommandOfTheTurnBeforeEndsInPeace) {
    const Classification format{.Risk = Risk::Write, .PathsOnlyTighten = true};
    write("a", "old");
    store.Begin("r", "");
    store.Record(format, workspace);
    store.Begin("next", "");
    store.NoteResult(format, workspace);
    change("a", "new");
    store.Record(format, workspace);
    write("a", "formatted");
    store.NoteResult(format, workspace);
    store.Finish();
    EXPECT_EQ(restore(), "restored a; deleted ; skipped ");
}

TEST_F(Checkpoints, NameWhatTheyCouldNotCopy) {
    write("a", "old");
    write("b", "old");
    store.Begin("", "");
    {
        const test::FullDisk full;
        remove("a");
    }
    change("b", "new");
    store.Finish();
    EXPECT_EQ(restore(), "restored b; deleted ; skipped ; not kept a");
}

// What a link or a command has put where the run had been.
TEST_F(Checkpoints, NeverTakeAnothersFileForTheirOwn) {
    const std::string film(9 << 20, 'f');
    write("first/film", film);
    write("draft", "the person's");
    write("letter", "old");
    write("video", film);
    setDate("draft", 1'000'000'000);
    store.Begin("", "");
    copy("first/film", "second/film");
    change("notes", "by the run");
    change("letter", "by the run");
    const Classification command{.Risk = Risk::Write, .Paths = {"draft", "notes"}, .PathsOnlyTighten = true};
    store.Record(command, workspace);
    ASSERT_TRUE(files::Rename(file("draft"), file("notes")));
    store.NoteResult(command, workspace);
    store.Finish();
    ASSERT_TRUE(files::RemoveAll(file("first")));
    link("first", "second");
    ASSERT_TRUE(files::Remove(file("letter")));
    link("letter", "video");

    EXPECT_EQ(restore(), "restored draft; deleted ; skipped letter; not kept second/film");
    store.Begin("", "");
    EXPECT_EQ(restore(true), "restored letter; deleted ; skipped ; not kept second/film");
    EXPECT_TRUE(read("second/film") == film);
    EXPECT_TRUE(read("video") == film);
}

TEST_F(Checkpoints, RemoveNothingThatAFullDiskCannotKeep) {
    store.Begin("", "");
    change("made", "agent");
    store.Finish();
    write("made", "the person's");
    store.Begin("second", "");
    change("b", "agent");
    {
        const test::FullDisk full;
        const auto done = store.Restore(store.List().at(1).ID, true).value();
        EXPECT_THAT(done.Failed, ElementsAre("made"));
        EXPECT_THAT(done.Failure, testing::HasSubstr("copied"));
        EXPECT_FALSE(store.CheckKeeps());
        store.Finish();
    }
    EXPECT_EQ(read("made"), "the person's");
    EXPECT_EQ(store.List().at(0).RunID, "second");  // can be undone all the same
}

TEST_F(Checkpoints, LeaveWhatThePersonHasArrangedAnew) {
    write("film", "f");
    write("photos/1", "one");
    store.Begin("", "");
    move("film", "films/film");
    move("photos", "archive");
    store.Finish();
    ASSERT_TRUE(files::Rename(file("films/film"), file("film")));
    link("films/film", "../film");
    ASSERT_TRUE(files::Rename(file("archive"), file("2020")));
    write("archive/letter", "the person's");

    const auto before = all();
    EXPECT_EQ(restore(true), "restored ; deleted ; skipped archive; stayed films/film");
    EXPECT_EQ(all(), before);
    EXPECT_EQ(read("film"), "f");
}

TEST_F(Checkpoints, MakeALinkAgain) {
    write("releases/5/page", "original");
    write("video", std::string(9 << 20, 'v'));
    write("draft", "d");
    const std::pair<std::string, std::string> links[] = {{"current", "releases/5"},
                                                         {"latest", "releases/5/page"},
                                                         {"film", "video"},
                                                         {"outside", "/usr"},
                                                         {"broken", "nowhere"}};
    for (const auto& [name, target] : links) link(name, target);
    store.Begin("first", "");
    for (const auto* name : {"current", "latest", "outside", "broken"}) remove(name);
    change("latest", "by the run");
    move("draft", "film");
    store.Finish();

    store.Begin("undo", "");
    EXPECT_EQ(restore(), "restored current latest outside broken film draft; deleted ; skipped ");
    store.Finish();
    for (const auto& [name, target] : links)
        EXPECT_EQ(std::filesystem::read_symlink(file(name)).string(), target) << name;

    // And "no, do it after all": what the link leads to stays as it is.
    EXPECT_EQ(restore(), "restored film latest; deleted broken outside current; skipped ");
    EXPECT_EQ(read("latest") + read("releases/5/page"), "by the runoriginal");
}

// "Undo that", and then "no, do it after all".
TEST_F(Checkpoints, AnUndoCanBeUndone) {
    const std::string film(9 << 20, 'f');
    write("film", film);
    write("text", "old");
    write("gone", "once");
    setDate("gone", 1'000'000'000);
    store.Begin("first", "");
    move("film", "films/film");
    change("text", "new");
    change("made", "by the run");
    remove("gone");
    store.Finish();
    store.Begin("undo", "");
    const auto first = store.List().at(0);
    ASSERT_EQ(first.RunID, "first");
    ASSERT_TRUE(store.Restore(first.ID, false));
    store.Finish();
    EXPECT_EQ(all(), "./film\n./gone\n./text\n");
    EXPECT_EQ(date("gone"), base::Time::Unix(1'000'000'000, 5));

    EXPECT_EQ(restore(), "restored made text films/film films; deleted gone; skipped ");
    EXPECT_TRUE(read("films/film") == film);
    EXPECT_EQ(read("text") + read("made"), "newby the run");
    EXPECT_EQ(read("gone"), "(missing)");
}

// "Undo that", "no, do it after all", "no, undo it": what the second brings back is not in the way of the
// third.
TEST_F(Checkpoints, GiveTheOriginalBackAfterEveryOtherUndo) {
    write("letter", "original");
    const std::function<void()> stories[] = {
        [&] { change("new/notes", "by the run"); },
        [&] {
            change("letter", "draft");
            move("letter", "old/letter");
            change("letter", "by the run");
        },
    };
    for (const auto& story : stories) {
        const auto before = all() + read("letter");
        store.Begin("", "");
        story();
        store.Finish();
        const auto after = all() + read("letter");
        for (const bool undone : {true, false, true, false, true}) {
            store.Begin("", "");
            restore();
            store.Finish();
            EXPECT_EQ(all() + read("letter"), undone ? before : after);
        }
    }
}

// Two tasks and a person in one folder.
TEST_F(Checkpoints, LeaveWhatOthersWroteWhileTheRunWentOn) {
    write("notes", "old");
    write("after", "old");
    write("formatted", "old");
    store.Begin("", "");
    change("notes", "first");
    write("notes", "first, and the person's");
    change("notes", "second");
    change("after", "agent");
    write("after", "agent, and the person's");
    change("formatted", "agent");
    const Classification command{
        .Risk = Risk::Write, .Paths = {"formatted", "after"}, .PathsOnlyTighten = true};
    store.Record(command, workspace);
    write("formatted", "agent, by a command that names it");
    store.NoteResult(command, workspace);
    store.Finish();
    EXPECT_EQ(restore(), "restored formatted; deleted ; skipped after; partly notes");
    EXPECT_EQ(read("notes"), "first, and the person's");
    EXPECT_EQ(read("after"), "agent, and the person's");
    EXPECT_EQ(read("formatted"), "old");
}

TEST_F(Checkpoints, AreNotMadeInAFolderThatIsGone) {
    store.Begin("", "");
    ASSERT_TRUE(files::Rename(workspace, home.File("renamed")));
    store.Record({.Risk = Risk::Write, .Paths = {"a"}}, workspace);
    store.Finish();
    EXPECT_FALSE(files::Exists(workspace));
}

// Else "git add -A" would commit them, with what the person has just taken out of a file.
TEST_F(Checkpoints, GitDoesNotSeeTheCopies) {
    base::Context ctx;
    const auto git = [&](const std::string& line) {
        return base::Run(ctx, {.Arguments = {"sh", "-c", "git " + line}, .Folder = workspace}).value().Output;
    };
    write("a.txt", "secret");
    git("init -q");
    store.Begin("run-1", "");
    change("a.txt", "none");
    EXPECT_EQ(git("status --porcelain -uall"), "?? a.txt\n");
    store.Finish();
    EXPECT_EQ(git("add -A && git ls-files"), "a.txt\n");
    EXPECT_EQ(restore(), "restored a.txt; deleted ; skipped ");
}

TEST_F(Checkpoints, LeaveWhatWasChangedSinceUnlessForced) {
    write("edited", "old");
    write("deleted", "old");
    write("large", std::string((8 << 20) + 1, 'x'));
    store.Begin("", "");
    for (const auto* name : {"edited", "created", "large"}) change(name, "agent");
    store.Record({.Risk = Risk::Write, .Paths = {"deleted"}}, workspace);
    ASSERT_TRUE(files::Remove(file("deleted")));
    store.Finish();
    for (const auto* name : {"edited", "created", "deleted"}) write(name, "person");

    EXPECT_EQ(restore(), "restored ; deleted ; skipped edited created deleted; not kept large");
    EXPECT_EQ(read("deleted"), "person");
    EXPECT_EQ(restore(true), "restored edited deleted; deleted created; skipped ; not kept large");
    EXPECT_EQ(read("large"), "agent");
}

TEST_F(Checkpoints, KeepNothingOfWhatTheyCannotUndo) {
    write("plain", "x");
    write("../outside", "x");
    link("out", home.File("outside"));
    link("loop", "loop");
    ASSERT_EQ(::mkfifo(file("pipe").c_str(), 0600), 0);
    store.Record({.Risk = Risk::Write, .Paths = {"plain"}}, workspace);  // no run is open
    store.Begin("", "");
    const auto touch = [&](const Classification& call) {
        store.Record(call, workspace);
        store.NoteResult(call, workspace);
    };
    touch({.Paths = {"plain"}});
    store.Finish();
    EXPECT_FALSE(files::Exists(file(".kovowenlo")));
    store.Begin("", "");
    for (const auto* path :
         {"../outside", "out", ".", "..dots", ".kovowenlo/checkpoints/x", "loop", "pipe", "plain/x"})
        touch({.Risk = Risk::Write, .Paths = {path}});
    touch({.Risk = Risk::Write, .Paths = {"plain"}, .Scope = "wc plain > /dev/null", .PathsOnlyTighten = true});
    store.Finish();
    EXPECT_THAT(store.List().at(0).Files, IsEmpty());
    EXPECT_FALSE(NewCheckpointStore(" "));
}

TEST_F(Checkpoints, OfRunsAtTheSameMomentStayApart) {
    {
        std::vector<std::jthread> runs;
        for (int i = 0; i < 8; i++)
            runs.emplace_back([&, i] {
                CheckpointStore own(workspace);
                own.Begin("", "");
                own.Record({.Risk = Risk::Write, .Paths = {std::to_string(i)}}, workspace);
                own.Finish();
            });
    }
    EXPECT_EQ(store.List().size(), 8u);
}

// "Try it, and undo it if the tests fail." Without this one, the newest in the list would be the turn before.
TEST_F(Checkpoints, TheRunThatGoesOnCanUndoItsOwn) {
    write("a", "old");
    store.Begin("before", "");
    change("a", "good");
    store.Finish();
    store.Begin("now", "");
    EXPECT_EQ(store.List().size(), 1u);
    change("a", "bad");
    change("b", "made");
    ASSERT_EQ(store.List().at(0).RunID, "now");
    EXPECT_THAT(store.Targets(store.List()[0].ID), ElementsAre(file("a"), file("b")));
    EXPECT_EQ(restore(), "restored a; deleted b; skipped ");
    EXPECT_EQ(read("a"), "good");

    change("a", "second try");
    write("a", "the person's");
    EXPECT_EQ(restore(), "restored ; deleted ; skipped a");
    change("a", "third try");
    store.Finish();
    EXPECT_EQ(restore(), "restored ; deleted ; skipped ; partly a");
    EXPECT_EQ(read("a"), "the person's");
    EXPECT_EQ(restore(true), "restored a; deleted ; skipped ");
    EXPECT_EQ(read("a"), "good");
}

TEST_F(Checkpoints, OutliveARunThatIsKilled) {
    write("a", "old");
    {
        const auto child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            store.Begin("killed", "");
            store.Record({.Risk = Risk::Write, .Paths = {"a"}}, workspace);
            (void)files::WriteAtomic(file("a"), "half");
            ::raise(SIGKILL);
        }
        ASSERT_EQ(::waitpid(child, nullptr, 0), child);
    }
    CheckpointStore other(workspace);
    other.Begin("", "");
    other.Record({.Risk = Risk::Write, .Paths = {"b"}}, workspace);
    ASSERT_EQ(store.List().size(), 1u);  // the other run goes on
    EXPECT_EQ(store.List()[0].RunID, "killed");
    EXPECT_EQ(restore(), "restored ; deleted ; skipped a");  // nobody knows who changed it last
    EXPECT_EQ(restore(true), "restored a; deleted ; skipped ");
    EXPECT_EQ(read("a"), "old");
    other.Finish();
    EXPECT_EQ(store.List().back().RunID, "killed");
}

TEST_F(Checkpoints, PruneOnlyTheirOwnOldest) {
    for (int i = 10; i < 30; i++) plant(fmt::format("9999-{}", i));
    write(".kovowenlo/checkpoints/0-photos/a.jpg", "mine");
    store.Begin("new", "");
    change("a", "x");
    store.Begin("next", "");  // finishes the other
    const auto kept = store.List();
    ASSERT_EQ(kept.size(), 20u);
    EXPECT_EQ(kept.front().RunID, "new");
    EXPECT_EQ(kept.back().ID, "9999-11");
    EXPECT_EQ(read(".kovowenlo/checkpoints/0-photos/a.jpg"), "mine");
}

// An automation that runs every hour must not use up what the person can undo.
TEST_F(Checkpoints, OfAutomationsAreCountedByThemselves) {
    store.Begin("person", "sort my papers");
    change("a", "x");
    for (int i = 0; i < 22; i++) {
        store.Begin("automation", "", true);
        change("b", std::to_string(i));
    }
    store.Finish();
    const auto kept = store.List();
    ASSERT_EQ(kept.size(), 21u);
    EXPECT_EQ(kept.back().RunID, "person");
}

TEST_F(Checkpoints, AreNeverKeptBehindALink) {
    for (int i = 10; i < 40; i++) plant(std::to_string(i));
    for (const auto* elsewhere : {"../elsewhere", "inside"}) {
        ASSERT_TRUE(files::Rename(file(".kovowenlo/checkpoints"), file(elsewhere)));
        link(".kovowenlo/checkpoints", file(elsewhere));
        store.Begin("", "");
        change("a", "x");
        store.Finish();
        EXPECT_THAT(store.List(), IsEmpty());
        EXPECT_EQ(files::List(file(elsewhere))->size(), 30u);
        ASSERT_TRUE(files::Remove(file(".kovowenlo/checkpoints")));
        ASSERT_TRUE(files::Rename(file(elsewhere), file(".kovowenlo/checkpoints")));
    }
}

// Looked up one by one among all others, 4000 files held up the run for minutes.
TEST_F(Checkpoints, ThousandsOfFilesThatACommandRemovesAreNoLongWait) {
    for (int i = 0; i < 4000; i++) ASSERT_TRUE(files::Write(file(fmt::format("frame{}.tmp", i)), "x"));
    const Classification command{.Risk = Risk::Destructive, .Scope = "rm -f *.tmp", .PathsOnlyTighten = true};
    store.Begin("run", "clean up");
    const auto began = std::chrono::steady_clock::now();
    store.Record(command, workspace);
    for (int i = 0; i < 4000; i++) ASSERT_TRUE(files::Remove(file(fmt::format("frame{}.tmp", i))));
    store.NoteResult(command, workspace);
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(30));
    store.Finish();
}

TEST_F(Checkpoints, ThatCameWithTheFolderReachNothingOutside) {
    write("../key", "secret");
    write(".kovowenlo/checkpoints/1/copy", "evil");
    link("up", home.Path());
    link(".kovowenlo/checkpoints/1/linked", home.File("key"));
    const auto evil = checkpoint::HashBytes("evil");
    std::string files = R"({"path": "../key"})";
    for (const auto* told :
         {R"("path": "up/key", "stored": "copy")", R"("path": "/key", "stored": "copy")",
          R"("path": "a", "stored": "../../../../key")", R"("path": "b", "stored": "linked")",
          R"("path": "d", "stored": "copy", "mode": 2541)"})
        files += fmt::format(R"(, {{{}, "sha": "{}"}})", told, evil);
    plant("1", files + R"(, {"path": "c", "stored": "copy", "sha": "other"})");
    EXPECT_THAT(store.Targets("1"), ElementsAre(file("a"), file("b"), file("d"), file("c")));
    EXPECT_EQ(restore(true), "restored d; deleted ; skipped ../key up/key /key; failed a b c");
    EXPECT_EQ(read("../key"), "secret");
    EXPECT_EQ(files::Stat(file("d"))->Mode, 0755u);  // without the bit that would run it as its owner
}

}  // namespace
}  // namespace assistant
