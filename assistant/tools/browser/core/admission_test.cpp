#include "assistant/tools/browser/core/admission.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "assistant/tools/args/test_workspace.h"
#include "base/text.h"

namespace tools {
namespace {

// Hosts are addresses or "localhost", so nothing is looked up; and nothing is ever connected to.
TEST(Admission, OpensTheWebThisMachineAndTheWorkingFolder) {
    const test::Workspace work;
    work.Write("100% sure.html", "");
    work.Write("docs/a.html", "");
    work.Write("../secret.html", "");
    ASSERT_EQ(::symlink("../secret.html", work.File("link.html").c_str()), 0);
    const auto* schemes = "only http, https and file:// addresses inside the working directory can be opened";
    const struct {
        const char *typed, *answer;  // WORK: the working folder
    } cases[] = {
        {" localhost:3000 ", "http://localhost:3000"},
        {"HTTP://127.0.0.1/a b?c d", "HTTP://127.0.0.1/a b?c d"},
        {"About:Blank", "About:Blank"},
        {"100% sure.html", "file://WORK/100%25%20sure.html"},
        {"file://LOCALHOSTWORK/docs/a.html#top", "file://LOCALHOSTWORK/docs/a.html#top"},
        {"192.168.1.1", "192.168.1.1 resolves to a private network address; the browser opens public sites"},
        {"http://169.254.169.254/", "169.254.169.254 resolves to a link-local address"},
        {"http://0xc0a80101/", "the host \"0xc0a80101\" ends in a number"},
        {"http://１９２.168.1.1/", "the host \"１９２.168.1.1\" is not ASCII"},
        // To a browser the backslash ends the host, and the second is an address without one.
        {"http://192.168.1.1\\@localhost/", "only http and https can be fetched, not \"\""},
        {"http:///192.168.1.1/", "the URL has no host"},
        {"about:settings", schemes},
        {"view-source:file:///etc/passwd", schemes},
        {"data:text/html,hi", schemes},
        {"docs/", "WORK/docs/ is a directory, not a page"},
        {"file://WORK/no.html", "WORK/no.html does not exist in the working directory"},
        {"link.html", "WORK/link.html does not exist in the working directory"},
        {"file://WORK/%2e%2e/secret.html", "WORK/../secret.html is outside the working directory (WORK)"},
        {"/etc/passwd", "/etc/passwd is outside the working directory (WORK); the browser opens local files"},
        {"file://server/a.html", "a file:// address may not name a host"},
        {"file://", "that file address names no file"},
    };
    base::Context ctx;
    for (const auto& c : cases) {
        const auto address = AdmitAddress(ctx, text::ReplaceAll(c.typed, "WORK", work.Path()), work.Path());
        EXPECT_THAT(text::ReplaceAll(address ? *address : address.error().Text(), work.Path(), "WORK"),
                    testing::StartsWith(c.answer))
            << c.typed;
    }
    EXPECT_EQ(AdmitAddress(ctx, work.File("docs/a.html"), "").error().Text(),
              "this session has no working directory, so a local file cannot be opened");
    EXPECT_THAT(AgentAddress("cheap flights", work.Path()), testing::EndsWith("=cheap+flights"));
}

}  // namespace
}  // namespace tools
