// Stories at random: tools, commands, hooks and a person at work in one folder, and now and then the program is
// killed. Undo loses nothing of what anybody has written, and what it says is so.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <set>

#include "assistant/run/checkpoints.h"
#include "base/files/folders.h"
#include "base/text.h"
#include "testing/home.h"

namespace assistant {
namespace {

using Change = enum Classification::Change;
using contents = std::map<std::string, std::string>;  // by the file
using texts = std::set<std::string>;

// Put the seed of a story here that has failed, to hear it again.
constexpr unsigned toldAgain = 0;
constexpr std::chrono::seconds listenFor{2};

// With Away nobody else edits, no tool fails and nothing is killed, so an undo has to give back
// exactly what was there. AtWork adds all of these, and then only what becomes of each text can be
// checked.
enum class People { Away, AtWork };

class story {
public:
    // Up to five deeds come before the turn, and no store hears of them. What they leave is what
    // the undo must give back.
    story(unsigned seed, People people) : people(people), dice(seed) {
        std::filesystem::create_directories(folder);
        for (int i = 0; i < 5; i++) act("first", anywhere);
        Begin("turn");
        before = Files();
    }

    // The new store gets nothing from the old one but the folder, so an undo has to work from what
    // was kept there.
    void Begin(const std::string& name) {
        run = std::make_unique<CheckpointStore>(folder);
        run->Begin(name, name);
    }

    // Of ten throws five are a tool, two a command, one a hook and two the person, who does
    // nothing when away. A kill ends the story early, with its last call recorded but no result
    // noted.
    void Go() {
        for (int i = 0; i < 20; i++) {
            const auto what = roll(10);
            if (what < 5) toolWorks();
            if (what == 5 || what == 6) commandWorks();
            if (what == 7) hookWorks();
            if (what > 7) personWorks(anywhere);
            if (people == People::AtWork && roll(30) == 0) takeBackOwn();
            if (wasKilled) return;
        }
    }

    // In a run of its own, as after "undo that".
    RestoreResult Undo(const std::string& name, bool force = false) {
        // Whatever is theirs before the undo is owed after it, also what they wrote since the last
        // call.
        owed.merge(theirs());
        Begin("undo of " + name);
        std::string id;
        // There is no break: if several checkpoints carry the run's name, the last in the list is
        // taken.
        for (const auto& checkpoint : run->List())
            if (checkpoint.RunID == name) id = checkpoint.ID;
        if (id.empty()) return {};  // it had changed nothing
        const auto done = restore(id, force);
        run->Finish();
        Told += fmt::format("UNDO {}{}\n", name, force ? " by force" : "");
        for (const auto& [list, paths] : ListsOf(done))
            if (!paths.empty()) Told += fmt::format("  {}: {}\n", list, text::Join(paths, ", "));
        for (const auto& [path, copy] : done.Copies) Told += fmt::format("  copy of {}: {}\n", path, copy);
        return done;
    }
    static std::map<std::string, std::vector<std::string>> ListsOf(const RestoreResult& done) {
        return {{"restored", done.Restored}, {"deleted", done.Deleted},  {"partly", done.Partly},
                {"skipped", done.Skipped},   {"not kept", done.NotKept}, {"stayed", done.Stayed},
                {"failed", done.Failed}};
    }

    // Only regular files count, so an empty folder makes no difference when two states are
    // compared.
    contents Files() const {
        contents found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
            const auto name = std::filesystem::relative(entry.path(), folder).string();
            if (entry.is_regular_file() && !name.starts_with(".kovowenlo"))
                found[name] = files::Read(entry.path().string()).value();
        }
        return found;
    }
    // What people have written, and nobody but others has taken away.
    texts Missing() const {
        // Compared by text and not by name: a text that has moved to another file, or stands in a
        // copy named by a restore, is not missing.
        auto missing = owed;
        for (const auto& text : theirs()) missing.erase(text);
        for (const auto& text : offered) missing.erase(text);
        return missing;
    }

