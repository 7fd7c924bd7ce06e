#include "config/home.h"

#include "config/environment.h"

namespace config {

base::Result<std::string> HomeFolder() { return files::Join(TRY(files::Home()), FolderName); }

base::Result<std::string> UserConfigDir() {
    if (const auto folder = QuotedVar("XDG_CONFIG_HOME"); !folder.empty())
        return files::Join(folder, "kovowenlo");
    return HomeFolder();
}

base::Result<std::string> HomeFile::Path() const { return files::Join(TRY(HomeFolder()), Name); }

base::Result<std::string> HomeFile::Read() const { return files::Read(TRY(Path())); }

base::Result<> HomeFile::Write(std::string_view data) const {
    return files::WriteAtomic(TRY(Path()), data, Options());
}

}  // namespace config
