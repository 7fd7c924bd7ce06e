// Every transfer is driven by the thread that reads it, on a pair of curl handles that it borrows from the
// pool. There is no thread that they share: who does not read holds back his own sender and nobody else.
#include <openssl/ssl.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/text.h"
#include "net/client.h"
#include "net/connection_pool.h"
#include "net/proxy.h"
#include "net/socket.h"
#include "net/stale.h"
#include "net/url.h"

namespace net {
namespace {

using Clock = base::Context::Clock;
using std::chrono::milliseconds;

// More than curl receives in one go, so that only what it unpacks meets this: a megabyte can hold a gigabyte.
constexpr std::size_t pieceLimit = 4 << 20;

bool isToken(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return c > ' ' && c < 0x7f && !std::strchr("\"(),/:;<=>?@[\\]{}", c);
    });
}

// As curl reads them: "192.0.2.1,[2001:db8::1]".
std::string addressList(const std::vector<IpAddress>& addresses) {
    std::vector<std::string> texts;
    for (const auto& address : addresses)
        texts.push_back(address.Bytes.size() == 4 ? address.Text() : "[" + address.Text() + "]");
    return text::Join(texts, ",");
}

// One request and its answer.
class exchange : public Response {
public:
    exchange(std::shared_ptr<connectionPool> pool, Url url, const ClientRequest& request)
        : source(std::move(pool)),
          url(std::move(url)),
          method(request.Method),
          body(request.Body),
          bodySize(body.size()),
          connected(request.Connected),
          written(request.Written),
          silence(request.SilenceTimeout),
          headerTimeout(request.HeaderTimeout.count() ? request.HeaderTimeout : source->Options.HeaderTimeout) {
    }

    ~exchange() override {
        // An unfinished transfer ends with its connection. It is not enough to let curl forget it: an HTTP/2
        // server would go on sending.
        if (!line || !over || result != CURLE_OK) {
            line.reset();  // now: it still uses the other fields
            return;
        }
        curl_multi_remove_handle(line->Multi, line->Easy);
        curl_easy_reset(line->Easy);
        source->Give(std::move(line));
    }

    base::Result<> Start(base::Context& ctx, const ClientRequest& request) {
        TRY(prepare(request));
        begin();
        TRY(drive(ctx, [&] { return headersDone; }));
        if (over && !headersDone && lookupFailed() && !ctx.Cancelled() && request.Addresses.empty())
            TRY(dialDirectly(ctx));
        if (headersDone) return {};
        TRY(ctx.Check());  // it may have ended while others were asked for the address
        const bool kept = get<long>(CURLINFO_NUM_CONNECTS) == 0 && at != phase::Connecting;
        return kept ? failure().WithKind(ErrStale) : failure();
    }

    base::Result<std::string_view> Read(base::Context& ctx) override {
        if (handedOut) arrived.clear();
        handedOut = false;
        if (arrived.empty() && !over) {
            limit = silence.count() ? Clock::now() + silence : Clock::time_point::max();
            TRY(drive(ctx, [&] { return !arrived.empty(); }));
        }
        if (arrived.empty() && result != CURLE_OK) return failure();
        handedOut = true;
        return std::string_view(arrived);
    }

private:
    enum class phase { Connecting, Handshaking, Sending, Waiting, Receiving };

