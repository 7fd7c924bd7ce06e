#include "desktop/ui/computer/uploads.h"

#include "base/files/files.h"
#include "base/hold.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "desktop/ui/computer/browser_messages.h"
#include "net/server/multipart.h"

namespace ui {
namespace {

constexpr std::chrono::hours keptFor{1};  // the page reads a file only when its form is sent

// Each in a folder of its own: two may have the same name, and the page is told the name.
base::Result<std::string> save(const std::string& uploads, const std::string& name, std::string_view content) {
    const auto folder = files::Join(uploads, "f-" + base::NewUuid());
    const auto path = folder + '/' + name;
    TRY(files::MakeFolders(folder, 0700));
    TRY(files::Write(path, content, 0600), "saving " + name);
    base::log::Debug("browser upload saved", {{"name", name}});
    return path;
}

base::Result<UploadResponse> saveAll(const std::string& uploads, net::FormReader& form) {
    UploadResponse saved;
    for (;;) {
        const auto part = form.Next();
        if (!part) return base::Error("The upload was cut off.");
        if (!*part) return saved;
        const std::string name(files::Base(text::Trim((*part)->FileName)));
        if (name.empty() || name == "." || name == "/") continue;
        saved.Paths.push_back(TRY(save(uploads, name, (*part)->Content)));
    }
}

}  // namespace

base::Result<> Uploads::BrowserUploadRoute(Call& call) {
    auto form = net::FormReader::Of(call.Request.Headers.Get("Content-Type"), call.Request.Body);
    if (!form) return Refusal(400, "Send the files as multipart/form-data.");
    const auto folder = TRY(files::MakeTemporaryFolder("kovowenlo-upload-*"));
    // What can't be removed is left to the system, whose temporary folder it is.
    const auto kept = std::make_shared<base::Hold>([folder] { (void)files::RemoveAll(folder); });

    const auto saved = saveAll(folder, *form);
    if (!saved) return Refusal(400, saved.error().Text());
    TRY(removals.Start([this, kept] {
        (void)life.Sleep(keptFor);  // or until the end
        kept->Release();
    }));
    return call.Answer(*saved);
}

}  // namespace ui
