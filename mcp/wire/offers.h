// What a server offers: tools, resources and prompts.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace mcp {

// The contents of a resource, as Text or as Blob. Nothing here forbids both; TextContent then
// shows the Text.
struct ResourceContent {
    std::string Uri;
    std::string MimeType;
    std::string Text;
    std::string Blob;  // base64
};
// A field with WhenSet is left out while it is empty; one without it, here the uri, is written
// regardless.
constexpr auto JsonFields(const ResourceContent&) {
    return json::Fields{
        json::Field("uri", &ResourceContent::Uri),
        json::Field("mimeType", &ResourceContent::MimeType, json::WhenSet),
        json::Field("text", &ResourceContent::Text, json::WhenSet),
        json::Field("blob", &ResourceContent::Blob, json::WhenSet),
    };
}

// One struct for all kinds of items, with Type telling which fields count: Text for a text, Data
// and MimeType for an image or a sound, Resource for an embedded resource, and the last three for
// a link. Nothing checks that they fit together, so readers branch on Type first.
struct Content {
    std::string Type;  // "text", "image", "audio", "resource", "resource_link"…
    std::string Text;
    std::string Data;  // base64
    std::string MimeType;
    // May be missing even when Type is "resource"; textOf then yields nothing for the item.
    std::optional<ResourceContent> Resource;
    std::string Uri, Name, Description;  // of a link to a resource
};
// WriteJson uses this table for the types other than "text". A new field added here is therefore
// not written for a text item unless WriteJson gets it too.
constexpr auto JsonFields(const Content&) {
    return json::Fields{
        json::Field("type", &Content::Type),
        json::Field("text", &Content::Text, json::WhenSet),
        json::Field("data", &Content::Data, json::WhenSet),
        json::Field("mimeType", &Content::MimeType, json::WhenSet),
        json::Field("resource", &Content::Resource, json::WhenSet),
        json::Field("uri", &Content::Uri, json::WhenSet),
        json::Field("name", &Content::Name, json::WhenSet),
        json::Field("description", &Content::Description, json::WhenSet),
    };
}
// It writes nothing but "type" and "text" for a text item.
void WriteJson(json::Writer& out, const Content& content);  // a text item has its "text" even when empty

// The server's own word on a tool: a reason for more caution, never for less.
struct ToolAnnotations {
    std::string Title;
    // Optional, so that a server that says nothing differs from one that says false.
    std::optional<bool> ReadOnlyHint;
    std::optional<bool> DestructiveHint;
    std::optional<bool> IdempotentHint;
    std::optional<bool> OpenWorldHint;

    // An unset hint and a false one are unequal, so a server that starts to state a hint has
    // changed its annotations.
    bool operator==(const ToolAnnotations&) const = default;
};
constexpr auto JsonFields(const ToolAnnotations&) {
    return json::Fields{
        json::Field("title", &ToolAnnotations::Title, json::WhenSet),
        json::Field("readOnlyHint", &ToolAnnotations::ReadOnlyHint, json::WhenSet),
        json::Field("destructiveHint", &ToolAnnotations::DestructiveHint, json::WhenSet),
        json::Field("idempotentHint", &ToolAnnotations::IdempotentHint, json::WhenSet),
        json::Field("openWorldHint", &ToolAnnotations::OpenWorldHint, json::WhenSet),
    };
}

// A tool as a server lists it. CallToolParams names it by the same Name.
struct Tool {
    std::string Name;
    std::string Description;
    // Kept as raw JSON, since nothing here looks into the schema.
    json::Raw InputSchema;
    std::optional<ToolAnnotations> Annotations;
    json::Object Meta;

    // Compares every member, Meta included, so a change in the description or the schema alone
    // makes two tools unequal. Missing annotations also differ from annotations with nothing set.
    bool operator==(const Tool&) const = default;
};
constexpr auto JsonFields(const Tool&) {
    return json::Fields{
        json::Field("name", &Tool::Name),
        json::Field("description", &Tool::Description, json::WhenSet),
        json::Field("inputSchema", &Tool::InputSchema, json::WhenSet),
        json::Field("annotations", &Tool::Annotations, json::WhenSet),
        json::Field("_meta", &Tool::Meta, json::WhenSet),
    };
}

// What a client sends to call a tool: Name picks the tool and Arguments is the object passed to
// it.
struct CallToolParams {
    std::string Name;
    json::Object Arguments;  // sent even when empty: many servers refuse a call without them
    json::Object Meta;
};
// "arguments" must stay without WhenSet, or a call without arguments would lose the field.
constexpr auto JsonFields(const CallToolParams&) {
    return json::Fields{
        json::Field("name", &CallToolParams::Name),
        json::Field("arguments", &CallToolParams::Arguments),
        json::Field("_meta", &CallToolParams::Meta, json::WhenSet),
    };
}

