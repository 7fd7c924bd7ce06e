/*
 * Asks the desktop's file manager over D-Bus to show the item, and opens its folder when that
 * fails.
 */
#include "platform/file_manager.h"

#include "base/files/files.h"
#include "base/process/process.h"
#include "base/text.h"
#include "net/file_url.h"
#include "platform/system.h"

namespace platform {

base::Result<> RevealInFileManager(base::Context& ctx, const std::string& path) {
    // A missing item is an error at once, since its folder might still open. A link counts even if
    // it points nowhere.
    TRY(files::LStat(path));
    const auto item = text::ReplaceAll(net::FileUrl(path), ",", "%2C");  // a comma would end it in the list
    const auto asked = base::Run(
        ctx, {.Arguments = {"dbus-send", "--session", "--print-reply", "--reply-timeout=5000",
                            "--dest=org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                            "org.freedesktop.FileManager1.ShowItems", "array:string:" + item, "string:"}});
    if (asked && asked->Status == 0) return {};
    // A cancelled call also ends up here and must not open a window.
    TRY(ctx.Check());
    return OpenAddress(std::string(files::Folder(path)));
}

}  // namespace platform
