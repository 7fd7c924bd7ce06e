// A desktop with a workspace, and a secret that lies beside it.
#pragma once
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/files.h"
#include "net/url.h"
#include "testing/desktop/desktop.h"

namespace ui {

// Sets up a workspace for a test and asks the desktop about it. The constructor makes the folder
// and puts a file outside it, the helpers fill the workspace with files, links and pipes, and Get
// names that workspace in its request. The desktop member must be declared before folder, whose
// path comes from the desktop's home.
class WithFolder : public testing::Test {
protected:
    WithFolder() {
        files::MakeFolders(folder).value();
        Write("../outside/secret.txt", "secret");
    }

    std::string Write(const std::string& name, std::string_view content = "x") const {
        const auto path = files::Join(folder, name);
        files::MakeFolders(std::string(files::Folder(path))).value();
        files::Write(path, content).value();
        return path;
    }
    // Starts from the one byte that Write leaves. Growing it with truncate adds a hole that reads
    // as zeros, so that even a huge size takes hardly any disk space.
    void WriteEmpty(const std::string& name, off_t size) const {
        ASSERT_EQ(::truncate(Write(name).c_str(), size), 0);
    }
    void WriteAt(const std::string& name, std::time_t seconds) const {
        const timespec times[] = {{seconds, 0}, {seconds, 0}};
        ASSERT_EQ(::utimensat(AT_FDCWD, Write(name).c_str(), times, 0), 0);
    }
    void Link(const std::string& name, const std::string& target) const {
        ASSERT_EQ(::symlink(target.c_str(), files::Join(folder, name).c_str()), 0);
    }
    void Pipe(const std::string& name) const {
        ASSERT_EQ(::mkfifo(files::Join(folder, name).c_str(), 0600), 0);
    }

    // Only the folder is escaped here. The query goes in as it stands, so a caller must escape its
    // own values.
    std::string Address(const std::string& route, const std::string& query) const {
        return "/api/v1/agent/" + route + "?workspace=" + net::EscapeQuery(folder) + '&' + query;
    }
    test::Reply Get(const std::string& route, const std::string& query = {}) const {
        return desktop.Get(Address(route, query));
    }

    test::Desktop desktop;
    const std::string folder = desktop.Home.File("work");
};

}  // namespace ui
