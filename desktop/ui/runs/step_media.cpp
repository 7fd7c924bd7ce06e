#include "desktop/ui/runs/step_media.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "config/home.h"

namespace ui {
namespace {

constexpr std::string_view addressPrefix = "/api/v1/agent/media/";
constexpr std::size_t largestMedium = 16u << 20;
constexpr std::size_t mostFetched = 64u << 20;  // of a conversation; requests carry far less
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
        if (typeOfName(name)) attachments.push_back({.Filename = std::string(MediaPrefix) + name});
    }
    return attachments;
}

std::vector<store::File> KeepImages(std::vector<sdk::ImageData>& images) {
    std::vector<store::File> attachments;
    for (const auto& image : std::exchange(images, {}))
        for (auto& kept : StepMediaFiles(KeepStepMedia(assistant::MediaOf({image})))) {
            images.push_back({kept.Filename});
            attachments.push_back(std::move(kept));
        }
    return attachments;
}

base::Result<std::string> KeptMedium(std::string_view attachment) {
    const auto name = attachment.substr(std::min(attachment.size(), MediaPrefix.size()));
    const auto* type = attachment.starts_with(MediaPrefix) ? typeOfName(name) : nullptr;
    if (!type || type->Type.starts_with("video/")) return base::Error("no such picture");
    return files::ReadRegular(files::Join(TRY(stepMediaDir()), name), largestMedium);
}

void FetchImages(std::vector<sdk::Message>& messages, Sight model) {
    std::size_t fetched = 0;
    for (auto& message : messages | std::views::reverse) {
        std::size_t missing = 0;
        for (const auto& [reference] : std::exchange(message.Images, {})) {
            auto bytes = model == Sight::Sees && fetched < mostFetched ? KeptMedium(reference)
                                                                       : base::Error("not wanted");
            if (!bytes) {
                missing++;
                continue;
            }
            fetched += bytes->size();
            message.Images.push_back({*std::move(bytes)});
        }
        if (missing == 0) continue;
        if (!message.Content.empty()) message.Content += "\n\n";
        message.Content += fmt::format("[{} was here, which {}.]", missing == 1 ? "A picture" : "Some pictures",
                                       model == Sight::Blind ? "this model cannot see" : "is no longer kept");
    }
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
    const auto used = store.AttachmentNamesWithPrefix(MediaPrefix);
    if (!used) return base::log::Debug("could not list the pictures steps keep", {{"error", used.error()}});

    int count = 0;
    for (const auto& entry : *entries) {
        if (!typeOfName(entry.Name) || used->contains(std::string(MediaPrefix) + entry.Name)) continue;
        const auto path = files::Join(*folder, entry.Name);
        const auto info = files::Stat(path);
        if (info && base::Time::Now() - info->Modified >= graceTime && files::Remove(path)) count++;
    }
    if (count > 0) base::log::Info("removed pictures no task uses", {{"count", count}});
}

}  // namespace ui
