// The converted copies on disk, and the conversions that are under way.
#pragma once
#include <map>
#include <memory>
#include <mutex>

#include "base/queue.h"
#include "base/threads.h"
#include "desktop/ui/workspace/documents/converters.h"

namespace ui {

// Safe to use from several threads.
class Conversions {
public:
    explicit Conversions(std::string folder) : folder(std::move(folder)) {}
    ~Conversions() { life.Cancel(); }

    // The path of the copy. Those who ask for the same one share a conversion, and one that has begun goes on
    // when they leave: the person may be back in a moment.
    base::Result<std::string> ConvertCached(base::Context& ctx, std::shared_ptr<const Document> document,
                                            const Converter& converter);

private:
    struct flight {
        base::Queue<bool> Done{1};  // closed once Outcome is set
        base::Result<> Outcome;
    };
    base::Result<> start(base::Context& ctx, std::shared_ptr<const Document> document,
                         const Converter& converter, const std::string& cached);
    base::Result<> runConversion(const Document& document, const Converter& converter,
                                 const std::string& cached);
    void land(const std::string& cached, base::Result<> outcome);

    const std::string folder;
    base::Context life;
    base::Queue<bool> slots{2};  // holds an item for each converter that runs

    std::mutex mutex;
    std::map<std::string, std::shared_ptr<flight>> flights;  // guarded by mutex; by the copy's path

    base::Threads workers;  // last: they use the rest
};

}  // namespace ui
