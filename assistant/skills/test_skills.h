// A home folder with a project in it, for tests of what the agent reads from both.
#pragma once
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/files.h"
#include "testing/home.h"

namespace test {

inline std::string SkillDocument(std::string_view name, std::string_view description = "Does it.",
                                 std::string_view body = "Do it.") {
    return fmt::format("---\nname: {}\ndescription: {}\n---\n\n{}\n", name, description, body);
}

template <typename T>
std::string ErrorText(const base::Result<T>& result) {
    return result ? "" : result.error().Text();
}

// Names count from the home folder; the project is "project".
class HomeWithProject : public ::testing::Test {
protected:
    HomeWithProject() { EXPECT_TRUE(files::MakeFolders(project)); }

    // Its folder is made.
    std::string Place(const std::string& name) {
        auto path = home.File(name);
        EXPECT_TRUE(files::MakeFolders(std::string(files::Folder(path))));
        return path;
    }
    void Write(const std::string& name, std::string_view content) {
        EXPECT_TRUE(files::Write(Place(name), content));
    }
    std::string Read(const std::string& name) { return files::Read(home.File(name)).value_or("(missing)"); }
    void Link(const std::string& name, const std::string& to) {
        EXPECT_EQ(::symlink(home.File(to).c_str(), Place(name).c_str()), 0);
    }
    void Pipe(const std::string& name) { EXPECT_EQ(::mkfifo(Place(name).c_str(), 0600), 0); }
    void Age(const std::string& name, std::chrono::seconds age) {
        const timespec then{.tv_sec = base::Time::Now().UnixSeconds() - age.count()};
        const timespec times[] = {then, then};
        EXPECT_EQ(::utimensat(AT_FDCWD, home.File(name).c_str(), times, AT_SYMLINK_NOFOLLOW), 0);
    }
    void WriteSkill(const std::string& root, const std::string& name,
                    std::string_view description = "Does it.") {
        Write(root + "/" + name + "/SKILL.md", SkillDocument(name, description));
    }

    TemporaryHome home;
    const std::string project = home.File("project");
};

}  // namespace test
