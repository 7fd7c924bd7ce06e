#pragma once
#include <CoreFoundation/CoreFoundation.h>
#include <fcntl.h>  // as the real one does
#include <unistd.h>

typedef signed char BOOL;  // a bool on Apple's own processors
#define YES __objc_yes
#define NO __objc_no
#define nil nullptr

typedef long NSInteger;
typedef unsigned long NSUInteger;
typedef double NSTimeInterval;
// An NS_OPTIONS is a plain number in C++.
#define NS_OPTIONS(type, name) \
    type name;                 \
    enum : type
#define NS_ENUM(type, name) \
    enum name : type name;  \
    enum name : type
#define NS_VALID_UNTIL_END_OF_SCOPE __attribute__((objc_precise_lifetime))
#define NSTimeIntervalSince1970 978307200.0
#define MACOS(version) __attribute__((availability(macos, introduced = version)))

@class NSString, NSEnumerator, NSError;
@protocol NSObject
- (BOOL)isKindOfClass:(Class)kind;
- (BOOL)respondsToSelector:(SEL)selector;
- (BOOL)isEqual:(id)other;
@property(readonly, copy) NSString* description;
@end
__attribute__((objc_root_class))
@interface NSObject<NSObject>
+ (instancetype)new;
+ (instancetype)alloc;
- (instancetype)init;
- (id)copy;
+ (Class)class;
- (Class)class;
@end
@protocol NSCopying
@end

struct NSFastEnumerationState {
    unsigned long state;
    id __unsafe_unretained* itemsPtr;
    unsigned long* mutationsPtr;
    unsigned long extra[5];
};
@protocol NSFastEnumeration
- (NSUInteger)countByEnumeratingWithState:(NSFastEnumerationState*)state
                                  objects:(id __unsafe_unretained[])buffer
                                    count:(NSUInteger)length;
@end

typedef NS_ENUM(NSUInteger, NSStringEncoding) { NSUTF8StringEncoding = 4 };
@interface NSString : NSObject <NSCopying>
+ (instancetype)stringWithUTF8String:(const char*)text;
- (instancetype)initWithBytes:(const void*)bytes length:(NSUInteger)length encoding:(NSStringEncoding)encoding;
- (BOOL)isEqualToString:(NSString*)other;
@property(readonly) const char* UTF8String;
@property(readonly, copy) NSString* lowercaseString;
@end
extern "C" NSString* NSStringFromSelector(SEL);

@interface NSAttributedString : NSObject
@property(readonly, copy) NSString* string;
@end

@interface NSNumber : NSObject <NSCopying>
+ (NSNumber*)numberWithBool:(BOOL)value;
+ (NSNumber*)numberWithInt:(int)value;
+ (NSNumber*)numberWithDouble:(double)value;
@property(readonly) BOOL boolValue;
@property(readonly) int intValue;
@property(readonly) long longValue;
@property(readonly) double doubleValue;
@end

@interface NSArray<__covariant Item> : NSObject <NSFastEnumeration, NSCopying>
+ (instancetype)array;
+ (instancetype)arrayWithObjects:(const Item[])items count:(NSUInteger)count;
- (Item)objectAtIndexedSubscript:(NSUInteger)index;
- (BOOL)containsObject:(Item)item;
@property(readonly) NSUInteger count;
@property(readonly) Item firstObject;
@property(readonly) Item lastObject;
@end
@interface NSMutableArray<Item> : NSArray <Item>
- (void)addObject:(Item)item;
@end
@interface NSSet<__covariant Item> : NSObject
+ (instancetype)setWithObject:(Item)item;
@end
@interface NSDictionary<__covariant Key, __covariant Item> : NSObject <NSFastEnumeration, NSCopying>
+ (instancetype)dictionaryWithObjects:(const Item[])items
                              forKeys:(const Key<NSCopying>[])keys
                                count:(NSUInteger)count;
- (Item)objectForKeyedSubscript:(Key)key;
@end

@interface NSURL : NSObject <NSCopying>
+ (instancetype)URLWithString:(NSString*)address;
+ (NSURL*)fileURLWithPath:(NSString*)path;
@property(readonly, copy) NSString* absoluteString;
@property(readonly, copy) NSString* scheme;
@property(readonly, copy) NSString* path;
@property(readonly, getter=isFileURL) BOOL fileURL;
@property(readonly) const char* fileSystemRepresentation;
@end
@interface NSURLRequest : NSObject
+ (instancetype)requestWithURL:(NSURL*)url;
@property(readonly, copy) NSURL* URL;
@end
@interface NSHTTPCookie : NSObject
+ (NSArray<NSHTTPCookie*>*)cookiesWithResponseHeaderFields:(NSDictionary<NSString*, NSString*>*)fields
                                                    forURL:(NSURL*)url;
@end

@interface NSError : NSObject
@property(readonly) NSInteger code;
@property(readonly, copy) NSString* localizedDescription;
@end
@interface NSNotification : NSObject
@end
@interface NSNotificationCenter : NSObject
- (void)addObserver:(id)observer selector:(SEL)selector name:(NSString*)name object:(id)object;
@end
@interface NSBundle : NSObject
@property(class, readonly, strong) NSBundle* mainBundle;
@property(readonly, copy) NSString* bundleIdentifier;
@end
@interface NSUserDefaults : NSObject
@property(class, readonly, strong) NSUserDefaults* standardUserDefaults;
- (NSString*)stringForKey:(NSString*)key;
@end
@interface NSFileManager : NSObject
@property(class, readonly, strong) NSFileManager* defaultManager;
- (BOOL)trashItemAtURL:(NSURL*)url resultingItemURL:(NSURL**)result error:(NSError**)error;
@end
typedef NS_OPTIONS(uint64_t, NSActivityOptions) {
    NSActivityUserInitiatedAllowingIdleSystemSleep = 0x00FFFFFFULL & ~(1ULL << 20)
};
@interface NSProcessInfo : NSObject
@property(class, readonly, strong) NSProcessInfo* processInfo;
- (id<NSObject>)beginActivityWithOptions:(NSActivityOptions)options reason:(NSString*)reason;
- (void)endActivity:(id<NSObject>)activity;
@end
@interface NSObject (NSKeyValueCoding)
- (void)setValue:(id)value forKey:(NSString*)key;
@end

static inline id CFBridgingRelease(CFTypeRef __attribute__((cf_consumed)) value) {
    return (__bridge_transfer id)value;
}

// Dispatch
typedef NSObject* dispatch_queue_t;
enum qos_class_t : unsigned { QOS_CLASS_USER_INITIATED = 0x19 };
extern "C" {
dispatch_queue_t dispatch_get_main_queue();
dispatch_queue_t dispatch_get_global_queue(intptr_t identifier, uintptr_t flags);
void dispatch_async(dispatch_queue_t, void (^)());
}