    template <typename Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(line->Easy, option, value);
    }

    template <typename Value>
    Value get(CURLINFO info) const {
        Value value{};
        curl_easy_getinfo(line->Easy, info, &value);
        return value;
    }

    base::Result<> prepare(const ClientRequest& request);
    base::Result<> setHeaders(const ClientRequest& request);
    void begin();
    base::Result<> dialDirectly(base::Context& ctx);

    template <typename Ready>
    base::Result<> drive(base::Context& ctx, Ready ready);
    void advance();
    bool lookupFailed() const {
        return result == CURLE_COULDNT_RESOLVE_HOST || result == CURLE_COULDNT_RESOLVE_PROXY ||
               (result == CURLE_OPERATION_TIMEDOUT && at == phase::Connecting &&
                get<curl_off_t>(CURLINFO_NAMELOOKUP_TIME_T) == 0);
    }
    base::Error timedOut() const;
    base::Error failure() const;

    void takeHeader(std::string_view text);

    static std::size_t onHeader(char* data, std::size_t, std::size_t size, void* self) {
        static_cast<exchange*>(self)->takeHeader({data, size});
        return size;
    }
    static std::size_t onBody(char* data, std::size_t, std::size_t size, void* self) {
        auto& exchange = *static_cast<class exchange*>(self);
        exchange.paused = exchange.arrived.size() >= pieceLimit;
        if (exchange.paused) return CURL_WRITEFUNC_PAUSE;
        exchange.arrived.append(data, size);
        return size;
    }
    static int onConnected(void* self, char*, char*, int, int);
    static curl_socket_t onSocket(void* self, curlsocktype, curl_sockaddr* address);
    static CURLcode onEncryption(CURL*, void* context, void* self);

    const std::shared_ptr<connectionPool> source;
    const Url url;
    const std::string method;
    std::string body;  // curl reads it until all is sent, which may be after the answer has begun
    const std::size_t bodySize;
    const std::function<void()> connected, written;
    const milliseconds silence, headerTimeout;
    HostPort dialled;  // the host, or the proxy before it
    std::string peer;  // the same for people

    std::unique_ptr<struct line> line;
    using fieldList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;
    fieldList headers{nullptr, curl_slist_free_all}, addresses{nullptr, curl_slist_free_all};
    char details[CURL_ERROR_SIZE] = "";

    phase at = phase::Connecting;
    Clock::time_point limit = Clock::time_point::max();  // of the present phase
    int connections = 0;
    bool sent = false;
    bool decoding = false;
    bool headersDone = false;
    bool waiting = false;  // curl has done what it could
    bool paused = false;   // the reader has enough for now
    bool over = false;
    CURLcode result = CURLE_OK;
    std::string arrived;
    bool handedOut = false;  // the reader has seen `arrived`
};

base::Result<> exchange::prepare(const ClientRequest& request) {
    if (!isToken(method)) return base::Error("not a valid request method: " + text::Quote(method));
    const auto pinned = addressList(request.Addresses);
    const auto proxy = pinned.empty() ? TRY(ProxyFor(url)) : std::nullopt;
    const bool encrypted = url.Scheme == "https";
    dialled = {url.HostName(), url.Port()};
    if (dialled.Port.empty()) dialled.Port = encrypted ? "443" : "80";
    if (proxy) dialled = {proxy->HostName(), proxy->Port()};
    const auto address = JoinHostPort(dialled.Host, dialled.Port);
    peer = proxy ? "the proxy " + address : address;

    // A line keeps its connection and the addresses it was told: it serves only requests that name the same.
    line = source->Take(url.Scheme + "://" + url.Host + (pinned.empty() ? "" : " at " + pinned));
    if (!pinned.empty()) {
        // For any name, so that it holds however curl spells the host; and for the port as curl counts it.
        const auto entry = "*:" + std::to_string(text::Parse<int>(dialled.Port).value_or(0)) + ":" + pinned;
        addresses.reset(curl_slist_append(nullptr, entry.c_str()));
        if (!addresses) return base::Error("out of memory");
        set(CURLOPT_RESOLVE, addresses.get());
    }
    const auto& options = source->Options;
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_ERRORBUFFER, details);
    set(CURLOPT_URL, url.Text().c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_PROXY, proxy ? proxy->Text().c_str() : "");
    set(CURLOPT_NOPROXY, "");
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(options.ConnectTimeout.count()));
    set(CURLOPT_TCP_KEEPALIVE, 1L);
    const auto keepAlive = std::max(1L, static_cast<long>(options.KeepAlive.count() / 1000));
    set(CURLOPT_TCP_KEEPIDLE, keepAlive);
    set(CURLOPT_TCP_KEEPINTVL, keepAlive);
    set(CURLOPT_OPENSOCKETFUNCTION, onSocket);
    set(CURLOPT_OPENSOCKETDATA, this);
    set(CURLOPT_PREREQFUNCTION, onConnected);
    set(CURLOPT_PREREQDATA, this);
    set(CURLOPT_HEADERFUNCTION, onHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, onBody);
    set(CURLOPT_WRITEDATA, this);
    if (encrypted && curl_easy_setopt(line->Easy, CURLOPT_SSL_CTX_FUNCTION, onEncryption) == CURLE_OK) {
        set(CURLOPT_SSL_CTX_DATA, this);
        set(CURLOPT_CAINFO, nullptr);
        set(CURLOPT_CAPATH, nullptr);
    }

    if (method == "HEAD") {
        set(CURLOPT_NOBODY, 1L);
    } else if (bodySize > 0 || method == "POST" || method == "PUT" || method == "PATCH") {
        set(CURLOPT_POST, 1L);
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(bodySize));
        set(CURLOPT_POSTFIELDS, body.c_str());
        set(CURLOPT_CUSTOMREQUEST, method.c_str());
    } else if (method != "GET") {
        set(CURLOPT_CUSTOMREQUEST, method.c_str());
    }
    return setHeaders(request);
}

