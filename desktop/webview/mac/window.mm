// The page reaches under a transparent title bar. The application is in the Dock only while the window shows.
#import <WebKit/WebKit.h>

#include "desktop/native/mac/cocoa.h"
#include "desktop/webview/surface.h"

using native::FromCocoa;
using native::ToCocoa;

@interface KWView : WKWebView <WKScriptMessageHandler, WKNavigationDelegate, WKUIDelegate, NSWindowDelegate>
@property const webview::SurfaceOptions* options;
@end

@implementation KWView
- (void)userContentController:(WKUserContentController*)content
      didReceiveScriptMessage:(WKScriptMessage*)message {
    if ([message.body isKindOfClass:NSString.class]) self.options->OnMessage(FromCocoa(message.body));
}
- (void)webView:(WKWebView*)view
    decidePolicyForNavigationAction:(WKNavigationAction*)action
                    decisionHandler:(void (^)(WKNavigationActionPolicy))decide {
    const bool refused =
        action.targetFrame.mainFrame && !self.options->MayShow(FromCocoa(action.request.URL.absoluteString));
    decide(refused ? WKNavigationActionPolicyCancel : WKNavigationActionPolicyAllow);
}
- (WKWebView*)webView:(WKWebView*)view
    createWebViewWithConfiguration:(WKWebViewConfiguration*)configuration
               forNavigationAction:(WKNavigationAction*)action
                    windowFeatures:(WKWindowFeatures*)features {
    if (action.request.URL) self.options->OnNewWindow(FromCocoa(action.request.URL.absoluteString));
    return nil;
}
- (void)webView:(WKWebView*)view
    runJavaScriptConfirmPanelWithMessage:(NSString*)message
                        initiatedByFrame:(WKFrameInfo*)frame
                       completionHandler:(void (^)(BOOL))answer {
    answer(self.options->Confirm(FromCocoa(message)));
}
- (void)willOpenMenu:(NSMenu*)menu withEvent:(NSEvent*)event {
    [super willOpenMenu:menu withEvent:event];
    NSArray* staying = @[
        @"cut", @"copy", @"paste", @"paste and match style", @"select all", @"undo", @"redo", @"inspect element"
    ];
    NSArray* editing = @[ @"cut:", @"copy:", @"paste:", @"selectAll:" ];
    for (NSMenuItem* item in [menu.itemArray copy])
        if (![staying containsObject:item.title.lowercaseString] &&
            !(item.action && [editing containsObject:NSStringFromSelector(item.action)]))
            [menu removeItem:item];

    const auto items = self.options->ContextItems();
    if (!items.empty() && menu.numberOfItems > 0) [menu insertItem:NSMenuItem.separatorItem atIndex:0];
    for (NSInteger position = 0; const auto& item : items) {
        native::MenuItem made{.Title = item.Label};
        if (item.Enabled) made.Action = std::bind_front(self.options->OnContextItem, item.Label);
        [menu insertItem:native::NewMenuItem(item.Separator ? native::Separator : made) atIndex:position++];
    }
}
- (BOOL)windowShouldClose:(NSWindow*)window {
    [NSApp hide:nil];
    return NO;
}
- (void)windowDidChangeOcclusionState:(NSNotification*)notification {
    self.options->OnVisibility(self.window.visible && !self.window.miniaturized && !NSApp.hidden);
}
- (void)windowWillEnterFullScreen:(NSNotification*)notification {
    self.window.toolbar.visible = NO;
}
- (void)windowDidExitFullScreen:(NSNotification*)notification {
    self.window.toolbar.visible = YES;
}
@end

