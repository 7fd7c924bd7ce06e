// The configuration document that the desktop application keeps up to date beside the engine's files.
#pragma once

namespace wenloconfig {
class Cache;
}

namespace orchestrator {

wenloconfig::Cache& remoteConfig();  // the engine's one reader of it

}  // namespace orchestrator
