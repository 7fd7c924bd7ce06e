#pragma once
#include <Foundation/Foundation.h>
#include <stdio.h>

typedef const struct AuthorizationOpaqueRef* AuthorizationRef;
typedef NS_OPTIONS(uint32_t, AuthorizationFlags) {
    kAuthorizationFlagDefaults = 0,
    kAuthorizationFlagInteractionAllowed = 1 << 0,
    kAuthorizationFlagExtendRights = 1 << 1,
    kAuthorizationFlagDestroyRights = 1 << 3
};
struct AuthorizationItem {
    const char* name;
    size_t valueLength;
    void* value;
    uint32_t flags;
};
struct AuthorizationRights {
    uint32_t count;
    AuthorizationItem* items;
};
enum : OSStatus {
    errSecSuccess = 0,
    errAuthorizationSuccess = 0,
    errAuthorizationDenied = -60005,
    errAuthorizationCanceled = -60006,
};
#define kAuthorizationRuleAuthenticateAsAdmin "authenticate-admin"

// A SecCodeRef serves wherever a SecStaticCodeRef is wanted.
typedef struct __SecCode* SecCodeRef;
typedef const struct __SecCode* SecStaticCodeRef;
typedef struct __SecRequirement* SecRequirementRef;
typedef NS_OPTIONS(uint32_t, SecCSFlags) { kSecCSDefaultFlags = 0 };
enum : uint32_t {
    kSecCSCheckAllArchitectures = 1 << 0,
    kSecCSCheckNestedCode = 1 << 3,
    kSecCSStrictValidate = 1 << 4,
};
extern "C" {
OSStatus AuthorizationCreate(const AuthorizationRights*, const AuthorizationRights* environment,
                             AuthorizationFlags, AuthorizationRef*);
OSStatus AuthorizationFree(AuthorizationRef, AuthorizationFlags);
OSStatus AuthorizationCopyRights(AuthorizationRef, const AuthorizationRights*,
                                 const AuthorizationRights* environment, AuthorizationFlags,
                                 AuthorizationRights** granted);
OSStatus AuthorizationRightGet(const char* name, CFDictionaryRef*);
OSStatus AuthorizationRightSet(AuthorizationRef, const char* name, CFTypeRef definition,
                               CFStringRef description, CFBundleRef, CFStringRef table);
OSStatus AuthorizationExecuteWithPrivileges(AuthorizationRef, const char* tool, AuthorizationFlags,
                                            char* const* arguments, FILE** pipe);
CFStringRef SecCopyErrorMessageString(OSStatus, void* reserved);
OSStatus SecCodeCopySelf(SecCSFlags, SecCodeRef*);
OSStatus SecCodeCopyDesignatedRequirement(SecStaticCodeRef, SecCSFlags, SecRequirementRef*);
OSStatus SecStaticCodeCreateWithPath(CFURLRef, SecCSFlags, SecStaticCodeRef*);
OSStatus SecStaticCodeCheckValidity(SecStaticCodeRef, SecCSFlags, SecRequirementRef);
}
