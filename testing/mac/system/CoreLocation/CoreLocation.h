#pragma once
#include <Foundation/Foundation.h>

typedef double CLLocationDegrees, CLLocationAccuracy;
struct CLLocationCoordinate2D {
    CLLocationDegrees latitude, longitude;
};
typedef NS_ENUM(int, CLAuthorizationStatus) {
    kCLAuthorizationStatusNotDetermined,
    kCLAuthorizationStatusRestricted,
    kCLAuthorizationStatusDenied,
    kCLAuthorizationStatusAuthorizedAlways
};
typedef NS_ENUM(NSInteger, CLError) { kCLErrorLocationUnknown, kCLErrorDenied };
extern "C" const CLLocationAccuracy kCLLocationAccuracyHundredMeters;
@interface CLLocation : NSObject
@property(readonly) CLLocationCoordinate2D coordinate;
@property(readonly) CLLocationAccuracy horizontalAccuracy;
@end
@class CLLocationManager;
@protocol CLLocationManagerDelegate <NSObject>
@optional
- (void)locationManagerDidChangeAuthorization:(CLLocationManager*)manager;
- (void)locationManager:(CLLocationManager*)manager didUpdateLocations:(NSArray<CLLocation*>*)locations;
- (void)locationManager:(CLLocationManager*)manager didFailWithError:(NSError*)error;
@end
@interface CLLocationManager : NSObject
+ (BOOL)locationServicesEnabled;
@property(readonly) CLAuthorizationStatus authorizationStatus MACOS(11.0);
@property(weak) id<CLLocationManagerDelegate> delegate;
@property CLLocationAccuracy desiredAccuracy;
- (void)requestWhenInUseAuthorization;
- (void)requestLocation;
- (void)stopUpdatingLocation;
@end
