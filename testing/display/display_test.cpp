/*
 * Tries a Display from end to end: a zenity dialog is found, typed into and closed, and what it
 * printed is read from a file.
 */
#include "testing/display/display.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "testing/server.h"

namespace test {
namespace {

TEST(VirtualDisplay, TakesKeysToAProgramsWindow) {
    Display display;
    auto& dialog =
        display.Start({.Arguments = {"sh", "-c", "zenity --entry --title Asking >\"$HOME/answer\""}});
    ASSERT_NE(display.WaitForWindow("Asking"), "");
    display.Type("hello");
    display.Press("Return");
    // The file is complete only once the shell has ended.
    dialog.Wait();
    EXPECT_EQ(files::Read(display.Home.File("answer")).value_or(""), "hello\n");
}

}  // namespace
}  // namespace test
