// What the client does when a server's certificate is not to be trusted.
#include <gmock/gmock.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <signal.h>

#include <future>

#include "net/client.h"
#include "testing/home.h"
#include "testing/sockets/raw_server.h"

namespace net {
namespace {

using testing::HasSubstr;

// Speaks https with a certificate that it signed itself; the file is what a client has to trust.
class secureServer {
public:
    // Makes a key and a certificate for the given name, hands both to the TLS context and writes
    // the certificate to the file. The members, the listening server among them, exist before this
    // body runs, so clients may connect only once the constructor has returned.
    secureServer(const std::string& name, const std::string& file) {
        signal(SIGPIPE, SIG_IGN);  // OpenSSL's own writes raise it when the client has gone
        EVP_PKEY* key = EVP_EC_gen("P-256");
        X509* certificate = X509_new();
        // Versions count from zero: 2 stands for version 3, the one that allows extensions.
        X509_set_version(certificate, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
        // Valid from a minute ago for an hour to come, in seconds from now.
        X509_gmtime_adj(X509_getm_notBefore(certificate), -60);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
        X509_set_pubkey(certificate, key);
        auto* subject = X509_get_subject_name(certificate);
        X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("test"),
                                   -1, -1, 0);
        // Issuer and subject are the same, which makes the certificate self-signed.
        X509_set_issuer_name(certificate, subject);
        auto* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, name.c_str());
        // Adds a copy, so the extension is freed right after.
        X509_add_ext(certificate, names, -1);
        X509_EXTENSION_free(names);
        // Signing comes last because the signature covers everything set above.
        X509_sign(certificate, key, EVP_sha256());
        // The context takes its own references to certificate and key; the ones held here are
        // released below.
        SSL_CTX_use_certificate(context.get(), certificate);
        SSL_CTX_use_PrivateKey(context.get(), key);
        auto* out = BIO_new_file(file.c_str(), "w");
        PEM_write_bio_X509(out, certificate);
        BIO_free(out);
        X509_free(certificate);
        EVP_PKEY_free(key);
    }

    std::string Url() const {
        // The address is replaced by a name because the client compares the host in the URL with
        // the names in the certificate.
        return "https://localhost" + server.Address().substr(server.Address().find(':'));
    }
    std::string LastRequest;  // when the client has its answer

private:
    void serve(test::RawConnection& connection) {
        std::unique_ptr<SSL, decltype(&SSL_free)> encrypted(SSL_new(context.get()), SSL_free);
        SSL_set_fd(encrypted.get(), connection.Socket());
        char request[4096];
        int size = 0;
        // A failed handshake leaves size at 0, and LastRequest stays empty. The one read expects
        // the whole request to fit into the buffer.
        if (SSL_accept(encrypted.get()) == 1) size = SSL_read(encrypted.get(), request, sizeof request);
        if (size <= 0) return;
        // Stored before the answer goes out, so it is there once the client has that answer.
        LastRequest.assign(request, static_cast<std::size_t>(size));
        constexpr std::string_view answer = "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nsecret";
        SSL_write(encrypted.get(), answer.data(), answer.size());
        SSL_shutdown(encrypted.get());
    }

    // Stands before the server, so it is there for the first connection and is destroyed after the
    // last.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context{SSL_CTX_new(TLS_server_method()),
                                                                    SSL_CTX_free};
    test::RawServer server{[this](test::RawConnection& connection) { serve(connection); }};
};

TEST(Encryption, TrustsOnlyKnownCertificatesOfTheRightHost) {
    const test::TemporaryHome home;
    const struct {
        std::string_view name;
        bool trusted;
        std::string_view want;
    } cases[] = {
        {"DNS:localhost", true, ""},
        {"DNS:localhost", false, "self-signed certificate"},
        {"DNS:other.test", true, "no alternative certificate subject name matches"},
    };
    for (const auto& c : cases) {
        secureServer server(std::string(c.name), home.File("certificate"));
        // Nothing is written to "none", so the client then knows no certificate that vouches for
        // the server.
        const test::Variable trust("SSL_CERT_FILE", c.trusted ? home.File("certificate") : home.File("none"));
        // A new transport for each case, since a pool loads its trusted certificates once and
        // would keep those of the case before.
        const Client client{.Transport = NewTransport()};
        base::Context ctx;
        auto response = client.Do(ctx, {.Url = server.Url(), .Headers = {{"Authorization", "me"}}});
        if (c.want.empty()) {
            ASSERT_TRUE(response) << response.error().Text();
            EXPECT_EQ(ReadAll(ctx, **response).value(), "secret");
            EXPECT_THAT(server.LastRequest, HasSubstr("Authorization: me"));
            continue;
        }
        ASSERT_FALSE(response);
        EXPECT_THAT(response.error().Text(), HasSubstr(c.want));
        // The request with its Authorization header must not have left the client before the
        // certificate was checked.
        EXPECT_EQ(server.LastRequest, "");
    }
}

TEST(Encryption, GivesUpOnAServerThatDoesNotAnswerTheHandshake) {
    using namespace std::chrono_literals;
    // Accepts the connection but does not reply to the client's first TLS message, so only the
    // handshake's own limit of 50 ms ends the wait.
    test::RawServer silent([](test::RawConnection& connection) { connection.WaitForEnd(); });
    const Client client{.Transport = NewTransport({.HandshakeTimeout = 50ms})};
    base::Context ctx;
    auto response = client.Do(ctx, {.Url = "https://" + silent.Address()});
    ASSERT_FALSE(response);
    EXPECT_EQ(response.error().Text(), "connect to " + silent.Address() + ": TLS handshake timeout");
}

}  // namespace
}  // namespace net