base::Result<> exchange::setHeaders(const ClientRequest& request) {
    curl_slist* list = nullptr;
    auto add = [&](const std::string& field) {
        if (auto* longer = curl_slist_append(list, field.c_str())) list = longer;
        (void)headers.release();
        headers.reset(list);
    };
    for (const auto& [name, value] : request.Headers) {
        if (!isToken(name)) return base::Error("not a valid header name: " + text::Quote(name));
        if (value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos)
            return base::Error("the header " + name + " holds a line break");
        // These follow from the body that is really sent.
        if (text::EqualFold(name, "Content-Length") || text::EqualFold(name, "Transfer-Encoding")) continue;
        add(value.empty() ? name + ";" : name + ": " + value);
    }
    // What curl adds on its own: a content type for forms, and a second's wait before large bodies.
    for (const char* name : {"Accept", "Content-Type", "Expect"})
        if (!request.Headers.Has(name)) add(std::string(name) + ":");
    set(CURLOPT_HTTPHEADER, headers.get());

    decoding = method != "HEAD" && !request.Headers.Has("Accept-Encoding") && !request.Headers.Has("Range");
    if (decoding) set(CURLOPT_ACCEPT_ENCODING, "gzip");
    return {};
}

void exchange::begin() {
    at = phase::Connecting;
    waiting = false;
    over = false;
    result = CURLE_OK;
    if (auto time = source->Options.ConnectTimeout; time.count()) limit = Clock::now() + time;
    curl_multi_add_handle(line->Multi, line->Easy);
}

// The system could not look the host up: asks elsewhere and connects to the addresses found there.
base::Result<> exchange::dialDirectly(base::Context& ctx) {
    if (!source->Options.Lookup || dialled.Host.empty() || IpAddress::Parse(dialled.Host)) return {};
    const auto found = source->Options.Lookup(ctx, dialled.Host, failure().Text());
    if (found.empty()) return {};
    // The "+" lets curl forget it after a minute, so that the system is asked again.
    const auto entry = "+" + JoinHostPort(dialled.Host, dialled.Port) + ":" + addressList(found);
    addresses.reset(curl_slist_append(nullptr, entry.c_str()));
    line->Drop();
    set(CURLOPT_RESOLVE, addresses.get());
    begin();
    return drive(ctx, [&] { return headersDone; });
}

