/*
 * Rebuilds a converted document as a new HTML page out of listed tags and attributes, instead of
 * deleting bad parts from the old one. SanitizeConvertedHTML reads the page token by token, writes
 * kept tags and escaped text to the body, and gathers the style sheets for the head. Attribute
 * values pass through keptValue, and CSS, inline or in a sheet, through sanitizeCSS. Pictures
 * survive only as data: addresses, which an ImageInliner can make from files that lie beside the
 * page.
 */
#include "desktop/ui/workspace/documents/clean_page.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/files/files.h"
#include "base/random.h"
#include "base/text.h"
#include "internal/html/tokenizer.h"
#include "net/url.h"

namespace ui {
namespace {

using Kind = html::Token::Kind;

// 5 MiB for one image and 20 MiB for all images of a page, counted before base64 makes them a
// third larger.
constexpr std::uint64_t largestImage = 5u << 20, imagesOfPage = 20u << 20;

// clang-format off
constexpr std::string_view keptTags[] = {
    "p", "div", "span", "br", "hr", "b", "strong", "i", "em", "u", "s", "strike", "sub", "sup", "small", "font",
    "h1", "h2", "h3", "h4", "h5", "h6", "ul", "ol", "li", "dl", "dt", "dd", "table", "thead", "tbody", "tfoot",
    "tr", "td", "th", "caption", "colgroup", "col", "blockquote", "pre", "code", "a", "img"};
// These have no content, so no closing tag is written for them.
constexpr std::string_view voidTags[] = {"br", "hr", "img", "col"};
// With all that is in them.
constexpr std::string_view droppedTags[] = {
    "script", "style", "title", "iframe", "frame", "frameset", "object", "applet", "noscript", "noembed",
    "noframes", "template", "svg", "math", "select", "textarea", "button", "xmp", "plaintext", "canvas", "audio",
    "video"};
constexpr std::string_view plainAttributes[] = {
    "class", "id", "colspan", "rowspan", "align", "valign", "width", "height", "border", "cellpadding",
    "cellspacing", "dir", "lang", "title", "alt"};
constexpr std::string_view fontAttributes[] = {"face", "size", "color"};
// clang-format on

constexpr std::string_view ownStyle =
    "html{background:#fff;color:#111}"
    "body{margin:0 auto;padding:24px;max-width:820px;"
    "font:15px/1.5 -apple-system,BlinkMacSystemFont,\"Helvetica Neue\",Arial,sans-serif;"
    "overflow-wrap:anywhere;word-break:break-word}"
    "img{max-width:100%;height:auto}"
    "table{max-width:100%;border-collapse:collapse}"
    "pre{white-space:pre-wrap}"
    "@media (max-width:480px){body{padding:16px}}";

// The two lists run in parallel: "&" is at index 2 of signs and becomes entities[2], "&amp;".
// Quotes are escaped too, as the same function writes attribute values.
void appendEscaped(std::string& out, std::string_view text) {
    constexpr std::string_view signs = "<>&'\"";
    constexpr std::string_view entities[] = {"&lt;", "&gt;", "&amp;", "&#39;", "&#34;"};
    for (const char c : text) {
        if (const auto sign = signs.find(c); sign != signs.npos)
            out += entities[sign];
        else
            out += c;
    }
}

bool isInlineImage(std::string_view address) {
    static const RE2 image(R"((?i)data:image/(png|jpeg|gif|webp);base64,[a-z0-9+/=\s]*)", RE2::Latin1);
    // The full match matters: with anything after the base64 text, such as a quote or a bracket,
    // the address is refused.
    return RE2::FullMatch(address, image);
}

// Only text is lowered, so start must be given in lower case.
bool beginsWith(std::string_view text, std::string_view start) {
    return text::Lower(text.substr(0, start.size())) == start;
}

// Relative links and other schemes, javascript: among them, are not accepted.
bool safeHref(std::string_view target) {
    return beginsWith(target, "http://") || beginsWith(target, "https://") || beginsWith(target, "mailto:") ||
           target.starts_with('#');
}

// Replaces each url(...) that is no inline image with "none", so "url(a.png) red" becomes "none
// red". An inline image is written anew in double quotes.
std::string withInlineImagesOnly(std::string_view style) {
    // To a browser, the end of the text closes it too.
    static const RE2 url(R"re((?i)(url\s*\(\s*(?:"([^"]*)"|'([^']*)'|([^)]*))\s*(?:\)|$)))re", RE2::Latin1);
    std::string out;
    re2::StringPiece rest(style), whole, inDouble, inSingle, bare;
    const char* copied = style.data();
    while (RE2::FindAndConsume(&rest, url, &whole, &inDouble, &inSingle, &bare)) {
        const auto inner = !inDouble.empty() ? inDouble : !inSingle.empty() ? inSingle : bare;
        const auto address = text::Trim({inner.data(), inner.size()});
        // The pieces point into style itself: copied marks where the last match ended, and the
        // text from there to this match goes over unchanged.
        out.append(copied, whole.data());
        out += isInlineImage(address) ? fmt::format("url(\"{}\")", address) : "none";
        copied = rest.data();
    }
    return out.append(rest.data(), rest.size());
}

std::string cleanCSSOnce(std::string style) {
    static const RE2 imports(R"((?i)@import[^;]*;?)", RE2::Latin1);
    static const RE2 images(R"((?i)(?:-webkit-)?image-set\s*\(|cross-fade\s*\(|image\s*\()", RE2::Latin1);
    static const RE2 scripts(R"((?i)expression\s*\(|behavior\s*:|-moz-binding|javascript:)", RE2::Latin1);
    static const RE2 addresses(R"((?i)[a-z][a-z0-9+.-]*://[^\s"');}]*)", RE2::Latin1);
    // Backslashes go first, because a CSS escape could hide a word from the patterns below.
    // Without "<", the text cannot close the style element it is put into.
    std::erase_if(style, [](char c) { return c == '\\' || c == '<'; });
    // Before the url step, so that an import goes as a whole with its address.
    RE2::GlobalReplace(&style, imports, "");
    style = withInlineImagesOnly(style);
    // These functions can take an address as a bare string, which the url step does not see. Under
    // an unknown name the browser ignores the declaration.
    RE2::GlobalReplace(&style, images, "invalid(");
    RE2::GlobalReplace(&style, scripts, "");
    // Last, for addresses left outside url(). Inline images stay, as "data:" is not followed by
    // "//".
    RE2::GlobalReplace(&style, addresses, "");
    return std::string(text::Trim(style));
}

// Taking one thing out can join the halves of another ("@imp@import;ort"). No honest document does that.
std::string sanitizeCSS(std::string_view style) {
    const auto clean = cleanCSSOnce(std::string(style));
    // With "@imp@import;ort" the first pass leaves "@import", which a second pass would change
    // again, so the result is empty. Text that has settled after one pass is kept.
    return clean == style || cleanCSSOnce(clean) == clean ? clean : "";
}

// None: the attribute is dropped.
std::optional<std::string> keptValue(std::string_view tag, const html::Attribute& attribute,
                                     const ImageInliner& inliner) {
    const auto& name = attribute.Name;
    // Decoded before it is judged, since a browser decodes it as well: "java&#115;cript:" has to
    // be seen as what it spells. The value is escaped again when written.
    auto value = html::DecodeAttribute(attribute.Value);
    bool kept = false;
    if (tag == "a" && name == "href") {
        value = text::Trim(value);
        kept = safeHref(value);
    } else if (tag == "img" && name == "src") {
        value = text::Trim(value);
        // The inliner gives a data: address or nothing, and either must still pass isInlineImage.
        // Without an inliner a file reference fails that check and is dropped.
        if (inliner && !beginsWith(value, "data:")) value = inliner(value);
        kept = isInlineImage(value);
    } else if (name == "style") {
        value = sanitizeCSS(value);
        kept = !value.empty();
    } else {
        // What is on no list is dropped, event handlers such as onclick included.
        kept = text::IsOneOf(name, plainAttributes) || (tag == "a" && name == "name") ||
               (tag == "font" && text::IsOneOf(name, fontAttributes));
    }
    return kept ? std::optional(std::move(value)) : std::nullopt;
}

// None: the whole tag is dropped.
std::optional<std::string> sanitizeAttrs(const html::Token& tag, const ImageInliner& inliner) {
    std::string out;
    // An img is worth keeping only with a src that passed; other tags stay even without
    // attributes.
    bool shown = tag.Name != "img";
    for (const auto& attribute : tag.Attributes) {
        const auto value = keptValue(tag.Name, attribute, inliner);
        if (!value) continue;
        shown |= attribute.Name == "src";
        out += ' ' + attribute.Name + "=\"";
        appendEscaped(out, *value);
        out += '"';
    }
    return shown ? std::optional(std::move(out)) : std::nullopt;
}

// Call it just after the opening tag was read. Only tags of the same name count: a nested one
// raises depth to 2, so its closing tag does not end the skipping early. If the page ends first,
// the rest is gone with it.
void skipElement(html::Tokenizer& tokens, const std::string& name) {
    for (std::size_t depth = 1; depth > 0;) {
        const auto token = tokens.Next();
        if (!token) return;
        if (token->Name != name || token->SelfClosing) continue;
        depth = token->Type == Kind::StartTag ? depth + 1 : depth - 1;
    }
}

void appendKeptTag(std::string& body, const html::Token& tag, const ImageInliner& inliner) {
    if (tag.Type == Kind::StartTag) {
        const auto attributes = sanitizeAttrs(tag, inliner);
        if (!attributes) return;
        body += '<' + tag.Name + *attributes + '>';
    }
    // A self-closing "<p/>" is written as "<p></p>", because HTML would take it for an opening tag
    // alone.
    const bool ends = tag.Type == Kind::EndTag || tag.SelfClosing;
    if (ends && !text::IsOneOf(tag.Name, voidTags)) body += "</" + tag.Name + '>';
}

// Empty unless it names a file, and no folder on the way to it.
std::string bareFileName(std::string_view reference) {
    constexpr std::string_view scheme = "file://";
    reference = text::Trim(reference);
    if (beginsWith(reference, scheme))
        reference.remove_prefix(scheme.size());
    else if (reference.contains(':'))
        return {};
    auto name = net::Unescape(reference).value_or(std::string(reference));
    if (name.starts_with('/')) name.erase(0, 1);
    const bool bare =
        name != "." && name != ".." && name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
    return bare ? name : "";
}

}  // namespace

// The total lives in the returned function and grows from call to call, so each page needs an
// inliner of its own. An empty answer means that the image is left out.
ImageInliner NewImageInliner(std::string pagePath) {
    return [pagePath = std::move(pagePath), total = std::uint64_t(0)](std::string_view reference) mutable {
        static constexpr std::string_view accepted[] = {"image/gif", "image/png", "image/jpeg", "image/webp"};
        const auto name = bareFileName(reference);
        if (name.empty() || name == files::Base(pagePath)) return std::string();
        const auto path = files::Join(files::Folder(pagePath), name);
        // LStat does not follow links, so a link beside the page is not a regular file here and is
        // refused.
        const auto info = files::LStat(path);
        if (!info || !info->IsRegular || info->Size > largestImage || total + info->Size > imagesOfPage)
            return std::string();

        // Its start first: what is refused counts toward no limit, and may be named a million times.
        const auto type = files::ContentType(files::ReadStart(path, 512).value_or(""));
        // The type comes from the content, so the ending of the file's name plays no part.
        if (!text::IsOneOf(type, accepted)) return std::string();
        const auto bytes = files::ReadRegular(path, largestImage);
        if (!bytes) return std::string();
        // Counts the bytes that were really read, which may differ from the size seen before if
        // the file has changed.
        total += bytes->size();
        return fmt::format("data:{};base64,{}", type, base::ToBase64(*bytes));
    };
}

std::string SanitizeConvertedHTML(std::string_view page, const ImageInliner& inliner) {
    std::string styles, body;
    html::Tokenizer tokens(page);
    bool inStyle = false;
    while (const auto token = tokens.Next()) {
        const bool opens = token->Type == Kind::StartTag && !token->SelfClosing;
        // Must come before the test of droppedTags, which lists style too; there its text would be
        // skipped and the sheet lost.
        if (token->Name == "style") {
            inStyle = opens;
        } else if (text::IsOneOf(token->Name, droppedTags)) {
            // A closing or self-closing dropped tag has no content to skip and just disappears. A
            // tag on no list also vanishes, but the text inside it is kept.
            if (opens) skipElement(tokens, token->Name);
        } else if (text::IsOneOf(token->Name, keptTags)) {
            appendKeptTag(body, *token, inliner);
        } else if (inStyle) {
            // Each sheet is cleaned by itself, so one that is refused does not take the others
            // with it.
            if (const auto style = sanitizeCSS(token->Text); !style.empty())
                styles += "<style>" + style + "</style>";
        } else if (token->Type == Kind::RawText) {
            // Raw text holds no entities and is only escaped. Ordinary text is decoded first, or
            // "&lt;" would come out as "&amp;lt;".
            appendEscaped(body, token->Text);
        } else if (token->Type == Kind::Text) {
            appendEscaped(body, html::Decode(token->Text));
        }
    }
    // The policy stands before the styles, so it is in force when they are read. The page's sheets
    // follow ownStyle and win over it where the rules weigh the same.
    return fmt::format(R"(<!doctype html><html><head><meta charset="utf-8">)"
                       R"(<meta http-equiv="Content-Security-Policy" content="{}">)"
                       R"(<meta name="viewport" content="width=device-width, initial-scale=1">)"
                       "<style>{}</style>{}</head><body>{}</body></html>",
                       ConvertedPagePolicy, ownStyle, styles, body);
}

}  // namespace ui
