// `kovowenlo signin` and `kovowenlo signout`.
#pragma once
#include "base/context.h"

namespace cli {

base::Result<> SigninHandler(base::Context& ctx);
base::Result<> SignoutEndpoint(base::Context& ctx);

}  // namespace cli
