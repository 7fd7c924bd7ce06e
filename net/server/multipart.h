// Reads a body of the type multipart/form-data (RFC 7578).
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace net {

inline constexpr base::ErrorKind ErrBrokenForm{"the form breaks off, or is malformed"};

struct FormPart {
    std::string FileName;      // as the sender wrote it; empty for a field that is no file
    std::string_view Content;  // of the body
};

// Copies nothing: the body must outlive the reader and its parts.
class FormReader {
public:
    // None when the content type is another one, or names no boundary.
    static std::optional<FormReader> Of(std::string_view contentType, std::string_view body);

    base::Result<std::optional<FormPart>> Next();  // none after the last

private:
    FormReader(std::string_view boundary, std::string_view body);

    std::string delimiter;
    std::optional<std::string_view> rest;  // what follows the last delimiter; none when the body has none
};

}  // namespace net
