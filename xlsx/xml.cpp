/*
 * Loads XML text into pugixml trees under limits on marks and depth, finds and adds elements
 * whatever prefix they carry, and turns trees and cell text back into strings. Parse and
 * ParseAround both go through load, so the limits hold for a whole document and for each batch of
 * one. Name and Prefix split an element's name at its colon; the lookups compare by the first, and
 * Append takes the second from the parent.
 */
#include "xlsx/xml.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace xlsx::xml {
namespace {

// Without the first, a cell that holds one blank is lost. Entities of a DOCTYPE are never expanded.
constexpr auto options = pugi::parse_ws_pcdata_single | pugi::parse_default | pugi::parse_declaration;
constexpr std::ptrdiff_t maxMarks = 4'000'000;  // each takes some 60 bytes of memory
constexpr int maxDepth = 200;
constexpr std::size_t batchBytes = 128 << 10;

struct depthLimit : pugi::xml_tree_walker {
    // False ends the walk and makes traverse fail. Top elements have depth 0, so 200 levels pass
    // and the 201st does not.
    bool for_each(Node&) override { return depth() < maxDepth; }
};

struct stringWriter : pugi::xml_writer {
    void write(const void* data, std::size_t size) override {
        Out.append(static_cast<const char*>(data), size);
    }
    std::string Out;
};

base::Result<> load(pugi::xml_document& document, std::string_view text, unsigned flags) {
    // An element needs a '<' and an attribute a '=', so their sum is an upper bound for both. A
    // text with no more bytes than the limit cannot exceed it, which spares the count.
    if (std::ssize(text) > maxMarks && std::ranges::count(text, '<') + std::ranges::count(text, '=') > maxMarks)
        return base::Error("its XML has too many elements");
    const auto outcome = document.load_buffer(text.data(), text.size(), flags);
    if (!outcome) return base::Error(fmt::format("its XML is damaged: {}", outcome.description()));
    depthLimit limit;
    if (!document.traverse(limit)) return base::Error("its XML is nested too deeply");
    return {};
}

std::string_view rootPrefix(std::string_view text) {
    // Skips the declaration, comments and DOCTYPE. In an empty text size() - 1 wraps around to
    // npos, which equals `at`, so the loop does not run.
    auto at = text.find('<');
    while (at < text.size() - 1 && (text[at + 1] == '?' || text[at + 1] == '!')) at = text.find('<', at + 1);
    if (at == text.npos) return {};
    const auto name = text.substr(at + 1, text.find_first_of(" \t\r\n>", at) - at - 1);
    return name.substr(0, name.find(':') + 1);
}

std::optional<char32_t> escapeAt(std::string_view text) {
    if (text.size() < 7 || !text.starts_with("_x") || text[6] != '_') return std::nullopt;
    unsigned rune = 0;
    // All four digits must be read: "_x00G0_" stops at the G and stays plain text.
    if (std::from_chars(&text[2], &text[6], rune, 16).ptr != &text[6]) return std::nullopt;
    return rune;
}

}  // namespace

base::Result<pugi::xml_document> Parse(std::string_view text) {
    pugi::xml_document document;
    TRY(load(document, text, options));
    // It is written in UTF-8, whatever it was.
    if (auto encoding = document.first_child().attribute("encoding")) encoding = "UTF-8";
    return document;
}

// Items are visited before the surrounding XML is parsed, so an error can still come after `visit`
// has run. The nodes it gets die with their batch and must not be kept.
base::Result<pugi::xml_document> ParseAround(std::string_view text, std::string_view list,
                                             std::string_view item,
                                             const std::function<base::Result<>(Node)>& visit) {
    const auto prefix = rootPrefix(text);
    const auto opening = text.find('>', text.find(fmt::format("<{}{}", prefix, list)));
    const auto closing = text.rfind(fmt::format("</{}{}", prefix, list));
    if (opening == text.npos || closing == text.npos || closing < opening) {  // empty, or in UTF-16
        auto document = TRY(Parse(text));
        const auto root = document.document_element();
        auto holder = Name(root) == list ? root : Child(root, list);
        for (auto node : Children(holder, item)) TRY(visit(node));
        holder.remove_children();
        return document;
    }
    const auto itemEnd = fmt::format("</{}{}>", prefix, item);
    for (auto rest = text.substr(opening + 1, closing - opening - 1); !rest.empty();) {
        // A batch ends after the first closing item tag found past batchBytes, so no such item is
        // split. Without one, the rest goes as the last batch.
        const auto cut = rest.find(itemEnd, batchBytes);
        const auto size = cut == rest.npos ? rest.size() : cut + itemEnd.size();
        pugi::xml_document batch;
        // A batch has no single root element, which only parse_fragment accepts.
        TRY(load(batch, rest.substr(0, size), options | pugi::parse_fragment));
        for (auto node : Children(batch, item)) TRY(visit(node));
        rest.remove_prefix(size);
    }
    // Joins the text up to the list's opening tag to that from its closing tag, so the list stays,
    // with its attributes but empty.
    return Parse(std::string(text.substr(0, opening + 1)) + std::string(text.substr(closing)));
}

