// The page's types, made from the server's records. records.cpp lists them.
#pragma once
#include <string>

#include "base/error.h"

namespace wire {

base::Result<std::string> PageTypes();  // what app/src/api/wire.ts has to hold

}  // namespace wire