namespace webview {
namespace {

WKContentWorld* privateWorld() { return [WKContentWorld worldWithName:@"kovowenlo"]; }

KWView* newView(const SurfaceOptions& options) {
    WKWebViewConfiguration* configuration = [WKWebViewConfiguration new];
    configuration.websiteDataStore = WKWebsiteDataStore.nonPersistentDataStore;
    for (NSString* key in @[ @"fullScreenEnabled", @"javaScriptCanAccessClipboard", @"DOMPasteAllowed" ])
        [configuration.preferences setValue:@YES forKey:key];
    [configuration.preferences setValue:@(options.Debug) forKey:@"developerExtrasEnabled"];
    // Not without a press: a frame could carry the task's files off that way.
    configuration.preferences.javaScriptCanOpenWindowsAutomatically = NO;
    if (@available(macOS 14, *))
        configuration.preferences.inactiveSchedulingPolicy = WKInactiveSchedulingPolicyNone;

    KWView* view = [[KWView alloc] initWithFrame:NSZeroRect configuration:configuration];
    view.options = &options;
    view.navigationDelegate = view;
    view.UIDelegate = view;
    if (@available(macOS 13.3, *)) view.inspectable = options.Debug;
    [configuration.userContentController addScriptMessageHandler:view
                                                    contentWorld:privateWorld()
                                                            name:@"external"];
    return view;
}

NSWindow* newWindow() {
    const auto style = NSWindowStyleMaskTitled | NSWindowStyleMaskClosable | NSWindowStyleMaskMiniaturizable |
                       NSWindowStyleMaskResizable | NSWindowStyleMaskUnifiedTitleAndToolbar |
                       NSWindowStyleMaskFullSizeContentView;
    NSWindow* window = [[NSWindow alloc] initWithContentRect:NSZeroRect
                                                   styleMask:style
                                                     backing:NSBackingStoreBuffered
                                                       defer:NO];
    window.releasedWhenClosed = NO;
    window.toolbar = [[NSToolbar alloc] initWithIdentifier:@"KovoWenloToolbar"];
    window.toolbar.displayMode = NSToolbarDisplayModeIconOnly;
    window.toolbarStyle = NSWindowToolbarStyleUnified;
    window.titleVisibility = NSWindowTitleHidden;
    window.titlebarAppearsTransparent = YES;
    window.titlebarSeparatorStyle = NSTitlebarSeparatorStyleNone;
    return window;
}

void setMainMenu(const std::vector<native::Menu>& menus) {
    NSApp.mainMenu = [NSMenu new];
    for (const auto& menu : menus) {
        NSMenu* made = native::NewMenu(menu.Title, menu.Items);
        [NSApp.mainMenu addItemWithTitle:made.title action:nil keyEquivalent:@""].submenu = made;
        if (menu.Title == "Window") NSApp.windowsMenu = made;
        if (menu.Title == "Help") NSApp.helpMenu = made;
    }
}

class cocoaSurface : public Surface {
public:
    explicit cocoaSurface(SurfaceOptions given) : options(std::move(given)) {
        window.title = ToCocoa(options.Title);
        window.contentView = view;
        window.delegate = view;
        setMainMenu(options.Menus);
    }
    ~cocoaSurface() override {
        [view.configuration.userContentController removeAllScriptMessageHandlers];
        window.delegate = nil;
        [window close];
    }

    void AddScript(World world, const std::string& source) override {
        auto* script = [[WKUserScript alloc]
              initWithSource:ToCocoa(source)
               injectionTime:WKUserScriptInjectionTimeAtDocumentStart
            forMainFrameOnly:YES
              inContentWorld:world == World::Page ? WKContentWorld.pageWorld : privateWorld()];
        [view.configuration.userContentController addUserScript:script];
    }
    void Eval(const std::string& script) override {
        [view evaluateJavaScript:ToCocoa(script) completionHandler:nil];
    }

    void Navigate(const std::string& address, const Cookie& cookie) override {
        NSURL* url = [NSURL URLWithString:ToCocoa(address)];
        NSDictionary* header = @{
            @"Set-Cookie" : ToCocoa(cookie.Name + "=" + cookie.Value + "; Path=/; HttpOnly; SameSite=Strict")
        };
        NSHTTPCookie* made = [NSHTTPCookie cookiesWithResponseHeaderFields:header forURL:url].firstObject;
        KWView* loading = view;
        [view.configuration.websiteDataStore.httpCookieStore setCookie:made
                                                     completionHandler:^{
                                                       [loading loadRequest:[NSURLRequest requestWithURL:url]];
                                                     }];
    }

    double Zoom() const override { return view.pageZoom; }
    void SetZoom(double factor) override { view.pageZoom = factor; }

    void SetSize(Size size, Hint hint) override {
        const auto points = NSMakeSize(size.Width, size.Height);
        if (hint == Hint::Minimum) return [window setContentMinSize:points];
        const auto fixed = window.styleMask & ~NSWindowStyleMaskResizable;
        window.styleMask = hint == Hint::Fixed ? fixed : fixed | NSWindowStyleMaskResizable;
        [window setContentSize:points];
        [window center];
    }

    void Show() override {
        [NSApp setActivationPolicy:NSApplicationActivationPolicyRegular];
        [NSApp unhide:nil];
        [NSApp activateIgnoringOtherApps:YES];
        [window makeKeyAndOrderFront:nil];
    }
    void Hide() override {
        [NSApp setActivationPolicy:NSApplicationActivationPolicyAccessory];
        [window orderOut:nil];
    }

    void Drag() override {
        const auto at = [window convertPointFromScreen:NSEvent.mouseLocation];
        [window performWindowDragWithEvent:[NSEvent mouseEventWithType:NSEventTypeLeftMouseDown
                                                              location:at
                                                         modifierFlags:0
                                                             timestamp:NSTimeIntervalSince1970
                                                          windowNumber:window.windowNumber
                                                               context:nil
                                                           eventNumber:0
                                                            clickCount:1
                                                              pressure:1]];
    }
    void DoubleClick() override {
        NSString* action = [NSUserDefaults.standardUserDefaults stringForKey:@"AppleActionOnDoubleClick"];
        if ([action isEqualToString:@"Minimize"]) return [window performMiniaturize:nil];
        [window performZoom:nil];
    }

private:
    const SurfaceOptions options;
    NSWindow* const window = newWindow();
    KWView* const view = newView(options);
};

}  // namespace

std::unique_ptr<Surface> Surface::New(SurfaceOptions options) {
    return std::make_unique<cocoaSurface>(std::move(options));
}

}  // namespace webview
