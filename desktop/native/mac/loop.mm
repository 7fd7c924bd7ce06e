#include "desktop/native/mac/cocoa.h"

@interface AppDelegate : NSObject <NSApplicationDelegate>
@property const native::Events* events;
@property BOOL systemShutdownInProgress;
@end

@implementation AppDelegate
- (void)applicationDidBecomeActive:(NSNotification*)notification {
    if (NSApp.activationPolicy != NSApplicationActivationPolicyAccessory) return;
    for (NSWindow* window in NSApp.windows)
        if (window.visible && window.canBecomeKeyWindow)
            return (void)[NSApp setActivationPolicy:NSApplicationActivationPolicyRegular];
    [NSApp hide:nil];
}
- (BOOL)applicationShouldHandleReopen:(NSApplication*)sender hasVisibleWindows:(BOOL)visible {
    self.events->Reopened();
    return YES;
}
// The loop's end, not AppKit's, leads to the ordered shutdown.
- (NSApplicationTerminateReply)applicationShouldTerminate:(NSApplication*)sender {
    if (self.systemShutdownInProgress) return NSTerminateNow;
    self.events->QuitRequested();
    return NSTerminateCancel;
}
- (void)systemWillPowerOff:(NSNotification*)notification {
    self.systemShutdownInProgress = YES;
}
- (void)application:(NSApplication*)application openURLs:(NSArray<NSURL*>*)urls {
    for (NSURL* url in urls)
        if ([url.scheme isEqualToString:@"kovowenlo"])
            return self.events->AddressOpened(native::FromCocoa(url.absoluteString));
}
@end

namespace native {
namespace {

// The loop notices its end only with the next event.
void stopLoop() {
    [NSApp stop:nil];
    [NSApp postEvent:[NSEvent otherEventWithType:NSEventTypeApplicationDefined
                                        location:NSZeroPoint
                                   modifierFlags:0
                                       timestamp:0
                                    windowNumber:0
                                         context:nil
                                         subtype:0
                                           data1:0
                                           data2:0]
             atStart:YES];
}

}  // namespace

base::Result<> Connect(const std::string& icon) {
    [NSApplication.sharedApplication setActivationPolicy:NSApplicationActivationPolicyAccessory];
    if (NSImage* image = [[NSImage alloc] initWithContentsOfFile:ToCocoa(icon)])
        NSApp.applicationIconImage = image;
    return {};
}

void Run(base::Context& ctx, const Events& events) {
    NS_VALID_UNTIL_END_OF_SCOPE AppDelegate* delegate = [AppDelegate new];
    delegate.events = &events;
    NSApp.delegate = delegate;
    [NSWorkspace.sharedWorkspace.notificationCenter addObserver:delegate
                                                       selector:@selector(systemWillPowerOff:)
                                                           name:NSWorkspaceWillPowerOffNotification
                                                         object:nil];
    const auto stop = ctx.OnCancel([] { Dispatch(stopLoop); });
    [NSApp run];
}

// Not through the main queue, which stands still while one of its blocks shows an alert.
void Dispatch(std::function<void()> work) {
    CFRunLoopPerformBlock(CFRunLoopGetMain(), kCFRunLoopCommonModes, ^{
      work();
    });
    CFRunLoopWakeUp(CFRunLoopGetMain());
}

Answer Ask(base::Context& ctx, const Question& question) {
    NSAlert* alert = [NSAlert new];
    alert.messageText = ToCocoa(question.Message);
    alert.informativeText = ToCocoa(question.Detail);
    [alert addButtonWithTitle:ToCocoa(question.First)];
    [alert addButtonWithTitle:ToCocoa(question.Second)];
    [NSApp activateIgnoringOtherApps:YES];
    const auto stop = ctx.OnCancel([] { Dispatch([] { [NSApp abortModal]; }); });
    const auto response = [alert runModal];
    if (ctx.Cancelled()) stopLoop();  // the first attempt has only ended the alert
    if (response == NSAlertFirstButtonReturn) return Answer::First;
    return response == NSAlertSecondButtonReturn ? Answer::Second : Answer::None;
}

void ShowAbout(const std::string& version) {
    [NSApp orderFrontStandardAboutPanelWithOptions:@{NSAboutPanelOptionApplicationVersion : ToCocoa(version)}];
    [NSApp activateIgnoringOtherApps:YES];
}

void SetAppearance(Appearance appearance) {
    NSAppearanceName name = appearance == Appearance::Dark ? NSAppearanceNameDarkAqua : NSAppearanceNameAqua;
    NSApp.appearance = appearance == Appearance::System ? nil : [NSAppearance appearanceNamed:name];
}

base::Hold BeginActivity(const std::string& reason) {
    id activity =
        [NSProcessInfo.processInfo beginActivityWithOptions:NSActivityUserInitiatedAllowingIdleSystemSleep
                                                     reason:ToCocoa(reason)];
    return base::Hold([activity] { [NSProcessInfo.processInfo endActivity:activity]; });
}

base::Result<> MoveToTrash(const std::string& path) {
    NSError* failed = nil;
    if ([NSFileManager.defaultManager trashItemAtURL:[NSURL fileURLWithPath:ToCocoa(path)]
                                    resultingItemURL:nil
                                               error:&failed])
        return {};
    return base::Error(FromCocoa(failed.localizedDescription));
}

}  // namespace native