// Runs the transfer until `ready` or its end.
template <typename Ready>
base::Result<> exchange::drive(base::Context& ctx, Ready ready) {
    const auto wake = ctx.OnCancel([multi = line->Multi] { curl_multi_wakeup(multi); });
    if (std::exchange(paused, false)) {
        waiting = false;
        curl_easy_pause(line->Easy, CURLPAUSE_CONT);
    }
    while (true) {
        if (waiting) {
            const auto now = Clock::now();
            if (now >= limit) {
                over = true;
                result = CURLE_OPERATION_TIMEDOUT;
                return {};
            }
            const auto until = std::min({limit, ctx.Deadline(), now + std::chrono::minutes(1)});
            const auto wait = std::max(std::chrono::ceil<milliseconds>(until - now), milliseconds(0));
            curl_multi_poll(line->Multi, nullptr, 0, static_cast<int>(wait.count()), nullptr);
        }
        if (ctx.Cancelled()) return *ctx.Cause();

        int count = 0;
        curl_multi_perform(line->Multi, &count);
        waiting = true;
        while (const auto* message = curl_multi_info_read(line->Multi, &count)) {
            if (message->msg != CURLMSG_DONE) continue;
            over = true;
            result = message->data.result;
        }
        advance();
        if (over || ready()) return {};
    }
}

// Notes when the request has been sent: from then on the server has to answer.
void exchange::advance() {
    if (sent || get<long>(CURLINFO_REQUEST_SIZE) == 0 ||
        get<curl_off_t>(CURLINFO_SIZE_UPLOAD_T) < static_cast<curl_off_t>(bodySize))
        return;
    sent = true;
    std::string().swap(body);  // the answer may take minutes
    if (at == phase::Sending) {
        at = phase::Waiting;
        if (headerTimeout.count()) limit = Clock::now() + headerTimeout;
    }
    if (written) written();
}

// The connection stands, its encryption begins.
CURLcode exchange::onEncryption(CURL* easy, void* context, void* self) {
    auto& exchange = *static_cast<class exchange*>(self);
    SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), exchange.source->Trusted());
    exchange.at = phase::Handshaking;
    const auto time = exchange.source->Options.HandshakeTimeout;
    exchange.limit = time.count() ? Clock::now() + time : Clock::time_point::max();
    // curl goes on counting from the beginning of the request.
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, 24 * 3600 * 1000L);
    return CURLE_OK;
}

int exchange::onConnected(void* self, char*, char*, int, int) {
    auto& exchange = *static_cast<class exchange*>(self);
    // curl repeats a request when a kept connection closes without an answer. The server may have carried
    // it out all the same, so that only what changes nothing may go twice.
    const bool harmless = exchange.bodySize == 0 && (exchange.method == "GET" || exchange.method == "HEAD");
    if (exchange.connections++ > 0) return harmless ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
    exchange.at = phase::Sending;
    exchange.limit = Clock::time_point::max();
    if (exchange.connected) exchange.connected();
    return CURL_PREREQFUNC_OK;
}

curl_socket_t exchange::onSocket(void* self, curlsocktype, curl_sockaddr* address) {
    auto socket = NewSocket(address->family, address->socktype, address->protocol);
    if (!socket.IsOpen()) return CURL_SOCKET_BAD;
    const auto& exchange = *static_cast<class exchange*>(self);
    const auto dead = exchange.source->Options.DeadAfter;
    if (dead.count() && exchange.url.Scheme == "https") GiveUpAfter(socket.Number(), dead);
    return socket.Release();
}

void exchange::takeHeader(std::string_view text) {
    if (headersDone) return;  // trailers
    text = text::TrimAny(text, "\r\n");
    if (text.starts_with("HTTP/")) {
        const auto words = text::Words(text);
        Status = words.size() > 1 ? text::Parse<int>(words[1]).value_or(0) : 0;
        Headers = {};
        return;
    }
    if (!text.empty()) {
        if (auto field = text::Cut(text, ":")) Headers.Add(field->first, text::TrimAny(field->second, " \t"));
        return;
    }
    if (Status < 200 && Status != 101) return;  // "100 Continue": the answer is still to come
    if (decoding && Headers.Has("Content-Encoding")) {
        Headers.Remove("Content-Encoding");
        Headers.Remove("Content-Length");
    }
    headersDone = true;
    at = phase::Receiving;
}

