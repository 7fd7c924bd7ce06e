/*
 * Holds a single configuration cache, built on the first call and shared by callers.
 */
#include "orchestrator/cloud/remote_config.h"

#include "internal/wenloconfig/wenloconfig.h"

namespace orchestrator {

wenloconfig::Cache& remoteConfig() {
    static wenloconfig::Cache only;
    return only;
}

}  // namespace orchestrator
