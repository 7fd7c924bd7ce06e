// Cocoa from C++.
#pragma once
#import <Cocoa/Cocoa.h>

#include <span>

#include "desktop/native/native.h"

namespace native {

// Bytes that are not valid UTF-8 give nil, which becomes an empty string here.
inline NSString* ToCocoa(const std::string& text) {
    return [NSString stringWithUTF8String:text.c_str()] ?: @"";
}
// A nil string yields a null pointer, which std::string must not be given.
inline std::string FromCocoa(NSString* text) { return text.UTF8String ?: ""; }

NSMenuItem* NewMenuItem(const MenuItem& item);
NSMenu* NewMenu(const std::string& title, std::span<const MenuItem> items);

}  // namespace native
