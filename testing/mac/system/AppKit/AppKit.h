#pragma once
#include <Foundation/Foundation.h>

typedef CGPoint NSPoint;
typedef CGSize NSSize;
typedef CGRect NSRect;
extern "C" {
extern const NSPoint NSZeroPoint;
extern const NSRect NSZeroRect;
}
NSSize NSMakeSize(CGFloat width, CGFloat height);

@class NSWindow, NSMenu, NSEvent, NSImage, NSRunningApplication, NSAppearance;

typedef NS_OPTIONS(NSUInteger, NSEventModifierFlags) { NSEventModifierFlagOption = 1 << 19 };
typedef NS_ENUM(NSUInteger, NSEventType) { NSEventTypeLeftMouseDown = 1, NSEventTypeApplicationDefined = 15 };
@class NSGraphicsContext;
@interface NSEvent : NSObject
@property(class, readonly) NSPoint mouseLocation;
+ (NSEvent*)otherEventWithType:(NSEventType)type
                      location:(NSPoint)location
                 modifierFlags:(NSEventModifierFlags)flags
                     timestamp:(NSTimeInterval)time
                  windowNumber:(NSInteger)number
                       context:(NSGraphicsContext*)unused
                       subtype:(short)subtype
                         data1:(NSInteger)first
                         data2:(NSInteger)second;
+ (NSEvent*)mouseEventWithType:(NSEventType)type
                      location:(NSPoint)location
                 modifierFlags:(NSEventModifierFlags)flags
                     timestamp:(NSTimeInterval)time
                  windowNumber:(NSInteger)number
                       context:(NSGraphicsContext*)unused
                   eventNumber:(NSInteger)event
                    clickCount:(NSInteger)clicks
                      pressure:(float)pressure;
@end

@interface NSImage : NSObject
- (instancetype)initWithContentsOfFile:(NSString*)path;
@property NSSize size;
@end

@interface NSResponder : NSObject
@end
@interface NSView : NSResponder
- (instancetype)initWithFrame:(NSRect)frame;
- (void)willOpenMenu:(NSMenu*)menu withEvent:(NSEvent*)event;
@property(readonly, weak) NSWindow* window;
@end
@interface NSControl : NSView
@end
@interface NSButton : NSControl
@property(copy) NSString* title;
@property(strong) NSImage* image;
@end

@interface NSMenuItem : NSObject <NSCopying>
@property(class, readonly, strong) NSMenuItem* separatorItem;
- (instancetype)initWithTitle:(NSString*)title action:(SEL)action keyEquivalent:(NSString*)key;
@property(copy) NSString* title;
@property(strong) NSMenu* submenu;
@property NSEventModifierFlags keyEquivalentModifierMask;
@property(weak) id target;
@property SEL action;
@end
@interface NSMenu : NSObject <NSCopying>
- (instancetype)initWithTitle:(NSString*)title;
@property(copy) NSString* title;
@property(copy) NSArray<NSMenuItem*>* itemArray;
@property(readonly) NSInteger numberOfItems;
- (void)addItem:(NSMenuItem*)item;
- (void)insertItem:(NSMenuItem*)item atIndex:(NSInteger)index;
- (void)removeItem:(NSMenuItem*)item;
- (NSMenuItem*)addItemWithTitle:(NSString*)title action:(SEL)action keyEquivalent:(NSString*)key;
@end

@interface NSStatusBarButton : NSButton
@end
@interface NSStatusItem : NSObject
@property(readonly, strong) NSStatusBarButton* button;
@property(strong) NSMenu* menu;
@end
extern "C" const CGFloat NSVariableStatusItemLength;
@interface NSStatusBar : NSObject
@property(class, readonly, strong) NSStatusBar* systemStatusBar;
- (NSStatusItem*)statusItemWithLength:(CGFloat)length;
- (void)removeStatusItem:(NSStatusItem*)item;
@end

typedef NS_ENUM(NSUInteger, NSToolbarDisplayMode) { NSToolbarDisplayModeIconOnly = 2 };
@interface NSToolbar : NSObject
- (instancetype)initWithIdentifier:(NSString*)identifier;
@property NSToolbarDisplayMode displayMode;
@property(getter=isVisible) BOOL visible;
@end

