#include "desktop/ui/http/call.h"

#include "base/text.h"
#include "desktop/ui/http/file_answer.h"
#include "net/url.h"

namespace ui {

std::string Call::Query(std::string_view key) const {
    return std::string(net::Query::Parse(Request.Query).Get(key));
}

std::string Call::TrimmedQuery(std::string_view key) const { return std::string(text::Trim(Query(key))); }

base::Result<> Call::AnswerBytes(std::string_view contentType, std::string_view body, int status) {
    Writer.Headers().Set("Content-Type", contentType);
    Writer.Status(status);
    Writer.Write(body);
    return {};
}

base::Result<> Call::AnswerEmpty(int status) {
    Writer.Status(status);
    return {};
}

base::Result<> Call::AnswerContent(std::string_view contentType, std::string_view content) {
    const auto part = TRY(ChooseRange(*this, content.size()));
    return AnswerBytes(contentType, content.substr(part.Begin, part.Size()), Writer.Status());
}

base::Error Refusal(int status, std::string text) { return base::Error::Of(Refused{status, std::move(text)}); }

base::Error PlainRefusal(int status, std::string text) {
    return base::Error::Of(Refused{status, std::move(text), true});
}

}  // namespace ui
