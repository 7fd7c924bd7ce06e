// The client's kept connections, with the curl handles that drive them.
#pragma once
#include <curl/curl.h>
#include <openssl/x509.h>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "net/client.h"

namespace net {

// A pair of curl handles with the connection they keep. Carries one request at a time.
struct line {
    explicit line(std::string origin) : Origin(std::move(origin)) {}
    line(const line&) = delete;
    ~line();
    void Drop();  // ends the present transfer

    CURLM* const Multi = curl_multi_init();
    CURL* const Easy = curl_easy_init();
    const std::string Origin;  // "https://host:port"
};

// Safe to use from several threads. Outlives its transport while an answer is still being read.
class connectionPool {
public:
    explicit connectionPool(TransportOptions options);

    std::unique_ptr<line> Take(const std::string& origin);  // a kept one when there is one
    void Give(std::unique_ptr<line> line);                  // its transfer has ended well
    void CloseIdle();

    // What certificates are checked against. curl would read the system's list again for every connection.
    X509_STORE* Trusted();

    const TransportOptions Options;

private:
    using Clock = base::Context::Clock;
    using WallClock = std::chrono::system_clock;
    struct kept {
        std::unique_ptr<line> Line;
        Clock::time_point Since;
        WallClock::time_point WallSince;  // Clock stands still while the computer sleeps
    };

    void closeExpired(std::stop_token stop);

    std::once_flag trustedOnce;
    std::unique_ptr<X509_STORE, decltype(&X509_STORE_free)> trusted{nullptr, X509_STORE_free};

    // Guarded by mutex.
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::deque<kept> idle;  // the oldest first

    std::jthread reaper;  // last: gone before the fields it uses
};

}  // namespace net
