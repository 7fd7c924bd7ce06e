// The page's end of the agent socket, and a desktop with a folder to work in.
#pragma once
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "desktop/ui/agent/messages.h"
#include "desktop/ui/rooms.h"
#include "testing/desktop/desktop.h"

namespace test {

// The context is held by pointer, so its address stays the same when a window is moved out of
// Start or Converse. Every message read goes into Seen in order of arrival, so a test can look
// back at what came before the one it waited for.
class Window {
public:
    explicit Window(std::unique_ptr<net::WebSocket> socket) : Socket(std::move(socket)) {}

    void Say(const ui::AgentChatClientMsg& message) { SayText(json::Write(message)); }
    void SayText(std::string_view text) { EXPECT_TRUE(Socket->Write(*ctx, text)); }

    // Reads up to the next message or event of this type. When the socket ends first, the test fails.
    ui::AgentChatServerMsg Await(std::string_view type) {
        // Looks only at what is read from now on. If "a", "b", "a" are sent, awaiting "b" and then
        // "a" gives the second "a"; the first is only in Seen.
        while (const auto message = read())
            if (TypeOf(*message) == type) return *message;
        throw std::runtime_error("no " + std::string(type) + " came, only " + json::Write(Seen));
    }

    // Gives 0 when reading ended with an error that is no close reason.
    int AwaitClose() {  // gives the code
        while (read()) {
        }
        return closed;
    }

    std::vector<std::string> Types() const {
        std::vector<std::string> types;
        for (const auto& message : Seen) types.push_back(TypeOf(message));
        return types;
    }
    // An event's own type counts before that of the message carrying it, so tests name both kinds
    // in the same way.
    static std::string TypeOf(const ui::AgentChatServerMsg& message) {
        return message.Event ? message.Event->Type : message.Type;
    }

    std::unique_ptr<net::WebSocket> Socket;
    std::vector<ui::AgentChatServerMsg> Seen;

private:
    std::optional<ui::AgentChatServerMsg> read() {
        // Each read gets a fresh limit, so a long run may take longer than Limit in all.
        base::Context limited(*ctx, Limit);
        const auto frame = Socket->Read(limited);
        if (frame) return Seen.emplace_back(json::Read<ui::AgentChatServerMsg>(frame->Data).value());
        if (const auto* reason = frame.error().As<net::CloseReason>()) closed = reason->Code;
        return std::nullopt;
    }

    std::unique_ptr<base::Context> ctx = std::make_unique<base::Context>();
    int closed = 0;
};

class AgentSocket : public testing::Test {
protected:
    AgentSocket() { EXPECT_TRUE(files::MakeFolders(folder)); }

    // In the chat "chat" and in `folder`, unless it says otherwise.
    Window Start(ui::AgentChatClientMsg start) {
        start.Type = "start";
        if (start.Model.empty()) start.Model = "large:cloud";
        if (start.ChatID.empty()) start.ChatID = "chat";
        if (start.Workspace.empty()) start.Workspace = folder;
        Window window(desktop.Connect("/api/v1/agent").value());
        window.Say(start);
        return window;
    }

    // 1000 is the WebSocket code for a normal close, so any other ending fails the test here.
    Window Converse(ui::AgentChatClientMsg start) {
        auto window = Start(std::move(start));
        EXPECT_EQ(window.AwaitClose(), 1000);
        return window;
    }

    // "role: content" of each stored message.
    std::vector<std::string> Stored() {
        std::vector<std::string> lines;
        // A chat that can't be had from the store gives no lines.
        const auto chat = desktop.Store.Chat("chat").value_or(store::Chat());
        for (const auto& message : chat.Messages) lines.push_back(message.Role + ": " + message.Content);
        return lines;
    }

    bool Idle() {
        return Eventually([&] { return !desktop.Rooms().Runs.Running("chat"); });
    }
    void Write(const std::string& name, std::string_view content) {
        ASSERT_TRUE(files::WriteAtomic(files::Join(folder, name), content));
    }
    bool Exists(const std::string& name) const { return files::Exists(files::Join(folder, name)); }
    void ModelWrites(const std::string& name) {
        engine.AnswerWithCall("write", {{"path", name.c_str()}, {"content", "x"}});
    }

    // Comes before the other two because engine refers into it and folder takes its path from its
    // home.
    Desktop desktop;
    Engine& engine = desktop.Engine;
    const std::string folder = files::Resolve(desktop.Home.File("work")).value();
};

}  // namespace test