typedef NS_OPTIONS(NSUInteger, NSWindowStyleMask) {
    NSWindowStyleMaskTitled = 1 << 0,
    NSWindowStyleMaskClosable = 1 << 1,
    NSWindowStyleMaskMiniaturizable = 1 << 2,
    NSWindowStyleMaskResizable = 1 << 3,
    NSWindowStyleMaskUnifiedTitleAndToolbar = 1 << 12,
    NSWindowStyleMaskFullSizeContentView = 1 << 15
};
typedef NS_ENUM(NSUInteger, NSBackingStoreType) { NSBackingStoreBuffered = 2 };
typedef NS_ENUM(NSInteger, NSWindowTitleVisibility) { NSWindowTitleVisible, NSWindowTitleHidden };
typedef NS_ENUM(NSInteger, NSWindowToolbarStyle) { NSWindowToolbarStyleUnified = 3 };
typedef NS_ENUM(NSInteger, NSTitlebarSeparatorStyle) { NSTitlebarSeparatorStyleNone = 1 };
@protocol NSWindowDelegate <NSObject>
@optional
- (BOOL)windowShouldClose:(NSWindow*)window;
- (void)windowDidChangeOcclusionState:(NSNotification*)notification;
- (void)windowWillEnterFullScreen:(NSNotification*)notification;
- (void)windowDidExitFullScreen:(NSNotification*)notification;
@end
@interface NSWindow : NSResponder
- (instancetype)initWithContentRect:(NSRect)rect
                          styleMask:(NSWindowStyleMask)style
                            backing:(NSBackingStoreType)backing
                              defer:(BOOL)defer;
@property(copy) NSString* title;
@property(strong) NSView* contentView;
@property(weak) id<NSWindowDelegate> delegate;
@property NSWindowStyleMask styleMask;
@property(strong) NSToolbar* toolbar;
@property NSWindowToolbarStyle toolbarStyle MACOS(11.0);
@property NSWindowTitleVisibility titleVisibility;
@property BOOL titlebarAppearsTransparent;
@property NSTitlebarSeparatorStyle titlebarSeparatorStyle MACOS(11.0);
@property(getter=isReleasedWhenClosed) BOOL releasedWhenClosed;
@property(readonly, getter=isVisible) BOOL visible;
@property(readonly, getter=isMiniaturized) BOOL miniaturized;
@property(readonly) BOOL canBecomeKeyWindow;
@property(readonly) NSInteger windowNumber;
- (void)close;
- (void)center;
- (void)orderOut:(id)sender;
- (void)makeKeyAndOrderFront:(id)sender;
- (void)performMiniaturize:(id)sender;
- (void)performZoom:(id)sender;
- (void)setContentSize:(NSSize)size;
- (void)setContentMinSize:(NSSize)size;
- (NSPoint)convertPointFromScreen:(NSPoint)point;
- (void)performWindowDragWithEvent:(NSEvent*)event;
@end

typedef NSInteger NSModalResponse;
enum : NSModalResponse {
    NSModalResponseOK = 1,
    NSAlertFirstButtonReturn = 1000,
    NSAlertSecondButtonReturn = 1001,
};
@interface NSPanel : NSWindow
@property(getter=isFloatingPanel) BOOL floatingPanel;
@end
@class UTType;
@interface NSSavePanel : NSPanel
@property(copy) NSURL* directoryURL;
@property(copy) NSArray<UTType*>* allowedContentTypes MACOS(11.0);
@property BOOL allowsOtherFileTypes;
@property BOOL canCreateDirectories;
@property BOOL showsHiddenFiles;
@property(copy) NSString* nameFieldStringValue;
- (void)beginWithCompletionHandler:(void (^)(NSModalResponse))answer;
- (void)cancel:(id)sender;
@end
@interface NSOpenPanel : NSSavePanel
+ (NSOpenPanel*)openPanel;
@property(readonly, copy) NSArray<NSURL*>* URLs;
@property BOOL allowsMultipleSelection;
@property BOOL canChooseDirectories;
@property BOOL canChooseFiles;
@end
@interface NSAlert : NSObject
@property(copy) NSString* messageText;
@property(copy) NSString* informativeText;
- (NSButton*)addButtonWithTitle:(NSString*)title;
- (NSModalResponse)runModal;
@end

