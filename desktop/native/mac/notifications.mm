#import <UserNotifications/UserNotifications.h>

#include "desktop/native/mac/cocoa.h"

// Acts for the latest notification, which has replaced or outdated the others.
@interface KWNotifier : NSObject <UNUserNotificationCenterDelegate>
@property native::Notification latest;
@end

@implementation KWNotifier
- (void)userNotificationCenter:(UNUserNotificationCenter*)center
       willPresentNotification:(UNNotification*)notification
         withCompletionHandler:(void (^)(UNNotificationPresentationOptions))done {
    done(UNNotificationPresentationOptionBanner | UNNotificationPresentationOptionList);
}
- (void)userNotificationCenter:(UNUserNotificationCenter*)center
    didReceiveNotificationResponse:(UNNotificationResponse*)response
             withCompletionHandler:(void (^)(void))done {
    const auto latest = self.latest;
    if ([response.actionIdentifier isEqualToString:@"KOVOWENLO_RESTART"] && latest.Pressed)
        native::Dispatch(latest.Pressed);
    if ([response.actionIdentifier isEqualToString:UNNotificationDefaultActionIdentifier])
        native::Dispatch(latest.Clicked);
    done();
}
@end

namespace native {

void Notify(Notification notification, std::function<void()> delivered) {
    if (!NSBundle.mainBundle.bundleIdentifier) return;
    static KWNotifier* const notifier = [KWNotifier new];  // the centre does not keep its delegate
    notifier.latest = notification;
    UNUserNotificationCenter* center = UNUserNotificationCenter.currentNotificationCenter;
    center.delegate = notifier;

    UNMutableNotificationContent* content = [UNMutableNotificationContent new];
    content.title = ToCocoa(notification.Title);
    content.body = ToCocoa(notification.Body);
    if (!notification.Button.empty()) {
        content.categoryIdentifier = @"KOVOWENLO_UPDATE_READY";
        auto* button = [UNNotificationAction actionWithIdentifier:@"KOVOWENLO_RESTART"
                                                            title:ToCocoa(notification.Button)
                                                          options:0];
        auto* category = [UNNotificationCategory categoryWithIdentifier:content.categoryIdentifier
                                                                actions:@[ button ]
                                                      intentIdentifiers:@[]
                                                                options:0];
        [center setNotificationCategories:[NSSet setWithObject:category]];
    }
    auto* request = [UNNotificationRequest requestWithIdentifier:ToCocoa(notification.ID)
                                                         content:content
                                                         trigger:nil];
    const auto added = ^(NSError* failed) {
      if (!failed) Dispatch(delivered);
    };
    const auto answered = ^(BOOL granted, NSError*) {
      if (granted) [center addNotificationRequest:request withCompletionHandler:added];
    };
    [center requestAuthorizationWithOptions:UNAuthorizationOptionAlert | UNAuthorizationOptionSound
                          completionHandler:answered];
}

}  // namespace native
