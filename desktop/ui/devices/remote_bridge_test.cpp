#include "desktop/ui/devices/remote_bridge.h"

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"
#include "testing/desktop/desktop.h"
#include "testing/full_disk.h"
#include "testing/outcome.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class Pairing : public testing::Test {
protected:
    std::string Code() { return Desktop.Post("/api/v1/remote/pair").As<PairingResponse>().Code; }
    test::Reply Redeem(std::string code, std::string name = "") {
        return Desktop.AskWith({}, "POST", "/api/v1/remote/redeem", json::Write(RedeemRequest{code, name}));
    }
    RedeemResponse Pair(std::string name = "") { return Redeem(Code(), name).As<RedeemResponse>(); }
    auto Connect(const std::string& token) {
        return Desktop.Connect("/api/v1/agent?device_token=" + token, {});
    }
    std::string Revoke(const std::string& query) {
        return Desktop.Ask("DELETE", "/api/v1/remote/devices" + query).Text();
    }

    test::Desktop Desktop;
    const std::string File = Desktop.Store.DataFile("remote-devices.json");
};

TEST_F(Pairing, ADeviceOpensSocketsAndNothingElse) {
    const auto code = Code();
    const auto device = Redeem(" " + text::Lower(code) + " ", std::string(59, 'n') + "é").As<RedeemResponse>();
    EXPECT_EQ(device.DeviceName, std::string(59, 'n'));
    EXPECT_THAT(Redeem(code).Text(), StartsWith("401 no pairing is in progress"));
    EXPECT_THAT(files::Read(File).value(), Not(HasSubstr(device.Token)));
    EXPECT_EQ(files::Stat(File)->Mode, 0600);

    Desktop.Restart();
    const net::Headers bearer{{"Authorization", "Bearer " + device.Token}, {"Origin", "app://phone"}};
    EXPECT_TRUE(Connect(device.Token));
    EXPECT_TRUE(Desktop.Connect("/api/v1/agent", bearer));
    EXPECT_FALSE(Desktop.Connect("/api/v1/agent", {{"Authorization", "bearer " + device.Token}}));
    EXPECT_FALSE(Connect(base::Hex(base::Sha256(device.Token))));
    EXPECT_EQ(Desktop.AskWith(bearer, "GET", "/api/v1/chats").Status, 403);

    Pair();
    const auto listed = Desktop.Get("/api/v1/remote/devices").As<DevicesResponse>().Devices;
    ASSERT_EQ(listed.size(), 2);
    EXPECT_EQ(listed[0].Name, "a paired device");
    EXPECT_TRUE(listed[0].LastSeen.IsZero() && !listed[1].LastSeen.IsZero());
    EXPECT_EQ(listed[0].Token + listed[1].Token, "");
}

TEST_F(Pairing, ACodeCannotBeGuessed) {
    const auto replaced = Code(), code = Code();
    for (int i = 0; i < 4; i++) EXPECT_EQ(Redeem(replaced).Text(), "401 that code is not correct");
    EXPECT_EQ(Redeem(code, std::string(4096, 'n')).Text(), "400 invalid request body");
    EXPECT_EQ(Redeem("").Text(), "401 too many incorrect codes; the pairing was cancelled");
    EXPECT_EQ(Redeem(code).Status, 401);

    for (const auto* ending : {"/api/v1/remote/pair", "/api/v1/remote/devices"}) {
        const auto dropped = Code();
        Desktop.Ask("DELETE", ending);
        EXPECT_EQ(Redeem(dropped).Status, 401) << ending;
    }
}

TEST_F(Pairing, ACodeExpires) {
    auto now = base::Time::Now();
    RemoteBridge bridge(File, [&] { return now; });
    base::Context ctx;
    net::Request request{ctx};
    test::RecordingWriter writer;
    Call call{ctx, request, writer};
    ASSERT_TRUE(bridge.StartPairing(call));
    request.Body = writer.Body();  // which has the "code"
    now = now + 301s;
    EXPECT_EQ(test::Failure(bridge.Redeem(call)), "the pairing code expired; start a new one");
    EXPECT_THAT(test::Failure(bridge.Redeem(call)), StartsWith("no pairing is in progress"));
}

TEST_F(Pairing, RevokingClosesOnlyThatDevicesSockets) {
    const auto gone = Pair(), kept = Pair();
    const auto closing = Connect(gone.Token).value(), staying = Connect(kept.Token).value();
    {
        const test::FullDisk full;
        EXPECT_THAT(Revoke("?id=" + gone.DeviceID), StartsWith("500 "));
    }
    EXPECT_EQ(Revoke("?id=" + gone.DeviceID), R"(200 {"revoked":1})");
    EXPECT_EQ(Revoke("?id=x"), R"(404 no paired device "x")");

    base::Context whole, ctx(whole, test::Limit);
    while (closing->Read(ctx)) continue;
    EXPECT_FALSE(ctx.Cancelled());
    EXPECT_FALSE(Connect(gone.Token));
    ASSERT_TRUE(staying->Write(ctx, R"({"type":"start"})"));
    EXPECT_TRUE(staying->Read(ctx));
    EXPECT_EQ(Revoke(""), R"(200 {"revoked":1})");
}

TEST_F(Pairing, AnOlderFileLosesItsPlainTokens) {
    ASSERT_TRUE(files::WriteAtomic(File, R"([{"id":"a","token":"plain-token"},{"id":"b","token":""}])"));
    Desktop.Restart();
    EXPECT_TRUE(Connect("plain-token"));
    EXPECT_THAT(files::Read(File).value(), Not(HasSubstr("plain-token")));
    EXPECT_EQ(Revoke("?id=all"), R"(200 {"revoked":1})");
}

}  // namespace
}  // namespace ui
