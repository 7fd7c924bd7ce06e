#include "desktop/ui/runs/step_media.h"

#include <algorithm>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/home.h"

namespace ui {
namespace {

constexpr std::string_view addressPrefix = "/api/v1/agent/media/";
constexpr auto attachmentPrefix = "media:";
constexpr std::size_t largestMedium = 16u << 20;
constexpr std::size_t digestDigits = 32;
constexpr std::chrono::hours graceTime{24};

struct mediaType {
    std::string_view Type, Extension;
};
// An extension is served as the first type that has it.
constexpr mediaType mediaTypes[] = {
    {"image/jpeg", ".jpg"},  {"image/png", ".png"}, {"image/gif", ".gif"},
    {"image/webp", ".webp"}, {"video/mp4", ".mp4"}, {"video/webm", ".webm"},
    {"audio/mpeg", ".mp3"},  {"audio/wav", ".wav"}, {"audio/wave", ".wav"},
};

const mediaType* findType(std::string_view mediaType::*field, std::string_view value) {
    const auto* found = std::ranges::find(mediaTypes, value, field);
    return found == std::end(mediaTypes) ? nullptr : found;
}

// Null unless it is the name of a kept medium.
const mediaType* typeOfName(std::string_view name) {
    if (name.find_first_not_of("0123456789abcdef") != digestDigits) return nullptr;
    return findType(&mediaType::Extension, name.substr(digestDigits));
}

base::Result<std::string> stepMediaDir() { return files::Join(TRY(config::HomeFolder()), "media"); }

base::Result<std::string> makeStepMediaDir() {
    auto folder = TRY(stepMediaDir());
    TRY(files::MakeFolders(folder, config::HomeFolderMode));
    return folder;
}

base::Result<> writeMediaFile(const std::string& path, std::string_view bytes) {
    if (files::Exists(path)) return {};
    return files::WriteAtomic(path, bytes, {.Mode = 0600, .FolderMode = config::HomeFolderMode});
}

}  // namespace

std::vector<assistant::EventMedia> KeepStepMedia(const std::vector<assistant::EventMedia>& media) {
    const auto folder = makeStepMediaDir();
    if (!folder) {
        base::log::Warn("could not keep a step's pictures", {{"error", folder.error()}});
        return {};
    }
    std::vector<assistant::EventMedia> kept;
    for (const auto& medium : media) {
        const auto* type = findType(&mediaType::Type, text::Lower(medium.Type));
        if (!type || medium.Data.empty() || medium.Data.size() > largestMedium) continue;
        const auto name = base::Hex(base::Sha256(medium.Data)).substr(0, digestDigits).append(type->Extension);
        if (const auto written = writeMediaFile(files::Join(*folder, name), medium.Data))
            kept.push_back({.Type = medium.Type, .URL = std::string(addressPrefix) + name});
        else
            base::log::Warn("could not keep a step's picture", {{"error", written.error()}});
    }
    return kept;
}

std::vector<store::File> StepMediaFiles(const std::vector<assistant::EventMedia>& media) {
    std::vector<store::File> attachments;
    for (const auto& medium : media) {
        if (!medium.URL.starts_with(addressPrefix)) continue;
        const auto name = medium.URL.substr(addressPrefix.size());
        if (typeOfName(name)) attachments.push_back({.Filename = attachmentPrefix + name});
    }
    return attachments;
}

base::Result<> AgentStepMedia(Call& call) {
    const auto* type = typeOfName(call.PathValue);
    const auto folder = stepMediaDir();
    if (!type || !folder) return Refusal(404, "no such picture");
    const auto bytes = files::ReadRegular(files::Join(*folder, call.PathValue), largestMedium);
    if (!bytes) return Refusal(404, "this picture is no longer kept");
    call.Writer.Headers().Set("Cache-Control", "private, max-age=31536000, immutable");
    return call.AnswerContent(type->Type, *bytes);
}

void SweepStepMedia(store::Store& store) {
    const auto folder = stepMediaDir();
    if (!folder) return;
    const auto entries = files::List(*folder);
    if (!entries || entries->empty()) return;
    const auto used = store.AttachmentNamesWithPrefix(attachmentPrefix);
    if (!used) return base::log::Debug("could not list the pictures steps keep", {{"error", used.error()}});

    int count = 0;
    for (const auto& entry : *entries) {
        if (!typeOfName(entry.Name) || used->contains(attachmentPrefix + entry.Name)) continue;
        const auto path = files::Join(*folder, entry.Name);
        const auto info = files::Stat(path);
        if (info && base::Time::Now() - info->Modified >= graceTime && files::Remove(path)) count++;
    }
    if (count > 0) base::log::Info("removed pictures no task uses", {{"count", count}});
}

}  // namespace ui