    const People people;
    contents before;
    std::set<std::string> putThere;  // by a person, of what the agent had written
    bool wasKilled = false;
    std::string Told;

private:
    using names = std::vector<std::string>;
    // Planned and done apart, so that the store can record the call while the folder is still as
    // it was.
    struct deed {
        Classification Call;
        std::function<void()> Do;  // none: it isn't possible
    };

    // Gives 0 to sides - 1. Sides must not be 0, so plan needs at least one name to choose from.
    std::size_t roll(std::size_t sides) { return dice() % sides; }
    std::string at(const std::string& name) const { return files::Join(folder, name); }
    bool isFile(const std::string& name) const { return files::Exists(at(name)) && !files::IsFolder(at(name)); }
    // A file higher up blocks a name too: if d is a file, d/a is not free although nothing is
    // there. For e/f/b the loop looks at e/f and then at e.
    bool isFree(const std::string& name) const {
        for (auto above = files::Folder(name); above != "."; above = files::Folder(above))
            if (isFile(std::string(above))) return false;
        return !files::Exists(at(name));
    }
    // Files made before the turn count like those of the person. A copy or a move keeps the text,
    // so it stays theirs whoever made it.
    texts theirs() const {
        texts found;
        for (const auto& [name, text] : Files())
            if (!text.starts_with("agent")) found.insert(text);
        return found;
    }

    // Something that can be done with the names.
    deed plan(const std::string& who, const names& among, bool makesAny = true) {
        // Two in five are writes, two are moves and one is a copy. A quarter of the writes become
        // removals, which is one plan in ten.
        const Change changes[] = {Change::Written, Change::Written, Change::Moved, Change::Moved,
                                  Change::Copied};
        deed out{.Call = {.Risk = Risk::Write, .Change = changes[roll(5)]}};
        const auto from = among[roll(among.size())], to = among[roll(among.size())];
        const bool removes = out.Call.Change == Change::Written && roll(4) == 0;
        out.Call.Paths = {from};
        if (removes) {
            out.Call.Risk = Risk::Destructive;
            if (isFile(from)) out.Do = [=, this] { EXPECT_TRUE(files::Remove(at(from))); };
        } else if (out.Call.Change == Change::Written) {
            const auto text = fmt::format("{} {}", who, ++written);
            if (isFile(from) || (makesAny && isFree(from)))
                out.Do = [=, this] { EXPECT_TRUE(files::WriteAtomic(at(from), text)); };
        } else {
            const bool moves = out.Call.Change == Change::Moved;
            // The slashes compare whole names: e cannot go into e/f, because "e/f/" begins with
            // "e/".
            if (from == to || (to + "/").starts_with(from + "/") || !files::Exists(at(from))) return out;
            // A folder can only be moved, and only to a free name. A file may also replace another
            // file.
            if (!isFile(from) && (!moves || !isFree(to))) return out;
            // Without makesAny a copy needs a file to overwrite, while a move may still take a
            // free name, provided its folder exists.
            if (!isFile(to) && (!isFree(to) || !(moves || makesAny))) return out;
            if (!makesAny && !files::Exists(at(std::string(files::Folder(to))))) return out;
            // A move changes both names, a copy only its target; the file it merely reads goes
            // into Sources.
            out.Call.Paths = moves ? names{from, to} : names{to};
            if (!moves) out.Call.Sources = {from};
            out.Do = [=, this] {
                EXPECT_TRUE(files::MakeFolders(std::string(files::Folder(at(to)))));
                const auto done = moves ? files::Rename(at(from), at(to))
                                        : files::WriteAtomic(at(to), files::Read(at(from)).value());
                EXPECT_TRUE(done) << done.error().Text();
            };
        }
        return out;
    }
    void note(const std::string& who, const deed& planned) {
        // Indexed by the value of Change, so the verbs must stand in the order of its enumerators.
        // A removal has the Change of a write and is told apart by its risk.
        constexpr const char* verbs[] = {"writes", "moves", "copies"};
        Told +=
            fmt::format("{} {} {}{}\n", who,
                        planned.Call.Risk == Risk::Destructive ? "removes" : verbs[int(planned.Call.Change)],
                        text::Join(planned.Call.Sources, " "), " " + text::Join(planned.Call.Paths, " "));
    }
    // Does the deed without a word to the store; inside a command the caller has already made the
    // record. It is told before it is done, so a deed that fails is in the story as well.
    void act(const std::string& who, const names& among, bool makesAny = true) {
        const auto planned = plan(who, among, makesAny);
        if (!planned.Do) return;
        note(who, planned);
        planned.Do();
    }

