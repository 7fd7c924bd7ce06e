#import <CoreLocation/CoreLocation.h>

#include "base/queue.h"
#include "desktop/location/location.h"

using outcomes = base::Queue<base::Result<location::Fix>>;  // only the first counts

@interface KWLocator : NSObject <CLLocationManagerDelegate>
@property CLLocationManager* manager;
@property std::shared_ptr<outcomes> done;
@end

@implementation KWLocator
- (void)locationManagerDidChangeAuthorization:(CLLocationManager*)manager {
    const auto status = manager.authorizationStatus;
    if (status == kCLAuthorizationStatusNotDetermined) return [manager requestWhenInUseAuthorization];
    if (status != kCLAuthorizationStatusRestricted && status != kCLAuthorizationStatusDenied)
        return [manager requestLocation];
    self.done->TryPush(location::ErrOff);
}
- (void)locationManager:(CLLocationManager*)manager didUpdateLocations:(NSArray<CLLocation*>*)locations {
    if (CLLocation* last = locations.lastObject)
        self.done->TryPush(
            location::Fix{last.coordinate.latitude, last.coordinate.longitude, last.horizontalAccuracy});
}
- (void)locationManager:(CLLocationManager*)manager didFailWithError:(NSError*)error {
    if (error.code != kCLErrorLocationUnknown)
        self.done->TryPush(error.code == kCLErrorDenied ? location::ErrOff : location::ErrNotFound);
}
@end

namespace location {

base::Result<Fix> locate(base::Context& ctx) {
    if (!CLLocationManager.locationServicesEnabled) return ErrOff;
    KWLocator* locator = [KWLocator new];
    locator.done = std::make_shared<outcomes>(1);
    dispatch_async(dispatch_get_main_queue(), ^{
      locator.manager = [CLLocationManager new];
      locator.manager.desiredAccuracy = kCLLocationAccuracyHundredMeters;
      locator.manager.delegate = locator;
    });
    const auto outcome = locator.done->Pop(ctx);
    dispatch_async(dispatch_get_main_queue(), ^{
      [locator.manager stopUpdatingLocation];
      locator.manager.delegate = nil;
    });
    return TRY(outcome);
}

}  // namespace location
