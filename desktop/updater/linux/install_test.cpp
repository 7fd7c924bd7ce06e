/*
 * Tests the installation of updates with small bundles in a temporary home: what the check of an
 * archive refuses, how the swap and its cleanup go, and what is left when the process is killed on
 * the way. The fixture packages 1.0.0 as the running version and 1.1.0 as the update, and stage
 * puts the update where the installer looks for it. The test of kills runs DoUpgrade again and
 * again in a traced child process, each time one change further.
 */
#include "desktop/updater/install.h"

#include <gmock/gmock.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <zip.h>

#include "desktop/updater/archive.h"
#include "desktop/updater/bundle.h"
#include "desktop/updater/digest.h"
#include "desktop/updater/test_release.h"
#include "testing/home.h"
#include "testing/outcome.h"

namespace updater {
namespace {

using testing::HasSubstr;

// Runs `work` in a process of its own, and kills that before its `count`th system call that may change a file.
// False when it makes fewer.
bool killedAtChange(int count, const std::function<void()>& work) {
    const pid_t child = ::fork();
    // The child asks to be traced and stops itself, so that the parent can set its options before
    // the work begins.
    if (child == 0) {
        ::ptrace(PTRACE_TRACEME);
        ::raise(SIGSTOP);
        work();
        // The child must not return, or the rest of the test would run twice. _Exit also skips the
        // exit handlers that it has inherited.
        std::_Exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    ::ptrace(PTRACE_SETOPTIONS, child, 0, PTRACE_O_TRACESYSGOOD);
    // Some architectures, such as arm64, have only the calls that end in "at", so the older ones
    // are added where they exist. An openat that only reads counts too, which costs some more
    // rounds but misses nothing.
    const std::set<std::uint64_t> changing{
        SYS_openat,   SYS_write,   SYS_fsync,     SYS_renameat2, SYS_renameat,
        SYS_unlinkat, SYS_mkdirat, SYS_symlinkat,
#ifdef SYS_rename
        SYS_rename,   SYS_unlink,  SYS_rmdir,     SYS_mkdir,     SYS_symlink,
#endif
    };
    while (count > 0) {
        ::ptrace(PTRACE_SYSCALL, child, 0, 0);
        // The child has ended by itself before the count ran out, and this wait has already reaped
        // it.
        if (::waitpid(child, &status, 0) != child || !WIFSTOPPED(status)) return false;
        __ptrace_syscall_info call{};
        ::ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof call, &call);
        // The child stops at the entry and at the exit of a call; counting entries alone counts
        // each call once. When the count reaches 0 the child stands before the call, so the kill
        // keeps it from happening: a count of 1 allows no change.
        if (call.op == PTRACE_SYSCALL_INFO_ENTRY && changing.contains(call.entry.nr)) count--;
    }
    ::kill(child, SIGKILL);
    ::waitpid(child, &status, 0);
    return true;
}

class Installing : public testing::Test {
protected:
    Installing() {
        test::PackageSmall(home.Path(), "1.0.0");
        test::PackageSmall(home.Path(), "1.1.0");
    }
    // Takes the sum of the archive as it is now, so a test may rewrite the archive first and still
    // stage it with a sum that fits.
    void stage() {
        const auto folder = own.UpdatesFolder() + "/1.1.0";
        const updatecheck::Release release{.Version = "1.1.0", .SHA256 = DigestOfFile(archive).value()};
        ASSERT_TRUE(files::WriteAtomic(folder + "/release.json", json::Write(release)));
        ASSERT_TRUE(files::Write(folder + "/KovoWenlo-darwin.zip", files::Read(archive).value()));
    }
    // Empty when the archive passes.
    std::string verify(const std::string& version = "1.1.0") {
        return test::Failure(VerifyBundleZip(ctx, archive, version, own.Bundle));
    }

