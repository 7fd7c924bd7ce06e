// Calls of the maker's account service, signed with the device's key. Begin with AccountService::Send.
#pragma once
#include <string>

#include "desktop/ui/http/call.h"
#include "net/client.h"

namespace ui {

struct AccountRequest {
    std::string Method = "GET";
    std::string Path;            // encoded, without a query
    net::Query Query;            // not signed
    std::string Body;            // JSON
    bool NamesWorkspace = true;  // the selected one, in a header
};

struct AccountAnswer {
    int Status = 0;
    std::string Body;
    std::string Asked;  // the service's name and the path, for messages

    bool SignedOut() const { return Status == 401 || Status == 403; }
    base::Error Unexpected() const;  // "… returned 502 Bad Gateway"
};

// What the page gets in place of something that only an account has.
struct SignedOutResponse {
    bool SignedIn = false;
};
constexpr auto JsonFields(const SignedOutResponse&) {
    return json::Fields{json::Field("signed_in", &SignedOutResponse::SignedIn)};
}

// Safe to use from several threads.
class AccountService {
public:
    AccountService();

    // Takes ten seconds and 8 MiB at most. Where there is no account (config::NoAccount), nobody is asked and
    // the answer is 401.
    base::Result<AccountAnswer> Send(base::Context& ctx, const AccountRequest& request) const;

    // Answers with the service's object and "signed_in": true, or with SignedOutResponse.
    base::Result<> ProxySignedIn(Call& call, std::string path, net::Query query = {}) const;

private:
    const std::string host;
    const net::Client http;
};

// Those of the page's parameters, trimmed, that are not empty.
net::Query ForwardedQuery(const Call& call, std::initializer_list<std::string_view> keys);

std::string UserAgent();  // of the desktop application

}  // namespace ui
