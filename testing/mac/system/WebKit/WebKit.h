#pragma once
#include <AppKit/AppKit.h>

@class WKWebView, WKUserContentController;
@interface WKContentWorld : NSObject
@property(class, readonly) WKContentWorld* pageWorld;
+ (WKContentWorld*)worldWithName:(NSString*)name;
@end
@interface WKScriptMessage : NSObject
@property(readonly, copy) id body;
@end
@protocol WKScriptMessageHandler <NSObject>
- (void)userContentController:(WKUserContentController*)content
      didReceiveScriptMessage:(WKScriptMessage*)message;
@end
typedef NS_ENUM(NSInteger, WKUserScriptInjectionTime) {
    WKUserScriptInjectionTimeAtDocumentStart,
    WKUserScriptInjectionTimeAtDocumentEnd
};
@interface WKUserScript : NSObject
- (instancetype)initWithSource:(NSString*)source
                 injectionTime:(WKUserScriptInjectionTime)time
              forMainFrameOnly:(BOOL)mainOnly
                inContentWorld:(WKContentWorld*)world;
@end
@interface WKUserContentController : NSObject
- (void)addUserScript:(WKUserScript*)script;
- (void)addScriptMessageHandler:(id<WKScriptMessageHandler>)handler
                   contentWorld:(WKContentWorld*)world
                           name:(NSString*)name;
- (void)removeAllScriptMessageHandlers;
@end

@interface WKHTTPCookieStore : NSObject
- (void)setCookie:(NSHTTPCookie*)cookie completionHandler:(void (^)())done;
@end
@interface WKWebsiteDataStore : NSObject
+ (WKWebsiteDataStore*)nonPersistentDataStore;
@property(readonly) WKHTTPCookieStore* httpCookieStore;
@end
typedef NS_ENUM(NSInteger, WKInactiveSchedulingPolicy) {
    WKInactiveSchedulingPolicySuspend,
    WKInactiveSchedulingPolicyThrottle,
    WKInactiveSchedulingPolicyNone
};
@interface WKPreferences : NSObject
@property BOOL javaScriptCanOpenWindowsAutomatically;
@property WKInactiveSchedulingPolicy inactiveSchedulingPolicy MACOS(14.0);
@end
@interface WKWebViewConfiguration : NSObject
@property(strong) WKPreferences* preferences;
@property(strong) WKUserContentController* userContentController;
@property(strong) WKWebsiteDataStore* websiteDataStore;
@end

@interface WKFrameInfo : NSObject
@property(readonly, getter=isMainFrame) BOOL mainFrame;
@end
@interface WKWindowFeatures : NSObject
@end
@interface WKNavigationAction : NSObject
@property(readonly, copy) WKFrameInfo* targetFrame;
@property(readonly, copy) NSURLRequest* request;
@end
typedef NS_ENUM(NSInteger, WKNavigationActionPolicy) {
    WKNavigationActionPolicyCancel,
    WKNavigationActionPolicyAllow
};
@protocol WKNavigationDelegate <NSObject>
@optional
- (void)webView:(WKWebView*)view
    decidePolicyForNavigationAction:(WKNavigationAction*)action
                    decisionHandler:(void (^)(WKNavigationActionPolicy))decide;
@end
@protocol WKUIDelegate <NSObject>
@optional
- (WKWebView*)webView:(WKWebView*)view
    createWebViewWithConfiguration:(WKWebViewConfiguration*)configuration
               forNavigationAction:(WKNavigationAction*)action
                    windowFeatures:(WKWindowFeatures*)features;
- (void)webView:(WKWebView*)view
    runJavaScriptConfirmPanelWithMessage:(NSString*)message
                        initiatedByFrame:(WKFrameInfo*)frame
                       completionHandler:(void (^)(BOOL))answer;
@end

@class WKNavigation;
@interface WKWebView : NSView
- (instancetype)initWithFrame:(NSRect)frame configuration:(WKWebViewConfiguration*)configuration;
@property(readonly, copy) WKWebViewConfiguration* configuration;
@property(weak) id<WKNavigationDelegate> navigationDelegate;
@property(weak) id<WKUIDelegate> UIDelegate;
@property CGFloat pageZoom;
@property(getter=isInspectable) BOOL inspectable MACOS(13.3);
- (WKNavigation*)loadRequest:(NSURLRequest*)request;
- (void)evaluateJavaScript:(NSString*)script completionHandler:(void (^)(id, NSError*))done;
@end
