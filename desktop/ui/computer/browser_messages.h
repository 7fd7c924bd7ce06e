// What the Browser panel and the server say to each other. The browser's state and events pass through as they
// are (assistant/browser/tab/state.h).
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "assistant/browser/tab/destinations.h"
#include "assistant/browser/tab/state.h"

namespace ui {

// From the panel. browser_commands.cpp lists the types.
struct BrowserClientMsg {
    std::string Type;
    std::string Tab;                    // empty: the watched one
    std::optional<std::string> Follow;  // a chat; empty: none
    std::optional<browser::Viewport> Panel;
    std::string Input;  // from the address field
    std::string URL;
    std::string Mode;  // a colour scheme or a device
    std::string Text;
    bool Accept = false;
    std::vector<std::string> Paths;
    std::optional<browser::MouseInput> Mouse;
    std::optional<browser::KeyInput> Key;
    std::string Folder;  // in which to look for files to suggest
    int Picker = 0;
    int Index = 0;
    bool Cancel = false;
    bool Background = false;
};
constexpr auto JsonFields(const BrowserClientMsg&) {
    using json::Field, json::WhenSet;
    using Msg = BrowserClientMsg;
    return json::Fields{
        Field("type", &Msg::Type),
        Field("tab", &Msg::Tab, WhenSet),
        Field("follow", &Msg::Follow, WhenSet),
        Field("panel", &Msg::Panel, WhenSet),
        Field("input", &Msg::Input, WhenSet),
        Field("url", &Msg::URL, WhenSet),
        Field("mode", &Msg::Mode, WhenSet),
        Field("text", &Msg::Text, WhenSet),
        Field("accept", &Msg::Accept, WhenSet),
        Field("paths", &Msg::Paths, WhenSet),
        Field("mouse", &Msg::Mouse, WhenSet),
        Field("key", &Msg::Key, WhenSet),
        Field("folder", &Msg::Folder, WhenSet),
        Field("picker", &Msg::Picker, WhenSet),
        Field("index", &Msg::Index, WhenSet),
        Field("cancel", &Msg::Cancel, WhenSet),
        Field("background", &Msg::Background, WhenSet),
    };
}

struct BrowserErrorReply {
    std::string Message;
    std::string Type = "error";
};
constexpr auto JsonFields(const BrowserErrorReply&) {
    return json::Fields{
        json::Field("message", &BrowserErrorReply::Message),
        json::Field("type", &BrowserErrorReply::Type),
    };
}

struct BrowserSuggestionsReply {
    std::string Input;
    std::vector<browser::Destination> Items;
    std::string Type = "suggestions";
};
constexpr auto JsonFields(const BrowserSuggestionsReply&) {
    return json::Fields{
        json::Field("input", &BrowserSuggestionsReply::Input),
        json::Field("items", &BrowserSuggestionsReply::Items),
        json::Field("type", &BrowserSuggestionsReply::Type),
    };
}

struct BrowserClipboardReply {
    std::string Tab, Text;
    std::string Type = "clipboard";
};
constexpr auto JsonFields(const BrowserClipboardReply&) {
    return json::Fields{
        json::Field("tab", &BrowserClipboardReply::Tab),
        json::Field("text", &BrowserClipboardReply::Text),
        json::Field("type", &BrowserClipboardReply::Type),
    };
}

// Before each picture, in the page's pixels.
struct BrowserFrameHeader {
    double Height = 0, ScrollX = 0, ScrollY = 0;
    std::string Tab;
    double Width = 0;
};
constexpr auto JsonFields(const BrowserFrameHeader&) {
    return json::Fields{
        json::Field("h", &BrowserFrameHeader::Height),   json::Field("sx", &BrowserFrameHeader::ScrollX),
        json::Field("sy", &BrowserFrameHeader::ScrollY), json::Field("tab", &BrowserFrameHeader::Tab),
        json::Field("w", &BrowserFrameHeader::Width),
    };
}

struct RevealRequest {
    std::string GUID;
};
constexpr auto JsonFields(const RevealRequest&) {
    return json::Fields{json::Field("guid", &RevealRequest::GUID)};
}

struct RevealResponse {
    bool OK = true;
};
constexpr auto JsonFields(const RevealResponse&) {
    return json::Fields{json::Field("ok", &RevealResponse::OK)};
}

struct UploadResponse {
    std::vector<std::string> Paths;
};
constexpr auto JsonFields(const UploadResponse&) {
    return json::Fields{json::Field("paths", &UploadResponse::Paths, json::NullWhenEmpty)};
}

}  // namespace ui
