#pragma once
#include <stdint.h>

typedef double CGFloat;
struct CGPoint {
    CGFloat x, y;
};
struct CGSize {
    CGFloat width, height;
};
struct CGRect {
    CGPoint origin;
    CGSize size;
};

typedef const void* CFTypeRef;
typedef unsigned long CFTypeID, CFHashCode;
typedef long CFIndex;
typedef double CFTimeInterval;
typedef unsigned char Boolean;
typedef unsigned short UniChar;
typedef unsigned long UniCharCount;
typedef uint32_t UTF32Char;
typedef int32_t OSStatus;
typedef const struct __attribute__((objc_bridge(NSString))) __CFString* CFStringRef;
typedef const struct __attribute__((objc_bridge(NSArray))) __CFArray* CFArrayRef;
typedef const struct __attribute__((objc_bridge(NSDictionary))) __CFDictionary* CFDictionaryRef;
typedef const struct __attribute__((objc_bridge(NSURL))) __CFURL* CFURLRef;
typedef struct __CFBundle* CFBundleRef;
typedef struct __CFRunLoop* CFRunLoopRef;
struct CFRange {
    CFIndex location, length;
};
extern "C" {
extern const CFStringRef kCFRunLoopCommonModes;
CFHashCode CFHash(CFTypeRef);
Boolean CFEqual(CFTypeRef, CFTypeRef);
void CFRelease(CFTypeRef);
CFTypeID CFGetTypeID(CFTypeRef), CFBooleanGetTypeID();
CFRange CFRangeMake(CFIndex location, CFIndex length);
Boolean CFStringGetSurrogatePairForLongCharacter(UTF32Char, UniChar* surrogates);
CFRunLoopRef CFRunLoopGetMain();
void CFRunLoopPerformBlock(CFRunLoopRef, CFTypeRef mode, void (^)());
void CFRunLoopWakeUp(CFRunLoopRef);
}
#define CFSTR(text) ((CFStringRef)__builtin___CFStringMakeConstantString(text))