    struct entry {
        std::string Name, Content;
        bool Link = false;
    };
    void writeArchive(const std::vector<entry>& entries) {
        auto* zip = zip_open(archive.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
        for (const auto& [name, content, link] : entries) {
            // The 0 means that libzip does not own or copy the content. It reads it in zip_close,
            // so the entries must live until then.
            const auto index =
                zip_file_add(zip, name.c_str(), zip_source_buffer(zip, content.data(), content.size(), 0), 0);
            // The factor moves the mode into the upper 16 bits, where the unpacker looks for a
            // link.
            zip_file_set_external_attributes(zip, index, 0, ZIP_OPSYS_UNIX,
                                             (link ? S_IFLNK : S_IFREG) * 0x10000u);
        }
        ASSERT_EQ(zip_close(zip), 0);
    }

    base::Context ctx;
    test::TemporaryHome home;
    // Needs `home` to exist already, as `archive` does, so the order of these members matters.
    Installation own{"1.0.0", home.File("1.0.0/KovoWenlo.app"), home.File("cache")};
    const std::string archive = home.File("1.1.0/KovoWenlo-darwin.zip");
};

TEST_F(Installing, RefusesWhatTheSignatureDoesNotCover) {
    EXPECT_EQ(verify(), "");
    EXPECT_EQ(verify("1.1.1"),
              R"(signature verification failed: the bundle is version "1.1.0", the update said "1.1.1")");
    // Each change adds, alters, removes or redirects something in an otherwise good bundle, and
    // all must fail in the same way.
    for (const std::string change : {
             "echo >>MacOS/KovoWenlo",
             "touch Resources/more",
             "touch _Signature/more",
             "ln -s MacOS more",
             "ln -sfn ../Resources Resources/programs",
             "rm Resources/programs",
             "rm Resources/programs; printf ../MacOS >Resources/programs",
             "rm Info.plist; sed -i /Info.plist/d _Signature/files",
             "rm -r _Signature",
         }) {
        // Each round starts from a new copy of the package. cp -P and zip -y keep links as links;
        // without them the changes to links would not reach the archive.
        test::RunShell(home.File("1.1.0"),
                       "rm -rf changed *.zip; mkdir changed; cp -RP *.app changed; cd changed\n"
                       "(cd *.app/Contents; " +
                           change + "); zip -qry '" + archive + "' *.app");
        EXPECT_THAT(verify(), HasSubstr("Signatures did not verify on bundle")) << change;
    }
}

TEST_F(Installing, TrustsOnlyTheRunningBundlesKey) {
    test::PackageSmall(home.Path(), "1.1.0", "strangers-key");
    EXPECT_THAT(verify(), HasSubstr("not signed with our key"));
    // The key comes from the running bundle. Without it the check must fail, not be left out.
    ASSERT_TRUE(files::Remove(own.Bundle + "/Contents/Resources/update-key.pem"));
    EXPECT_THAT(verify(), HasSubstr("could not read the signature an update must have"));
}

TEST_F(Installing, RefusesEntriesThatLeadOut) {
    // In the last case but one, ".." from "a/b" seems to stay in the bundle, but "a" is already a
    // link to the top folder, so "b" would be made there and lead out. In the last case the file
    // comes first and makes a real folder "a", since links wait until the end; the link then finds
    // its name taken.
    const std::pair<std::vector<entry>, std::string> cases[] = {
        {{{"Other.app/x", ""}}, "invalid path: Other.app/x"},
        {{{"KovoWenlo.app/../x", ""}}, "invalid path"},
        {{{"/KovoWenlo.app/x", ""}}, "invalid path"},
        {{{"KovoWenlo.app/a", "", true}}, "empty symlink"},
        {{{"KovoWenlo.app/a", "/etc", true}}, "absolute symlink KovoWenlo.app/a -> /etc"},
        {{{"KovoWenlo.app/d/a", "../..", true}}, "invalid symlink"},
        {{{"KovoWenlo.app/a", ".", true}, {"KovoWenlo.app/b", "a/..", true}}, "invalid symlink"},
        {{{"KovoWenlo.app/a", ".", true}, {"KovoWenlo.app/a/b", "..", true}}, "invalid path"},
        {{{"KovoWenlo.app/a", ".", true}, {"KovoWenlo.app/a/file", ""}}, "file exists"},
    };
    for (const auto& [entries, want] : cases) {
        writeArchive(entries);
        EXPECT_THAT(verify(), HasSubstr(want)) << entries.back().Name;
    }
}

TEST_F(Installing, KeepsTheOldBundleUntilTheNewOneHasStarted) {
    stage();
    ASSERT_EQ(test::Failure(DoUpgrade(ctx, own, {.ShowWindow = true})), "");
    EXPECT_EQ(BundleShortVersion(own.Bundle), "1.1.0");
    EXPECT_EQ(BundleShortVersion(own.BackupFolder() + "/KovoWenlo.app"), "1.0.0");
    EXPECT_EQ(StagedArchive(own), "");
    EXPECT_TRUE(UpgradeShowsWindow(own));

    // The backup of the first upgrade is still there, so a second one is refused until the
    // cleanup.
    stage();
    EXPECT_THAT(test::Failure(DoUpgrade(ctx, own, {})), HasSubstr("prior upgrade failed"));
    EXPECT_TRUE(DoPostUpgradeCleanup(own));
    EXPECT_FALSE(files::Exists(own.BackupFolder()) || files::Exists(own.Marker()));
}

TEST_F(Installing, LeavesTheBundleAloneWhenUnpackingFails) {
    // "a" is a file, so the folder for "a/b" can't be made. That is no lack of permission, so even
    // an interactive request must not go on to ask for one.
    writeArchive({{"KovoWenlo.app/a", "x"}, {"KovoWenlo.app/a/b", "x"}});
    stage();
    EXPECT_THAT(test::Failure(DoUpgrade(ctx, own, {.Interactive = true})), HasSubstr("failed to mkdir"));
    EXPECT_TRUE(VerifyExtractedBundle(own.Bundle, own.Bundle));
    // The bundle and its archive, and thus nothing half unpacked beside them.
    EXPECT_EQ(files::List(home.File("1.0.0")).value().size(), 2u);  // with its archive
}

TEST_F(Installing, NeedsPermissionInAnothersFolder) {
    stage();
    // The cache stays writable, so the upgrade fails only in the bundle's own folder.
    test::RunShell(home.Path(), "chmod 755 .; chmod -R a+rwX cache; chmod 555 1.0.0");
    const bool root = ::geteuid() == 0;
    // Root may write in spite of the mode, so the test gives up that right for the upgrade.
    ASSERT_TRUE(!root || ::seteuid(65534) == 0);
    const auto done = DoUpgrade(ctx, own, {});
    // The user and the mode are put back before `done` is checked, as a failed assertion would
    // leave the test at once.
    ASSERT_TRUE(!root || ::seteuid(0) == 0);
    test::RunShell(home.Path(), "chmod 755 1.0.0");
    ASSERT_FALSE(done);
    EXPECT_TRUE(done.error().Is(ErrNeedsPermission)) << done.error().Text();
}

TEST_F(Installing, LeavesAWholeBundleWhereverItIsKilled) {
    stage();
    test::RunShell(home.Path(), "mkdir before; cp -RP 1.0.0 cache before");
    std::set<std::string> seen;
    // Ends when the upgrade makes fewer changes than the count, and so has run to its end.
    for (int change = 1; killedAtChange(change, [&] { (void)DoUpgrade(ctx, own, {}); }); change++) {
        SCOPED_TRACE(change);
        ASSERT_EQ(test::Failure(VerifyExtractedBundle(own.Bundle, own.Bundle)), "");
        // Whichever version the kill has left in place is the one that would start next and clear
        // up.
        auto next = own;  // as it starts then
        next.Version = BundleShortVersion(own.Bundle);
        seen.insert(next.Version);
        RemoveLeftovers(next);
        EXPECT_EQ(files::List(home.File("1.0.0")).value().size(), 2u);  // with its archive
        EXPECT_FALSE(files::Exists(own.BackupFolder() + "/KovoWenlo.app"));
        // A kill before the exchange leaves 1.0.0 and the update still to be installed. After it
        // 1.1.0 runs, and the staged 1.1.0 is no longer newer.
        EXPECT_EQ(StagedUpdate(next).has_value(), next.Version == "1.0.0");
        // Puts back the state before the upgrade, so that each round differs only in where it is
        // killed.
        test::RunShell(home.Path(), "rm -r 1.0.0 cache; cp -RP before/* .");
    }
    // Shows that kills fell on both sides of the exchange; a set holds its versions in order.
    EXPECT_THAT(seen, testing::ElementsAre("1.0.0", "1.1.0"));
}

TEST_F(Installing, DiscardsAStagedUpdateThatIsNotNewer) {
    stage();
    EXPECT_TRUE(StagedUpdate(own));
    own.Version = "1.1.0";
    EXPECT_FALSE(StagedUpdate(own));
    // StagedUpdate has not just passed over the old update but has also removed its archive.
    EXPECT_EQ(StagedArchive(own), "");
}

TEST_F(Installing, KnowsItsBundle) {
    EXPECT_EQ(BundleOf(ProgramOf(own.Bundle)), own.Bundle);
    // The path has the shape of a bundle, but there is no property list in it.
    EXPECT_EQ(BundleOf(ProgramOf(home.File("built"))), "");
    ASSERT_EQ(::symlink(ProgramOf(own.Bundle).c_str(), home.File("link").c_str()), 0);
    // The link's own path has no bundle around it. Only when the installed bundle is named, as
    // below, is the same file found there.
    EXPECT_EQ(BundleOf(home.File("link")), "");
    EXPECT_EQ(BundleOf(home.File("link"), own.Bundle), own.Bundle);
}

}  // namespace
}  // namespace updater
