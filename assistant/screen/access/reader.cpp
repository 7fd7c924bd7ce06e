#include "assistant/screen/access/reader.h"

#include <fmt/format.h>

#include "base/text.h"

namespace screen {
namespace {

void cut(std::string& words, std::size_t bytes) { words.resize(text::CutBytes(words, bytes).size()); }

void bound(AXInfo& info) {
    cut(info.Role, 63);
    cut(info.Subrole, 63);
    cut(info.Title, 399);
    cut(info.Description, 399);
    cut(info.Help, 199);
    cut(info.Placeholder, 199);
    for (auto& child : info.ReadAhead) bound(child);
}

}  // namespace

std::string AXError(AXCode code) {
    switch (code) {
    case AXCode::SwitchedOff:
        return "Accessibility is off for Kovo Wenlo";
    case AXCode::NotImplemented:
    case AXCode::NoAction:
    case AXCode::NoAttribute:
        return "the control does not support it";
    case AXCode::NoAnswer:
        return "the app did not answer";
    case AXCode::Gone:
        return "it is no longer there";
    default:
        return fmt::format("Accessibility error {}", int(code));
    }
}

base::Error AXFailure(std::string_view step, AXCode code) { return base::Error(AXError(code)).Wrap(step); }

std::string FirstText(std::initializer_list<std::string_view> candidates) {
    for (auto candidate : candidates)
        if (auto trimmed = text::Trim(candidate); !trimmed.empty()) return std::string(trimmed);
    return "";
}

std::string ValueText(const AXValue& value) {
    if (auto* words = std::get_if<std::string>(&value)) return *words;
    if (auto* number = std::get_if<double>(&value)) return fmt::format("{:.15g}", *number);
    if (auto* flag = std::get_if<bool>(&value)) return *flag ? "1" : "0";
    return "";
}

base::Result<AXRef> AXReader::Application(const AXApp& app) {
    auto root = Port.Application(app.PID);
    if (!root) return base::Error(app.Name + " cannot be reached through Accessibility");
    // Some applications build their tree only when they are told to; the others refuse, which is fine.
    if (Registry.FirstVisit(app.PID)) root->Set(Ctx, AXFlag::ManualAccessibility);
    return root;
}

AXInfo AXReader::Info(const AXRef& object) {
    auto info = object->Info(Ctx);
    bound(info);
    return info;
}

void AXReader::Each(std::span<const AXRef> objects,
                    const std::function<bool(const AXRef&, const AXInfo&)>& visit) {
    while (!objects.empty() && !Ctx.Cancelled()) {
        for (auto& info : Port.InfoOfSome(Ctx, objects)) {
            bound(info);
            // Each further one would cost the whole time-out again.
            if (!visit(objects.front(), info) || info.Status == AXCode::NoAnswer) return;
            objects = objects.subspan(1);
        }
    }
}

AXValue AXReader::Value(const AXRef& object, const AXInfo& info, std::size_t characters) {
    if (!info.Readable() || info.Secure()) return {};
    auto value = info.Value ? *info.Value : object->Value(Ctx, characters);
    if (auto* words = std::get_if<std::string>(&value); words && characters > 0)
        words->resize(text::CutRunes(*words, characters).size());
    return value;
}

std::string AXReader::ValueNow(const AXRef& object, std::size_t characters) {
    return ValueText(Value(object, Info(object), characters));
}

std::string AXReader::ShortValue(const AXRef& object, const AXInfo& info) {
    auto words = ValueText(Value(object, info, ShortValueBytes));
    cut(words, ShortValueBytes);
    return words;
}

std::string AXReader::Name(const AXInfo& info) {
    auto name = FirstText({info.Title, info.Description});
    if (!name.empty() || !info.TitleElement) return name;
    const auto label = Info(info.TitleElement);
    name = FirstText({label.Title});
    if (name.empty()) name = FirstText({ShortValue(info.TitleElement, label)});
    if (name.ends_with(':')) name.pop_back();
    return FirstText({name});
}

Element ElementOf(AXReader& reader, const AXRef& object, const AXInfo& info) {
    const auto value = reader.Value(object, info, ShortValueBytes);
    const auto* words = std::get_if<std::string>(&value);
    const auto frame = info.Frame.value_or(Rect{});
    return {.Role = info.Role,
            .Label = FirstText({info.Title, info.Description, words ? *words : ""}),
            .Value = words ? *words : "",
            .X = int(frame.X),
            .Y = int(frame.Y),
            .Width = int(frame.Width),
            .Height = int(frame.Height)};
}

}  // namespace screen
