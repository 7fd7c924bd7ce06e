// Pictures and sounds that a message names by their paths or file addresses. The message keeps its words, and
// the files go with it. Begin with FilesNamedIn.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "sdk/message.h"

namespace cli::filedata {

struct File {
    std::string Path;
    sdk::ImageData Data;
};
struct Named {
    std::vector<File> Files;
    std::vector<std::string> Problems;  // for the person: what is named and does not go along
};
Named FilesNamedIn(std::string_view text);

// A place in a text that ends as such a file's name does.
struct Mention {
    std::size_t Begin = 0, End = 0;  // with the quotes around it
    std::string Path;
    bool Exists = false;
};
std::vector<Mention> MentionsIn(std::string_view text);

// The path that a reference stands for: "~/My\ Pictures/a.png", "file:///tmp/a%20b.png".
std::string NormalizePath(std::string_view reference);

// The file, when its bytes say that it is a picture or a sound. ErrNotExist when there is none.
base::Result<sdk::ImageData> GetData(const std::string& path);
// The same for bytes at hand.
base::Result<sdk::ImageData> FromBytes(const std::string& bytes);
// As UTF-8, whatever encoding it came in. Fails on what is no text.
base::Result<std::string> TextOf(std::string bytes);
std::string_view Kind(std::string_view path);  // "audio" or "image", by its name

}  // namespace cli::filedata
