#include "assistant/screen/ports/accessibility.h"

#include "assistant/screen/system/mac/sides.h"

namespace screen {
namespace {

// In the order of their enumerations.
NSString* const actionNames[] = {@"AXPress",    @"AXPick",   @"AXConfirm", @"AXOpen",
                                 @"AXShowMenu", @"AXCancel", @"AXRaise",   @"AXScrollToVisible"};
NSString* const flagNames[] = {@"AXMain",      @"AXFocused",   @"AXSelected",
                               @"AXMinimized", @"AXFrontmost", @"AXManualAccessibility"};
NSString* const listNames[] = {@"AXWindows", @"AXRows"};
NSString* const linkNames[] = {@"AXParent",   @"AXFocusedWindow", @"AXFocusedUIElement", @"AXMenuBar",
                               @"AXChildren", @"AXCloseButton",   @"AXVerticalScrollBar"};

bool isA(id value, CFTypeID type) { return value && CFGetTypeID((__bridge CFTypeRef)value) == type; }
bool isTrue(id value) { return isA(value, CFBooleanGetTypeID()) && [value boolValue]; }

AXValue valueOf(id value) {
    if ([value isKindOfClass:NSString.class]) return FromCocoa(value);
    if ([value isKindOfClass:NSAttributedString.class]) return FromCocoa([value string]);
    if ([value isKindOfClass:NSURL.class]) return FromCocoa([value absoluteString]);
    if (isA(value, CFBooleanGetTypeID())) return isTrue(value);
    if ([value isKindOfClass:NSNumber.class]) return [value doubleValue];
    return {};
}

std::string textOf(id value) {
    const auto read = valueOf(value);
    return std::holds_alternative<std::string>(read) ? std::get<std::string>(read) : "";
}

bool unpack(id value, AXValueType type, void* to) {
    return isA(value, AXValueGetTypeID()) && AXValueGetValue((__bridge AXValueRef)value, type, to);
}

AXRef objectOf(id value);

std::vector<AXRef> objectsOf(id value) {
    std::vector<AXRef> all;
    if (![value isKindOfClass:NSArray.class]) return all;
    for (id item in value)
        if (auto each = objectOf(item)) all.push_back(std::move(each));
    return all;
}

class object : public AXObject {
public:
    explicit object(id held) : held(held) {}

    std::uint64_t Hash() const override { return CFHash(element()); }
    bool SameAs(const AXObject& other) const override {
        return CFEqual(element(), static_cast<const object&>(other).element());
    }

    AXInfo Info(base::Context&) override {
        @autoreleasepool {
            static NSArray* const names = @[
                @"AXRole", @"AXSubrole", @"AXTitle", @"AXDescription", @"AXHelp", @"AXPlaceholderValue",
                @"AXEnabled", @"AXFocused", @"AXSelected", @"AXMinimized", @"AXModal", @"AXMain", @"AXPosition",
                @"AXSize", @"AXChildren", @"AXTitleUIElement"
            ];
            CFArrayRef answered = nullptr;
            const auto code =
                AXUIElementCopyMultipleAttributeValues(element(), (__bridge CFArrayRef)names, 0, &answered);
            NSArray* values = CFBridgingRelease(answered);
            if (code != kAXErrorSuccess || values.count != names.count) return {.Status = AXCode(code ?: -1)};
            AXInfo info{.Role = textOf(values[0]),
                        .Subrole = textOf(values[1]),
                        .Title = textOf(values[2]),
                        .Description = textOf(values[3]),
                        .Help = textOf(values[4]),
                        .Placeholder = textOf(values[5]),
                        .Enabled = !isA(values[6], CFBooleanGetTypeID()) || isTrue(values[6]),
                        .Focused = isTrue(values[7]),
                        .Selected = isTrue(values[8]),
                        .Minimized = isTrue(values[9]),
                        .Modal = isTrue(values[10]),
                        .Main = isTrue(values[11]),
                        .Children = objectsOf(values[14]),
                        .TitleElement = objectOf(values[15])};
            info.ChildCount = info.Children.size();
            CGPoint at;
            CGSize size;
            if (unpack(values[12], kAXValueTypeCGPoint, &at) && unpack(values[13], kAXValueTypeCGSize, &size))
                info.Frame = Rect{at.x, at.y, size.width, size.height};
            return info;
        }
    }

