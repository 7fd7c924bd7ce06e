#pragma once
#include <Foundation/Foundation.h>

MACOS(11.0) @interface UTType : NSObject
+ (instancetype)typeWithFilenameExtension:(NSString*)extension;
@end