// The outcome of a call that reached the tool. A tool that failed says so by IsError within this
// result, which is not the same as a request answered with an RPCError.
struct CallToolResult {
    // The type needs its mcp:: because the member has the same name and would otherwise change
    // what Content means within the struct.
    std::vector<mcp::Content> Content;
    // Stays false when the server does not mention it, so silence counts as success.
    bool IsError = false;
    // TextContent falls back to this, written as JSON, only when the items give no text at all.
    json::Object StructuredContent;
    json::Object Meta;
};
constexpr auto JsonFields(const CallToolResult&) {
    return json::Fields{
        json::Field("content", &CallToolResult::Content),
        json::Field("isError", &CallToolResult::IsError, json::WhenSet),
        json::Field("structuredContent", &CallToolResult::StructuredContent, json::WhenSet),
        json::Field("_meta", &CallToolResult::Meta, json::WhenSet),
    };
}

// An entry in the list of resources. It only describes the resource; the contents travel as
// ResourceContent.
struct Resource {
    std::string Uri;
    std::string Name;
    std::string Title;
    std::string Description;
    std::string MimeType;
};
constexpr auto JsonFields(const Resource&) {
    return json::Fields{
        json::Field("uri", &Resource::Uri),
        json::Field("name", &Resource::Name, json::WhenSet),
        json::Field("title", &Resource::Title, json::WhenSet),
        json::Field("description", &Resource::Description, json::WhenSet),
        json::Field("mimeType", &Resource::MimeType, json::WhenSet),
    };
}

// Describes a value that a prompt takes, not the value itself.
struct PromptArgument {
    std::string Name;
    std::string Description;
    // Optional unless the server says otherwise.
    bool Required = false;
};
constexpr auto JsonFields(const PromptArgument&) {
    return json::Fields{
        json::Field("name", &PromptArgument::Name),
        json::Field("description", &PromptArgument::Description, json::WhenSet),
        json::Field("required", &PromptArgument::Required, json::WhenSet),
    };
}

// An entry in the list of prompts. The finished messages come separately, as a GetPromptResult.
struct Prompt {
    std::string Name;
    std::string Title;
    std::string Description;
    std::vector<PromptArgument> Arguments;
};
constexpr auto JsonFields(const Prompt&) {
    return json::Fields{
        json::Field("name", &Prompt::Name),
        json::Field("title", &Prompt::Title, json::WhenSet),
        json::Field("description", &Prompt::Description, json::WhenSet),
        json::Field("arguments", &Prompt::Arguments, json::WhenSet),
    };
}

// One message with its speaker and a single content item. SamplingMessage is an alias of this
// type, so a change here also alters what a server may send when it asks for a model's answer.
struct PromptMessage {
    std::string Role;
    mcp::Content Content;
};
constexpr auto JsonFields(const PromptMessage&) {
    return json::Fields{
        json::Field("role", &PromptMessage::Role),
        json::Field("content", &PromptMessage::Content),
    };
}

// A prompt filled in, with its messages in the order in which they are to be read.
struct GetPromptResult {
    std::string Description;
    std::vector<PromptMessage> Messages;
};
constexpr auto JsonFields(const GetPromptResult&) {
    // "messages" is written even when there are none, the description only when there is one.
    return json::Fields{
        json::Field("description", &GetPromptResult::Description, json::WhenSet),
        json::Field("messages", &GetPromptResult::Messages),
    };
}

// One page of one of the three lists.
struct Listing {
    // The one list of the three that is written even when empty, so a server without tools still
    // answers with a list.
    std::vector<Tool> Tools;
    std::vector<Resource> Resources;
    std::vector<Prompt> Prompts;
    // Empty on the last page. Otherwise the next request hands it back unchanged, as its form is
    // the server's own affair.
    std::string NextCursor;
};
constexpr auto JsonFields(const Listing&) {
    return json::Fields{
        json::Field("tools", &Listing::Tools),
        json::Field("resources", &Listing::Resources, json::WhenSet),
        json::Field("prompts", &Listing::Prompts, json::WhenSet),
        json::Field("nextCursor", &Listing::NextCursor, json::WhenSet),
    };
}

// A result as the model reads it: what is no text is only named.
std::string TextContent(const CallToolResult& result);
// "[what omitted: image/png, 8 base64 bytes]"
std::string Omitted(std::string_view what, std::string_view mimeType, std::string_view base64);

}  // namespace mcp
