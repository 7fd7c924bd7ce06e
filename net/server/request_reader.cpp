#include "net/server/request_reader.h"

#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>

namespace net {
namespace http = boost::beast::http;

struct requestReader::parser : http::request_parser<http::string_body> {};

namespace {

// Whether there is only one way to tell whom the request is for and where it ends. With two, a proxy before us
// and we could each see another request in the same bytes.
bool isUnambiguous(const http::request<http::string_body>& head) {
    const bool http10 = head.version() < 11;
    const auto hosts = head.count(http::field::host);
    if (hosts > 1 || (hosts == 0 && !http10)) return false;
    const auto encodings = head.count(http::field::transfer_encoding);
    if (encodings == 0) return true;
    return encodings == 1 && !http10 && boost::beast::iequals(head[http::field::transfer_encoding], "chunked");
}

int statusOf(const boost::system::error_code& failed) {
    if (failed == http::error::body_limit) return 413;
    return failed == http::error::header_limit ? 431 : 400;
}

}  // namespace

requestReader::requestReader(std::size_t maxHeader, const BodyLimit& maxBody)
    : maxHeader(maxHeader), maxBody(maxBody) {}
requestReader::~requestReader() = default;

requestReader::Progress requestReader::Read(std::string& bytes) {
    if (!current) {
        current = std::make_unique<parser>();
        current->header_limit(static_cast<std::uint32_t>(maxHeader));
        current->body_limit(UINT64_MAX);  // until the head is known
    }
    const bool hadHead = current->is_header_done();
    std::string_view rest = bytes;
    try {
        status = parse(rest);
    } catch (const std::length_error&) {  // the parser keeps no field of more than 64 KiB, whatever our limit
        status = 431;
    }
    bytes.erase(0, bytes.size() - rest.size());

    if (status != 0) return Progress::Refused;
    if (current->is_done()) return Progress::Complete;
    const bool waits = !hadHead && current->is_header_done() &&
                       boost::beast::iequals(current->get()[http::field::expect], "100-continue");
    return waits ? Progress::NeedsPermission : Progress::NeedsMore;
}

int requestReader::parse(std::string_view& bytes) {
    while (!current->is_done() && !bytes.empty()) {
        const bool hadHead = current->is_header_done();
        // The parser has no limit for a chunk's size line and the trailer: they have to fit what it is shown.
        const auto shown = hadHead ? bytes.substr(0, maxHeader) : bytes;
        boost::system::error_code failed;
        const auto used = current->put(boost::asio::buffer(shown.data(), shown.size()), failed);
        bytes.remove_prefix(used);
        if (failed && failed != http::error::need_more) return statusOf(failed);
        if (!hadHead && current->is_header_done()) {
            if (!isUnambiguous(current->get())) return 400;
            takeHead();
            if (!limitBody()) return 413;
        }
        if (used == 0) return hadHead && shown.size() == maxHeader ? 431 : 0;
    }
    return 0;
}

// Before the body: the parser puts a trailer's fields among the headers.
void requestReader::takeHead() {
    const auto& head = current->get();
    request = {.Method = head.method_string(),
               .Target = head.target(),
               .Http10 = head.version() < 11,
               .Keep = head.keep_alive()};
    for (const auto& field : head) request.Headers.Add(field.name_string(), field.value());
}

bool requestReader::limitBody() {
    const auto limit = maxBody(request.Headers);
    current->body_limit(limit);  // from here on the parser only counts chunks
    return current->content_length().value_or(0) <= limit;
}

arrivedRequest requestReader::Take() {
    request.Body = std::move(current->get().body());
    current.reset();
    return std::move(request);
}

}  // namespace net