typedef NSString* NSAppearanceName;
extern "C" const NSAppearanceName NSAppearanceNameAqua, NSAppearanceNameDarkAqua;
@interface NSAppearance : NSObject
+ (NSAppearance*)appearanceNamed:(NSAppearanceName)name;
@end

typedef NS_ENUM(NSInteger, NSApplicationActivationPolicy) {
    NSApplicationActivationPolicyRegular,
    NSApplicationActivationPolicyAccessory,
    NSApplicationActivationPolicyProhibited
};
typedef NS_OPTIONS(NSUInteger, NSApplicationActivationOptions) { NSApplicationActivateAllWindows = 1 << 0 };
typedef NS_ENUM(NSUInteger, NSApplicationTerminateReply) {
    NSTerminateCancel,
    NSTerminateNow,
    NSTerminateLater
};
typedef NSString* NSAboutPanelOptionKey;
extern "C" const NSAboutPanelOptionKey NSAboutPanelOptionApplicationVersion;
@class NSApplication;
@protocol NSApplicationDelegate <NSObject>
@optional
- (void)applicationDidBecomeActive:(NSNotification*)notification;
- (BOOL)applicationShouldHandleReopen:(NSApplication*)sender hasVisibleWindows:(BOOL)visible;
- (NSApplicationTerminateReply)applicationShouldTerminate:(NSApplication*)sender;
- (void)application:(NSApplication*)application openURLs:(NSArray<NSURL*>*)urls;
@end
@interface NSApplication : NSResponder
@property(class, readonly, strong) NSApplication* sharedApplication;
@property(weak) id<NSApplicationDelegate> delegate;
@property(readonly, getter=isActive) BOOL active;
@property(readonly, getter=isHidden) BOOL hidden;
@property(readonly, copy) NSArray<NSWindow*>* windows;
@property(strong) NSMenu* mainMenu;
@property(strong) NSMenu* windowsMenu;
@property(strong) NSMenu* helpMenu;
@property(strong) NSImage* applicationIconImage;
@property(strong) NSAppearance* appearance;
- (NSApplicationActivationPolicy)activationPolicy;
- (BOOL)setActivationPolicy:(NSApplicationActivationPolicy)policy;
- (void)hide:(id)sender;
- (void)unhide:(id)sender;
- (void)run;
- (void)stop:(id)sender;
- (void)abortModal;
- (void)postEvent:(NSEvent*)event atStart:(BOOL)first;
- (void)activateIgnoringOtherApps:(BOOL)force;
- (void)yieldActivationToApplication:(NSRunningApplication*)application MACOS(14.0);
- (void)orderFrontStandardAboutPanelWithOptions:(NSDictionary<NSAboutPanelOptionKey, id>*)options;
@end
extern "C" NSApplication* NSApp;

@interface NSRunningApplication : NSObject
@property(class, readonly, strong) NSRunningApplication* currentApplication;
+ (instancetype)runningApplicationWithProcessIdentifier:(pid_t)pid;
@property(readonly, getter=isTerminated) BOOL terminated;
@property(readonly) NSApplicationActivationPolicy activationPolicy;
@property(readonly, copy) NSString* localizedName;
@property(readonly, copy) NSString* bundleIdentifier;
@property(readonly, copy) NSURL* bundleURL;
@property(readonly) pid_t processIdentifier;
- (BOOL)terminate;
- (BOOL)activateWithOptions:(NSApplicationActivationOptions)options;
- (BOOL)activateFromApplication:(NSRunningApplication*)application
                        options:(NSApplicationActivationOptions)options MACOS(14.0);
@end
extern "C" NSString* const NSWorkspaceWillPowerOffNotification;
@interface NSWorkspace : NSObject
@property(class, readonly, strong) NSWorkspace* sharedWorkspace;
@property(readonly, strong) NSNotificationCenter* notificationCenter;
@property(readonly, copy) NSArray<NSRunningApplication*>* runningApplications;
@property(readonly, strong) NSRunningApplication* frontmostApplication;
@end
