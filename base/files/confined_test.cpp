/*
 * Builds a project with links that stay inside, leave it, lead to nothing or loop, and checks
 * which paths Confined lets through.
 */
#include "base/files/confined.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files/files.h"
#include "testing/home.h"

namespace {

TEST(Confined, RefusesEveryWayOutOfTheFolder) {
    const test::TemporaryHome home;
    const auto folder = home.File("project");
    ASSERT_TRUE(files::WriteAtomic(folder + "/docs/a.md", "a"));
    // "project2" begins with "project", so comparing bare prefixes would take it for inside.
    ASSERT_TRUE(files::WriteAtomic(home.File("project2/key"), "secret"));
    const std::pair<const char*, const char*> links[] = {
        {"near", "docs"}, {"far", "../project2"}, {"key", "far/key"}, {"new", "../not-yet"}, {"loop", "loop"},
    };
    for (const auto& [name, target] : links) ASSERT_EQ(::symlink(target, (folder + "/" + name).c_str()), 0);
    ASSERT_EQ(::symlink("project", home.File("alias").c_str()), 0);

    for (const std::string path : {"docs/a.md", "near/a.md", "missing/b.md"})
        EXPECT_EQ(files::Confined(folder, path).value_or(""), folder + "/" + path);
    EXPECT_TRUE(files::Confined(home.File("alias"), "near/a.md"));
    EXPECT_TRUE(files::Confined("", folder + "/key"));

    // The first is absolute, so it isn't cleaned as text: through the link, far/.. is the folder
    // above the project, though its letters alone would give project/x.
    const std::string outside[] = {
        folder + "/far/../x", "far/key", "far/missing", "key", "new", "loop", "../x"};
    for (const auto& path : outside) {
        const auto got = files::Confined(folder, path);
        EXPECT_TRUE(!got && got.error().Is(files::ErrLeadsOut)) << path;
    }
}

}  // namespace
