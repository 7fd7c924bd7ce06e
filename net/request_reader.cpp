/*
 * Parses HTTP requests out of a growing string with Boost.Beast. Read makes a parser when there is
 * none, removes the bytes that it used and tells what has to happen next. After Complete, Take
 * hands out the request and drops the parser, so the next Read begins a new request with the bytes
 * left over.
 */
#include "net/request_reader.h"

#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>

namespace net {
namespace http = boost::beast::http;

struct requestReader::parser : http::request_parser<http::string_body> {};

requestReader::requestReader(std::size_t maxHeader, std::size_t maxBody)
    : maxHeader(maxHeader), maxBody(maxBody) {}
requestReader::~requestReader() = default;

requestReader::Progress requestReader::Read(std::string& bytes) {
    if (!current) {
        current = std::make_unique<parser>();
        // Otherwise put would stop after the header, even with body bytes at hand.
        current->eager(true);
        current->header_limit(static_cast<std::uint32_t>(maxHeader));
        current->body_limit(maxBody);
        permitted = false;
    }
    boost::system::error_code failed;
    while (!current->is_done() && !bytes.empty() && !failed) {
        const auto used = current->put(boost::asio::buffer(bytes), failed);
        bytes.erase(0, used);
        // Without progress or an error, the loop would never end.
        if (!failed && used == 0) break;
    }
    // need_more is no failure: the unused bytes stay in `bytes` until more are appended.
    if (failed && failed != http::error::need_more) {
        status = failed == http::error::body_limit ? 413 : failed == http::error::header_limit ? 431 : 400;
        return Progress::Refused;
    }
    if (current->is_done()) return Progress::Complete;
    // Asked once per request at most, and not when the whole body came along, since that is
    // complete above.
    if (current->is_header_done() && !permitted) {
        permitted = true;
        if (boost::beast::iequals(current->get()[http::field::expect], "100-continue"))
            return Progress::NeedsPermission;
    }
    return Progress::NeedsMore;
}

// Only after Complete: release needs a finished message.
arrivedRequest requestReader::Take() {
    auto message = current->release();
    current.reset();
    arrivedRequest request{
        .Method = message.method_string(),
        .Target = message.target(),
        .Body = std::move(message.body()),
        .Http10 = message.version() < 11,
        .Keep = message.keep_alive(),
    };
    for (const auto& field : message) request.Headers.Add(field.name_string(), field.value());
    return request;
}

bool requestReader::InBody() const { return current && current->is_header_done(); }

}  // namespace net