    AXValue Value(base::Context&, std::size_t characters) override {
        @autoreleasepool {
            if (characters > 0 && number(@"AXNumberOfCharacters") > long(characters)) {
                const CFRange start = CFRangeMake(0, characters);
                id range = CFBridgingRelease(AXValueCreate(kAXValueTypeCFRange, &start));
                CFTypeRef part = nullptr;
                AXUIElementCopyParameterizedAttributeValue(element(), CFSTR("AXStringForRange"),
                                                           (__bridge CFTypeRef)range, &part);
                if (part) return valueOf(CFBridgingRelease(part));
            }
            return valueOf(attribute(@"AXValue"));
        }
    }

    AXRef Linked(base::Context&, AXLink link) override {
        @autoreleasepool {
            id value = attribute(linkNames[int(link)]);
            if (link != AXLink::Menu) return objectOf(value);
            for (const auto& child : objectsOf(value))
                if (textOf(static_cast<object&>(*child).attribute(@"AXRole")) == "AXMenu") return child;
            return nullptr;
        }
    }

    std::vector<AXRef> List(base::Context&, AXList list) override {
        @autoreleasepool {
            return objectsOf(attribute(listNames[int(list)]));
        }
    }

    AXMenuMarks Marks(base::Context&) override {
        @autoreleasepool {
            return {textOf(attribute(@"AXMenuItemCmdChar")), int(number(@"AXMenuItemCmdModifiers")),
                    !textOf(attribute(@"AXMenuItemMarkChar")).empty()};
        }
    }

    std::set<AXAction> Actions(base::Context&) override {
        CFArrayRef answered = nullptr;
        AXUIElementCopyActionNames(element(), &answered);
        NSArray* listed = CFBridgingRelease(answered);
        std::set<AXAction> actions;
        for (std::size_t i = 0; i < std::size(actionNames); i++)
            if ([listed containsObject:actionNames[i]]) actions.insert(AXAction(i));
        return actions;
    }

    bool TakesValue(base::Context&) override {
        Boolean settable = false;
        return AXUIElementIsAttributeSettable(element(), kAXValueAttribute, &settable) == kAXErrorSuccess &&
               settable;
    }

    AXCode Perform(base::Context&, AXAction action, std::chrono::milliseconds limit) override {
        AXUIElementSetMessagingTimeout(element(), std::chrono::duration<float>(limit).count());
        const auto code = AXUIElementPerformAction(element(), (__bridge CFStringRef)actionNames[int(action)]);
        AXUIElementSetMessagingTimeout(element(), 0);  // the process's own again
        return AXCode(code);
    }

    AXCode SetText(base::Context&, const std::string& words) override {
        return set(@"AXValue", [[NSString alloc] initWithBytes:words.data()
                                                        length:words.size()
                                                      encoding:NSUTF8StringEncoding]
                                   ?: @"");
    }
    AXCode SetNumber(base::Context&, double value) override { return set(@"AXValue", @(value)); }
    AXCode Set(base::Context&, AXFlag flag) override { return set(flagNames[int(flag)], @YES); }

private:
    AXUIElementRef element() const { return (__bridge AXUIElementRef)held; }

    id attribute(NSString* name) {
        CFTypeRef value = nullptr;
        AXUIElementCopyAttributeValue(element(), (__bridge CFStringRef)name, &value);
        return CFBridgingRelease(value);
    }

    long number(NSString* name) {
        id value = attribute(name);
        return [value isKindOfClass:NSNumber.class] ? [value longValue] : 0;
    }

    AXCode set(NSString* name, id value) {
        return AXCode(
            AXUIElementSetAttributeValue(element(), (__bridge CFStringRef)name, (__bridge CFTypeRef)value));
    }

    const id held;
};

AXRef objectOf(id value) {
    return isA(value, AXUIElementGetTypeID()) ? std::make_shared<object>(value) : nullptr;
}

class accessibility : public AccessibilityPort {
public:
    accessibility() { AXUIElementSetMessagingTimeout((__bridge AXUIElementRef)everything, AXTimeout.count()); }

    AXRef Application(int pid) override {
        return pid > 0 ? objectOf(CFBridgingRelease(AXUIElementCreateApplication(pid))) : nullptr;
    }

    Found At(base::Context&, Point point) override {
        AXUIElementRef found = nullptr;
        AXUIElementCopyElementAtPosition((__bridge AXUIElementRef)everything, point.X, point.Y, &found);
        pid_t pid = 0;
        if (found) AXUIElementGetPid(found, &pid);
        return {objectOf(CFBridgingRelease(found)), pid};
    }

private:
    const id everything = CFBridgingRelease(AXUIElementCreateSystemWide());
};

}  // namespace

std::shared_ptr<AccessibilityPort> NewAccessibility() { return std::make_shared<accessibility>(); }

}  // namespace screen
