#include "internal/cloudgate/cloudgate.h"

#include "config/environment.h"

namespace cloudgate {

Gate Status() {
    if (config::NoCloud()) return {true, "env"};
    return {false, "none"};
}

}  // namespace cloudgate
