// A skill's folder as an import handles it: folders and regular files only. A link is an error wherever it
// stands, since it could bring any file of the person's along.
#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace assistant {

// Whether everything in it could be copied.
base::Result<> CheckImportTree(const std::string& source);
// Into a folder that exists and is empty, with the permissions that things have.
base::Result<> CopyImportTree(const std::string& source, const std::string& destination);
// The same names and the same bytes, whatever the permissions and times.
base::Result<bool> SameImportTree(const std::string& source, const std::string& destination,
                                  std::string_view except = {});  // a file that may differ

}  // namespace assistant
