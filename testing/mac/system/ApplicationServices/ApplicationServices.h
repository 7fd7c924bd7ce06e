#pragma once
#include <Foundation/Foundation.h>

// Core Graphics
typedef int32_t CGError;
enum : CGError { kCGErrorSuccess = 0 };
typedef uint32_t CGDirectDisplayID, CGWindowID;
typedef uint16_t CGKeyCode;
typedef struct __CGEvent* CGEventRef;
typedef struct __CGEventSource* CGEventSourceRef;
#define kCGNullWindowID ((CGWindowID)0)
#define kCGAnyInputEventType ((CGEventType)(~0))
typedef NS_OPTIONS(uint32_t, CGWindowListOption) {
    kCGWindowListOptionOnScreenOnly = 1 << 0,
    kCGWindowListExcludeDesktopElements = 1 << 4
};
typedef NS_OPTIONS(uint64_t, CGEventFlags) {
    kCGEventFlagMaskShift = 0x20000,
    kCGEventFlagMaskControl = 0x40000,
    kCGEventFlagMaskAlternate = 0x80000,
    kCGEventFlagMaskCommand = 0x100000
};
typedef NS_ENUM(uint32_t, CGMouseButton) { kCGMouseButtonLeft, kCGMouseButtonRight, kCGMouseButtonCenter };
typedef NS_ENUM(uint32_t, CGScrollEventUnit) { kCGScrollEventUnitPixel, kCGScrollEventUnitLine };
typedef NS_ENUM(uint32_t, CGEventTapLocation) { kCGHIDEventTap };
typedef NS_ENUM(int32_t, CGEventSourceStateID) { kCGEventSourceStateHIDSystemState = 1 };
typedef NS_ENUM(uint32_t, CGEventField) { kCGMouseEventClickState = 1 };
typedef NS_ENUM(uint32_t, CGEventType) {
    kCGEventLeftMouseDown = 1,
    kCGEventLeftMouseUp = 2,
    kCGEventRightMouseDown = 3,
    kCGEventRightMouseUp = 4,
    kCGEventMouseMoved = 5,
    kCGEventLeftMouseDragged = 6,
    kCGEventRightMouseDragged = 7,
    kCGEventKeyDown = 10,
    kCGEventOtherMouseDown = 25,
    kCGEventOtherMouseUp = 26,
    kCGEventOtherMouseDragged = 27
};
extern "C" {
extern const CFStringRef kCGWindowLayer, kCGWindowOwnerPID, kCGWindowBounds, kCGWindowName, kCGWindowOwnerName,
    kCGWindowNumber;
CGPoint CGPointMake(CGFloat x, CGFloat y);
bool CGRectMakeWithDictionaryRepresentation(CFDictionaryRef, CGRect*);
CGError CGGetActiveDisplayList(uint32_t most, CGDirectDisplayID*, uint32_t* count);
CGDirectDisplayID CGMainDisplayID();
CGRect CGDisplayBounds(CGDirectDisplayID);
CFArrayRef CGWindowListCopyWindowInfo(CGWindowListOption, CGWindowID relativeTo);
CGError CGWarpMouseCursorPosition(CGPoint);
CGEventRef CGEventCreate(CGEventSourceRef);
CGPoint CGEventGetLocation(CGEventRef);
CGEventRef CGEventCreateMouseEvent(CGEventSourceRef, CGEventType, CGPoint, CGMouseButton);
CGEventRef CGEventCreateKeyboardEvent(CGEventSourceRef, CGKeyCode, bool down);
CGEventRef CGEventCreateScrollWheelEvent(CGEventSourceRef, CGScrollEventUnit, uint32_t wheels, int32_t, ...);
void CGEventPost(CGEventTapLocation, CGEventRef);
void CGEventSetFlags(CGEventRef, CGEventFlags);
void CGEventSetIntegerValueField(CGEventRef, CGEventField, int64_t);
void CGEventKeyboardSetUnicodeString(CGEventRef, UniCharCount, const UniChar*);
CFTimeInterval CGEventSourceSecondsSinceLastEventType(CGEventSourceStateID, CGEventType);
bool CGPreflightScreenCaptureAccess(), CGRequestScreenCaptureAccess(), CGPreflightPostEventAccess();
}

// Accessibility
typedef const struct __attribute__((objc_bridge(id))) __AXUIElement* AXUIElementRef;
typedef const struct __attribute__((objc_bridge(id))) __AXValue* AXValueRef;
typedef NS_ENUM(int32_t, AXError) { kAXErrorSuccess = 0 };
typedef NS_ENUM(uint32_t, AXValueType) {
    kAXValueTypeCGPoint = 1,
    kAXValueTypeCGSize = 2,
    kAXValueTypeCFRange = 4
};
typedef NS_OPTIONS(uint32_t, AXCopyMultipleAttributeOptions) { kAXCopyMultipleAttributeOptionStopOnError = 1 };
#define kAXValueAttribute CFSTR("AXValue")
#define kAXFocusedApplicationAttribute CFSTR("AXFocusedApplication")
extern "C" {
extern CFStringRef kAXTrustedCheckOptionPrompt;
Boolean AXIsProcessTrusted();
Boolean AXIsProcessTrustedWithOptions(CFDictionaryRef);
CFTypeID AXUIElementGetTypeID(), AXValueGetTypeID();
AXValueRef AXValueCreate(AXValueType, const void*);
Boolean AXValueGetValue(AXValueRef, AXValueType, void*);
AXUIElementRef AXUIElementCreateSystemWide();
AXUIElementRef AXUIElementCreateApplication(pid_t);
AXError AXUIElementSetMessagingTimeout(AXUIElementRef, float seconds);
AXError AXUIElementGetPid(AXUIElementRef, pid_t*);
AXError AXUIElementCopyElementAtPosition(AXUIElementRef application, float x, float y, AXUIElementRef*);
AXError AXUIElementCopyAttributeValue(AXUIElementRef, CFStringRef name, CFTypeRef*);
AXError AXUIElementCopyMultipleAttributeValues(AXUIElementRef, CFArrayRef names, AXCopyMultipleAttributeOptions,
                                               CFArrayRef*);
AXError AXUIElementCopyParameterizedAttributeValue(AXUIElementRef, CFStringRef name, CFTypeRef parameter,
                                                   CFTypeRef*);
AXError AXUIElementIsAttributeSettable(AXUIElementRef, CFStringRef name, Boolean*);
AXError AXUIElementSetAttributeValue(AXUIElementRef, CFStringRef name, CFTypeRef);
AXError AXUIElementCopyActionNames(AXUIElementRef, CFArrayRef*);
AXError AXUIElementPerformAction(AXUIElementRef, CFStringRef name);
}