std::string Print(Node node) {
    stringWriter writer;
    node.print(writer, "", pugi::format_raw, pugi::encoding_utf8);
    return std::move(writer.Out);
}

std::string_view Prefix(Node node) {
    const std::string_view name = node.name();
    // Without a colon, npos + 1 wraps to 0 and the prefix is empty.
    return name.substr(0, name.find(':') + 1);
}

std::string_view Name(Node node) { return node.name() + Prefix(node).size(); }

Node Child(Node parent, std::string_view name) {
    return parent.find_child([&](Node child) { return Name(child) == name; });
}

std::vector<Node> Children(Node parent, std::string_view name) {
    std::vector<Node> found;
    for (auto child : parent)
        if (Name(child) == name) found.push_back(child);
    return found;
}

Node Append(Node parent, std::string_view name) {
    return parent.append_child(fmt::format("{}{}", Prefix(parent), name).c_str());
}

// With children a, b, d and `after` {a, b}, a new c lands behind b. If none of `after` is present,
// it becomes the first child.
Node Ensure(Node parent, std::string_view name, std::initializer_list<std::string_view> after) {
    if (const auto found = Child(parent, name)) return found;
    Node last;
    for (auto child : parent)
        if (text::IsOneOf(Name(child), after)) last = child;
    const auto made = Append(parent, name);
    last ? parent.insert_move_after(made, last) : parent.prepend_move(made);
    return made;
}

pugi::xml_attribute Attribute(Node node, const char* name) {
    const auto found = node.attribute(name);
    return found ? found : node.append_attribute(name);
}

std::string AttributesExcept(Node node, std::initializer_list<std::string_view> names) {
    std::string out;
    for (auto attribute : node.attributes()) {
        // Unlike elements, attributes are compared with their prefix.
        if (text::IsOneOf(attribute.name(), names)) continue;
        out.append(" ").append(attribute.name()).append("=\"");
        AppendEscaped(out, attribute.value());
        out += '"';
    }
    return out;
}

void AppendEscaped(std::string& out, std::string_view text) {
    for (const char c : text) {
        switch (c) {
        case '&':
            out += "&amp;";
            break;
        case '<':
            out += "&lt;";
            break;
        case '>':
            out += "&gt;";
            break;
        case '"':
            out += "&quot;";
            break;
        case '\'':
            out += "&apos;";
            break;
        case '\t':
        case '\n':
        case '\r':
            // A parser turns a literal tab or line break in an attribute into a blank; a reference
            // such as "&#10;" survives.
            out += fmt::format("&#{};", int(c));
            break;
        default:
            out += c;
        }
    }
}

std::string EncodeText(std::string_view text) {
    std::string out;
    while (!text.empty()) {
        const auto rune = text::FirstRune(text);
        const bool control = rune.Value < ' ' && rune.Value != '\t' && rune.Value != '\n' && rune.Value != '\r';
        // Text that already looks like an escape has its underscore encoded: "_x0041_" becomes
        // "_x005F_x0041_", which DecodeText turns back into "_x0041_".
        if (control || rune.Value == 0xFFFE || rune.Value == 0xFFFF || escapeAt(text))
            out += fmt::format("_x{:04X}_", unsigned(rune.Value));
        else
            text::AppendRune(out, rune.Value);
        text.remove_prefix(rune.Size);
    }
    return out;
}

std::string DecodeText(std::string_view text) {
    if (!text.contains("_x")) return std::string(text);
    std::string out;
    while (!text.empty()) {
        const auto rune = escapeAt(text);
        if (rune)
            text::AppendRune(out, *rune);
        else
            out += text[0];
        // Skips the whole escape, so a decoded underscore cannot start another one.
        text.remove_prefix(rune ? 7 : 1);
    }
    return out;
}

std::string RichText(Node holder) {
    // Only direct `t` children and those of runs count; a missing one adds an empty string.
    std::string out = Child(holder, "t").text().get();
    for (auto run : Children(holder, "r")) out += Child(run, "t").text().get();
    return DecodeText(out);
}

}  // namespace xlsx::xml
