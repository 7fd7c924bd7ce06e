#include "desktop/ui/workspace/documents/conversions.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/hold.h"
#include "base/random.h"
#include "base/text.h"

namespace ui {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostCopies = 48;
constexpr std::uint64_t mostBytes = 1u << 30;
constexpr auto abandonedAfter = 1h;

std::string conversionKey(const Document& document, RenderMethod method) {
    const auto modified = document.Info.Modified - base::Time::Unix(0);
    return base::Hex(
        base::Sha256(text::Join({document.File.Absolute, std::to_string(modified.count()),
                                 std::to_string(document.Info.Size), std::string(String(method)), "1"},
                                std::string(1, '\0'))));
}

// A copy's time is that of its last use: the oldest are the first to go.
bool touchCopy(const std::string& path) {
    const auto info = files::Stat(path);
    if (!info || !info->IsRegular || info->Size == 0) return false;
    ::utimensat(AT_FDCWD, path.c_str(), nullptr, 0);
    return true;
}

// What can't be removed now is tried again after the next conversion.
void evictConversions(const std::string& folder) {
    struct cachedFile {
        std::string Path;
        files::Info Info;
    };
    std::vector<cachedFile> copies;
    std::uint64_t bytes = 0;
    for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>())) {
        const auto path = files::Join(folder, entry.Name);
        const auto info = files::LStat(path);
        if (!info) continue;
        if (info->IsFolder) {
            if (entry.Name.starts_with("work-") && base::Time::Now() - info->Modified > abandonedAfter)
                (void)files::RemoveAll(path);
        } else if (entry.Name.ends_with(".pdf") || entry.Name.ends_with(".html")) {
            copies.push_back({path, *info});
            bytes += info->Size;
        }
    }
    std::ranges::sort(copies, std::greater(), [](const cachedFile& copy) { return copy.Info.Modified; });
    for (; copies.size() > mostCopies || bytes > mostBytes; copies.pop_back()) {
        (void)files::Remove(copies.back().Path);
        bytes -= copies.back().Info.Size;
    }
}

}  // namespace

base::Result<std::string> Conversions::ConvertCached(base::Context& ctx,
                                                     std::shared_ptr<const Document> document,
                                                     const Converter& converter) {
    if (document->Info.Size > LargestDocument)
        return NotRendered(
            "file is too large to convert",
            fmt::format("It is {} MB, and files over {} MB are not converted for viewing. Open it in {}.",
                        document->Info.Size >> 20, LargestDocument >> 20, document->Format.Applications),
            413);
    if (!files::MakeFolders(folder, 0700))
        return NotRendered("no room to convert", "The app could not make a folder for the converted copy.");
    const auto cached = fmt::format("{}/{}.{}", folder, conversionKey(*document, converter.Method),
                                    converter.Method == RenderMethod::Textutil ? "html" : "pdf");

    std::unique_lock lock(mutex);
    if (touchCopy(cached)) return cached;
    const auto [entry, first] = flights.try_emplace(cached, std::make_shared<flight>());
    const auto shared = entry->second;
    lock.unlock();

    if (first)
        if (const auto started = start(ctx, std::move(document), converter, cached); !started)
            land(cached, started);
    if (!shared->Done.Pop(ctx).error().Is(base::ErrClosed)) return ConversionCancelled();
    TRY(shared->Outcome);
    return cached;
}

base::Result<> Conversions::start(base::Context& ctx, std::shared_ptr<const Document> document,
                                  const Converter& converter, const std::string& cached) {
    if (!slots.Push(ctx, true)) return ConversionCancelled();
    const auto notStarted = NotRendered("no room to convert", "The app could not start the converter.");
    const auto started = workers.Start([=, this] {
        base::Result<> outcome = notStarted;
        const base::Hold finish([&] {
            slots.TryPop();
            land(cached, outcome);
        });
        outcome = runConversion(*document, converter, cached);
        if (outcome) evictConversions(folder);
    });
    if (started) return {};
    slots.TryPop();
    return notStarted;
}

base::Result<> Conversions::runConversion(const Document& document, const Converter& converter,
                                          const std::string& cached) {
    const auto work = fmt::format("{}/work-{}", folder, base::Hex(base::RandomBytes(8)));
    if (!files::MakeFolders(work, 0700)) return NoWorkFolder();
    const base::Hold tidy([&] { (void)files::RemoveAll(work); });  // else it is evicted an hour later

    const auto result = fmt::format("{}/result{}", work, files::Extension(cached));
    TRY(converter.Convert(life, document, work, result));
    if (!files::Rename(result, cached)) return CopyNotKept();
    return {};
}

void Conversions::land(const std::string& cached, base::Result<> outcome) {
    std::lock_guard lock(mutex);
    const auto ended = flights.extract(cached).mapped();
    ended->Outcome = std::move(outcome);
    ended->Done.Close();
}

}  // namespace ui