    void personWorks(const names& among) {
        if (people == People::Away) return;
        const auto had = Files();
        act("person", among);
        const auto has = Files();
        // It is theirs again when the next call begins. A command that goes on may take it from there, unseen.
        for (const auto& [name, text] : had)
            if (!has.contains(name) || has.at(name) != text) owed.erase(text);
        // If the person moves a with "agent 3" to b, then b goes into putThere, and the test
        // accepts an agent's text there after a restore.
        for (const auto& [name, text] : has)
            if (text.starts_with("agent") && (!had.contains(name) || had.at(name) != text))
                putThere.insert(name);
    }
    // The record has to come before the deed, while what it overwrites is still there. A kill
    // falls between the deed and its result, so the undo meets a call whose end was never noted.
    void toolWorks() {
        const auto planned = plan("agent", anywhere);
        if (!planned.Do) return;
        owed.merge(theirs());
        run->Record(planned.Call, folder);
        note("agent", planned);
        // Now and then it is refused, because the person has just saved the file.
        const bool fails = people == People::AtWork && roll(6) == 0;
        // The person gets the very paths of the refused call, so their change falls between its
        // record and its result.
        fails ? personWorks(planned.Call.Paths) : planned.Do();
        if (fails) Told += "  which failed\n";
        if (isKilled()) return;
        run->NoteResult(planned.Call, folder, !fails);
    }
    // Works on what its line names, and lays out what the agent has written.
    void commandWorks() {
        // Each name has one chance in three. The store meets them only as words in Scope, such as
        // "tidy-up a d/b", and Paths stays empty.
        names named;
        for (const auto& name : anywhere)
            if (roll(3) == 0) named.push_back(name);
        const Classification call{
            .Risk = Risk::Write, .Scope = "tidy-up " + text::Join(named, " "), .PathsOnlyTighten = true};
        anythingWorks(call, named);
    }
    void hookWorks() { anythingWorks({.Risk = Risk::Write, .PathsOnlyTighten = true}, {}); }
    // Shared by commands and hooks. A hook comes without names, so all it does itself is lay out.
    void anythingWorks(const Classification& call, const names& named) {
        owed.merge(theirs());
        run->Record(call, folder);
        Told += fmt::format("command begins: {}\n", call.Scope);
        if (people == People::Away) {
            // One change: an undo leaves what commands have made, and follows no file through two changes.
            named.empty() || roll(2) == 0 ? layOut() : act("agent", named, false);
        } else {
            // With people about, three rounds mix the command's changes with the person's under a
            // single record, and new files may be made too.
            for (int i = 0; i < 3; i++) {
                if (!named.empty()) act("agent", named);
                if (roll(3) == 0) personWorks(anywhere);
                layOut();
            }
        }
        if (isKilled()) return;
        run->NoteResult(call, folder);
        Told += "command ends\n";
    }
    // The text grows only at its end, so it still begins with "agent" and stays the agent's,
    // however often it is laid out.
    void layOut() {
        for (const auto& [name, text] : Files()) {
            if (!text.starts_with("agent") || roll(4) != 0) continue;
            EXPECT_TRUE(files::WriteAtomic(at(name), text + ", laid out"));
            Told += "  lays out " + name + "\n";
        }
    }
    // This restore happens within the turn and not in a run of its own, so the turn that is undone
    // later may itself contain one.
    void takeBackOwn() {
        const auto all = run->List();
        if (all.empty()) return;
        Told += "agent takes back its own\n";
        restore(all[0].ID, false);
    }
    // Every copy that is named has to be readable. Its text goes into offered, which Missing
    // counts as given back.
    RestoreResult restore(const std::string& id, bool force) {
        const auto done = run->Restore(id, force);
        EXPECT_TRUE(done) << done.error().Text();
        for (const auto& [path, copy] : done.value_or(RestoreResult{}).Copies) {
            const auto text = files::Read(files::Join(folder, copy));
            EXPECT_TRUE(text) << text.error().Text();
            offered.insert(text.value_or(""));
        }
        return done.value_or(RestoreResult{});
    }
    bool isKilled() {
        wasKilled = people == People::AtWork && roll(60) == 0;
        if (wasKilled) Told += "KILLED\n";
        return wasKilled;
    }

