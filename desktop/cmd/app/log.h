// The application's log: app.log, and standard error.
#pragma once
#include <mutex>

#include "base/descriptor.h"

namespace app {

std::string AppLogPath();

// From Open to its end, the whole process logs here.
class Log {
public:
    ~Log();
    base::Result<> Open();
    void RotateOversized();  // the engine's log too

private:
    base::Result<> reopen();

    // Guarded by mutex.
    std::mutex mutex;
    base::Descriptor file;
};

}  // namespace app
