// The Mac's ports. They have never run: they only translate, and every decision lies above them.
#pragma once
#import <AppKit/AppKit.h>
#import <ApplicationServices/ApplicationServices.h>

#include "assistant/screen/system/manners.h"

namespace screen {

std::shared_ptr<AccessibilityPort> NewAccessibility();
std::shared_ptr<ApplicationsPort> NewApplications();
std::shared_ptr<InputPort> NewInput();
std::shared_ptr<DisplayPort> NewDisplay();

inline std::string FromCocoa(NSString* words) { return words.UTF8String ?: ""; }
NSArray<NSDictionary*>* OnScreenWindows();  // front to back; nil when they cannot be had

// Fails with "TOOL failed: " and what it said, or with the Context's cause.
base::Result<> RunTool(base::Context& ctx, std::vector<std::string> arguments);
// The file that screencapture writes with these options; empty when it wrote none.
base::Result<std::string> ScreenCapture(base::Context& ctx, std::vector<std::string> options);

}  // namespace screen