base::Error networkError(const base::ErrorKind& kind, const std::string& text) {
    return base::Error(ErrNetwork, text).WithKind(kind);
}

base::Error exchange::timedOut() const {
    switch (at) {
    case phase::Connecting:
        if (lookupFailed()) return networkError(ErrNoHost, "look up " + dialled.Host + ": i/o timeout");
        return base::Error(ErrNetwork, "connect to " + peer + ": connection timed out");
    case phase::Handshaking:
        return base::Error(ErrNetwork, "connect to " + peer + ": TLS handshake timeout");
    case phase::Receiving:
        return networkError(ErrSilence, url.Host + ": " + std::string(ErrSilence.Text));
    default:
        return networkError(ErrHeaderTimeout, url.Host + ": " + std::string(ErrHeaderTimeout.Text));
    }
}

// Why the transfer ended without success, in words that name the host but nothing that was sent.
base::Error exchange::failure() const {
    const auto number = static_cast<int>(get<long>(CURLINFO_OS_ERRNO));
    switch (result) {
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
        return networkError(ErrNoHost, "look up " + dialled.Host + ": " + std::string(ErrNoHost.Text));
    case CURLE_COULDNT_CONNECT:
        if (number == ECONNREFUSED)
            return networkError(ErrRefused, "connect to " + peer + ": " + std::string(ErrRefused.Text));
        if (number) return base::Error::System("connect to " + peer, number).WithKind(ErrNetwork);
        break;
    case CURLE_OPERATION_TIMEDOUT:
        return timedOut();
    case CURLE_GOT_NOTHING:
    case CURLE_ABORTED_BY_CALLBACK:  // by onConnected
        return base::Error(ErrNetwork, url.Host + ": the connection closed without an answer: EOF");
    case CURLE_OUT_OF_MEMORY:  // curl's answer to a header field of more than 100 kB, too
        if (!headersDone) return base::Error(ErrNetwork, url.Host + ": the answer's headers are too long");
        break;
    case CURLE_PARTIAL_FILE:
    case CURLE_HTTP2_STREAM:
    case CURLE_HTTP2:
        return base::Error(ErrNetwork, url.Host + ": the answer broke off: unexpected EOF");
    case CURLE_SSL_CONNECT_ERROR:  // its words tell an http server only to who knows them
        return base::Error(ErrNetwork, url.Host + ": no encrypted connection: " + details);
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:  // "connection reset by peer" is among its words
        if (details[0]) return base::Error(ErrNetwork, url.Host + ": " + text::Lower(details));
        break;
    default:
        break;
    }
    return base::Error(ErrNetwork, url.Host + ": " + (details[0] ? details : curl_easy_strerror(result)));
}

class transport : public Transport {
public:
    explicit transport(TransportOptions options)
        : connections(std::make_shared<connectionPool>(std::move(options))) {}

    base::Result<std::unique_ptr<Response>> RoundTrip(base::Context& ctx,
                                                      const ClientRequest& request) override {
        TRY(ctx.Check());
        auto url = TRY(Url::Parse(request.Url));
        if (url.Scheme != "http" && url.Scheme != "https")
            return base::Error("not a web address (http or https): " + text::Quote(url.Scheme + ":"));
        if (url.HostName().empty()) return base::Error("no host in the address");
        auto answer = std::make_unique<exchange>(connections, std::move(url), request);
        TRY(answer->Start(ctx, request));
        return answer;
    }

    void CloseIdleConnections() override { connections->CloseIdle(); }

private:
    const std::shared_ptr<connectionPool> connections;
};

}  // namespace

std::shared_ptr<Transport> NewTransport(TransportOptions options) {
    return std::make_shared<transport>(std::move(options));
}

}  // namespace net
