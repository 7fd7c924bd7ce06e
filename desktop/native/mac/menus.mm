#include "desktop/native/mac/cocoa.h"

@interface KWActionItem : NSMenuItem
@property(copy) void (^work)(void);
@end

@implementation KWActionItem
- (void)chosen:(id)sender {
    self.work();
}
@end

namespace native {
namespace {

SEL selectorOf(Role role) {
    // clang-format off
    switch (role) {
        case Role::Hide:
        case Role::CloseWindow:     return @selector(hide:);
        case Role::HideOthers:      return @selector(hideOtherApplications:);
        case Role::ShowAll:         return @selector(unhideAllApplications:);
        case Role::Undo:            return @selector(undo:);
        case Role::Redo:            return @selector(redo:);
        case Role::Cut:             return @selector(cut:);
        case Role::Copy:            return @selector(copy:);
        case Role::Paste:           return @selector(paste:);
        case Role::SelectAll:       return @selector(selectAll:);
        case Role::Minimize:        return @selector(performMiniaturize:);
        case Role::Zoom:            return @selector(performZoom:);
        case Role::BringAllToFront: return @selector(arrangeInFront:);
        default:                    return nil;
    }
    // clang-format on
}

class barItem : public StatusItem {
public:
    explicit barItem(std::string iconFolder) : iconFolder(std::move(iconFolder)) {}
    ~barItem() override { [NSStatusBar.systemStatusBar removeStatusItem:item]; }

    void Show(const std::string& icon, const std::vector<MenuItem>& items) override {
        NSImage* image = [[NSImage alloc] initWithContentsOfFile:ToCocoa(iconFolder + "/" + icon + ".svg")];
        image.size = NSMakeSize(18, 18);
        item.button.image = image;
        item.button.title = image ? @"" : @"KovoWenlo";
        item.menu = NewMenu("", items);
    }

private:
    const std::string iconFolder;
    NSStatusItem* const item = [NSStatusBar.systemStatusBar statusItemWithLength:NSVariableStatusItemLength];
};

}  // namespace

NSMenuItem* NewMenuItem(const MenuItem& item) {
    if (item.Role == Role::Separator) return NSMenuItem.separatorItem;
    KWActionItem* made = [[KWActionItem alloc] initWithTitle:ToCocoa(item.Title)
                                                      action:selectorOf(item.Role)
                                               keyEquivalent:ToCocoa(std::string(1, item.Key))];
    if (item.Role == Role::HideOthers) made.keyEquivalentModifierMask |= NSEventModifierFlagOption;
    if (const auto action = item.Action) {
        made.work = ^{
          Dispatch(action);
        };
        made.target = made;
        made.action = @selector(chosen:);
    }
    return made;
}

NSMenu* NewMenu(const std::string& title, std::span<const MenuItem> items) {
    NSMenu* menu = [[NSMenu alloc] initWithTitle:ToCocoa(title)];
    for (const auto& item : items) [menu addItem:NewMenuItem(item)];
    return menu;
}

std::unique_ptr<StatusItem> StatusItem::New(const std::string& iconFolder) {
    return std::make_unique<barItem>(iconFolder);
}

}  // namespace native
