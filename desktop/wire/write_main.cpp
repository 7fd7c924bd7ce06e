// Writes the page's types into the file that it is given.
#include <fmt/format.h>

#include "base/files/files.h"
#include "desktop/wire/records.h"

namespace {

base::Result<> write(const std::string& path) { return files::WriteAtomic(path, TRY(wire::PageTypes())); }

}  // namespace

int main(int argc, char** argv) {
    const auto written = argc == 2 ? write(argv[1]) : base::Error("Usage: write_wire FILE");
    if (!written) fmt::print(stderr, "{}\n", written.error().Text());
    return written ? 0 : 1;
}
