// A folder that nothing reaches out of, neither by ".." nor by a link. Tools begin with workspace.h.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "base/descriptor.h"
#include "base/files/files.h"

namespace tools {

inline constexpr base::ErrorKind ErrEscapes{"path escapes working directory"};

// Paths count from the folder and are opened element by element, so what was checked is what is opened. Links
// are followed while they stay inside; one with an absolute target never is. Errors are worded for the model.
// Safe to use from several threads.
class Root {
public:
    // Without::Hidden: names that begin with a dot don't exist, also not behind a link with another name.
    enum class Without { Nothing, Hidden };
    static base::Result<Root> Open(const std::string& folder, Without without = Without::Nothing);

    base::Result<files::Info> Stat(const std::string& path) const;
    base::Result<files::Info> LStat(const std::string& path) const;  // of a final link itself
    // For reading. Doesn't wait for the other end of a named pipe.
    base::Result<base::Descriptor> OpenFile(const std::string& path) const;
    base::Result<std::vector<files::Entry>> List(const std::string& folder) const;

    base::Result<> MakeFolders(const std::string& path) const;
    base::Result<> Rename(const std::string& from, const std::string& to) const;
    base::Result<> Remove(const std::string& path) const;  // a file, a link itself or an empty folder
    // Replaces the file whole or not at all by what `fill` writes to the descriptor. Its folder must exist.
    // When all is ready, `confirm` may still refuse.
    enum class Umask { Ignore, Apply };
    base::Result<> Replace(const std::string& path, mode_t mode, Umask mask,
                           const std::function<base::Result<>(int file)>& fill,
                           const std::function<base::Result<>()>& confirm) const;

private:
    enum class finalLink { Follow, Keep };
    struct place {
        base::Descriptor Folder;
        std::string Name;  // one element
    };
    Root(base::Descriptor top, Without without) : top(std::move(top)), without(without) {}
    base::Result<place> find(const std::string& path, finalLink link) const;
    base::Result<files::Info> stat(const std::string& path, finalLink link) const;

    base::Descriptor top;
    Without without;
};

// Of an entry of an open folder, a link not followed; with an empty name, of the open file itself.
base::Result<files::Info> StatAt(int descriptor, const std::string& name = {});
// What is in an open folder, sorted by name.
base::Result<std::vector<files::Entry>> ListAt(int folder);

}  // namespace tools
