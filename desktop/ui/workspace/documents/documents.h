// Office documents as something that the page can show: a PDF, a cleaned page or a picture. Begin here.
#pragma once
#include "desktop/ui/workspace/documents/conversions.h"

namespace ui {

struct ConvertersResponse {
    bool LibreOffice = false;
    bool Textutil = false;
};
constexpr auto JsonFields(const ConvertersResponse&) {
    return json::Fields{
        json::Field("libreoffice", &ConvertersResponse::LibreOffice),
        json::Field("textutil", &ConvertersResponse::Textutil),
    };
}

class Documents {
public:
    explicit Documents(std::string cacheFolder, std::function<Converters()> find = FindConverters)
        : find(std::move(find)), conversions(std::move(cacheFolder)) {}

    base::Result<> AgentConverters(Call& call);
    base::Result<> AgentFileRender(Call& call);  // refuses with a RenderFailure

private:
    Converters converters();
    base::Result<> render(Call& call);

    const std::function<Converters()> find;
    Conversions conversions;

    // Guarded by mutex.
    std::mutex mutex;
    Converters found;
    std::optional<base::Context::Clock::time_point> foundAt;
};

}  // namespace ui
