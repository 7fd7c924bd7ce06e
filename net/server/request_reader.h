// Reads HTTP/1 requests out of the bytes of a connection. For net/ itself.
#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "net/server/body_limit.h"

namespace net {

struct arrivedRequest {
    std::string Method;
    std::string Target;
    net::Headers Headers;
    std::string Body;
    bool Http10 = false;
    bool Keep = true;  // the client would send another request on the same connection
};

class requestReader {
public:
    requestReader(std::size_t maxHeader, const BodyLimit& maxBody);  // `maxBody` must outlive it
    ~requestReader();

    enum class Progress {
        NeedsMore,
        NeedsPermission,  // as NeedsMore, and the client waits for "100 Continue" before it sends its body
        Complete,
        Refused,  // Status() says why; nothing after this makes sense
    };
    // Takes from the front of `bytes` what belongs to the request.
    Progress Read(std::string& bytes);

    arrivedRequest Take();  // once Complete; the next Read begins a new request
    int Status() const { return status; }

private:
    struct parser;
    int parse(std::string_view& bytes);  // takes from their front; gives the status of a refusal, or 0
    void takeHead();
    bool limitBody();  // false when the head announces more

    const std::size_t maxHeader;
    const BodyLimit& maxBody;
    std::unique_ptr<parser> current;
    arrivedRequest request;  // as far as it has arrived
    int status = 0;
};

}  // namespace net
