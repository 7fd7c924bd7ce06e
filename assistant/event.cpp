/*
 * Passes events to a run's sinks and turns images into the media of an event.
 */
#include "assistant/event.h"

#include "base/files/files.h"

namespace assistant {

base::Result<> Emit(const EventSinks& sinks, const Event& event) {
    std::vector<base::Error> failures;
    for (const auto& sink : sinks) {
        // Null entries are allowed and count as neither success nor failure.
        if (!sink) continue;
        if (auto done = sink->Emit(event); !done) failures.push_back(done.error());
    }
    if (!failures.empty()) return base::Error::Join(failures);
    return {};
}

base::Result<> EmitIgnoringCancelled(base::Context& ctx, const EventSinks& sinks, const Event& event) {
    // Emits before it looks at the context, so a failure is also forgiven when the cancelling came
    // while a sink was at work.
    auto done = Emit(sinks, event);
    if (ctx.Cancelled()) return {};
    return done;
}

std::vector<EventMedia> MediaOf(const std::vector<sdk::ImageData>& images) {
    std::vector<EventMedia> out;
    for (const auto& image : images)
        if (!image.Bytes.empty())
            out.push_back({.Type = std::string(files::ContentType(image.Bytes)), .Data = image.Bytes});
    return out;
}

}  // namespace assistant