    // The names are few, so that deeds collide. Here d, e and e/f can each be a file at one time
    // and a folder at another.
    static inline const names anywhere = {"a", "b", "c", "d/a", "d/b", "e/a", "e/f/b", "d", "e", "e/f", "g"};

    // Members are built in this order and destroyed in reverse: folder needs home, and run is gone
    // before home is.
    test::TemporaryHome home;
    const std::string folder = home.File("w");
    std::unique_ptr<CheckpointStore> run;
    std::mt19937 dice;
    // Numbers each new text, so no two writings are alike and a set of texts can stand for them.
    int written = 0;
    // owed grows when a call or an undo begins, and shrinks when the person removes, moves or
    // overwrites a text.
    texts owed, offered;
};

void listen(People people, const std::function<void(story&)>& check) {
    // The seed counts up from a random start, and the one that failed is printed for toldAgain.
    // With toldAgain set, just one story is told.
    unsigned seed = toldAgain != 0 ? toldAgain : std::random_device()();
    const auto end = std::chrono::steady_clock::now() + listenFor;
    do {
        story told(seed, people);
        told.Go();
        check(told);
        if (testing::Test::HasFailure()) FAIL() << "seed " << seed << "\n" << told.Told;
        seed++;
    } while (toldAgain == 0 && std::chrono::steady_clock::now() < end);
}

TEST(Undo, GivesTheFolderBackAsItWas) {
    listen(People::Away, [](story& told) {
        const auto after = told.Files();
        told.Undo("turn");
        EXPECT_EQ(told.Files(), told.before);
        // The undo was a run too, so taking it back must bring the folder to where the turn had
        // left it.
        told.Undo("undo of turn");
        EXPECT_EQ(told.Files(), after);
    });
}

TEST(Undo, LosesNothingAndTellsWhatIsSo) {
    listen(People::AtWork, [](story& told) {
        const auto done = told.Undo("turn");
        const auto now = told.Files();
        const auto isTheirs = [](const std::string& text) { return !text.starts_with("agent"); };
        // A path called restored may hold its text from before the turn, a text of theirs, or an
        // agent's text that the person put there.
        for (const auto& path : done.Restored) {
            const auto text = now.find(path);  // none: a folder
            EXPECT_TRUE(text == now.end() || text->second == told.before[path] || isTheirs(text->second) ||
                        told.putThere.contains(path))
                << path;
        }
        for (const auto& path : done.Deleted) EXPECT_FALSE(now.contains(path)) << path;
        // What others have changed as well is left, and can be had by force.
        if (!told.Missing().empty()) told.Undo("turn", true);
        EXPECT_EQ(told.Missing(), texts());
    });
}

}  // namespace
}  // namespace assistant
