#import <Foundation/Foundation.h>
#import <Security/Security.h>
#include <fmt/format.h>

#include <cstdio>

#include "base/files/files.h"
#include "base/hold.h"
#include "base/log.h"
#include "base/process/piped_program.h"
#include "desktop/updater/bundle.h"

namespace updater {
namespace {

base::Result<> checked(OSStatus status) {
    if (status == errSecSuccess) return {};
    NSString* message = CFBridgingRelease(SecCopyErrorMessageString(status, nullptr));
    return base::Error(message.UTF8String ?: "unknown error");
}

base::Result<> grant(AuthorizationRef authorization, Purpose purpose) {
    const auto right = fmt::format("{}.{}", BundleIdentifier, purpose.Right);
    base::log::Info("requesting right " + right);
    if (AuthorizationRightGet(right.c_str(), nullptr) == errAuthorizationDenied)
        TRY(checked(AuthorizationRightSet(
                authorization, right.c_str(), CFSTR(kAuthorizationRuleAuthenticateAsAdmin),
                (__bridge CFStringRef) @(std::string(purpose.Prompt).c_str()), nullptr, nullptr)),
            "Failed to set right for moving to /Applications");
    AuthorizationItem item{right.c_str()};
    const AuthorizationRights rights{1, &item};
    const auto status =
        AuthorizationCopyRights(authorization, &rights, nullptr,
                                kAuthorizationFlagInteractionAllowed | kAuthorizationFlagExtendRights, nullptr);
    if (status == errAuthorizationSuccess) return {};
    base::log::Info(status == errAuthorizationCanceled
                        ? fmt::format("User cancelled authorization. Status = {}", status)
                        : fmt::format("failed to grant authorization. Status = {}", status));
    return ErrNotAuthorized;
}

}  // namespace

base::Result<> RunScriptWithAuthorization(base::Context& ctx, Purpose purpose, const std::string& script) {
    AuthorizationRef authorization = nullptr;
    TRY(checked(AuthorizationCreate(nullptr, nullptr, kAuthorizationFlagDefaults, &authorization)),
        "Failed to create authorization reference");
    const base::Hold freed([&] { AuthorizationFree(authorization, kAuthorizationFlagDestroyRights); });
    TRY(grant(authorization, purpose));

    // The system tells neither the process nor its status. Without -p the shell would give the rights up.
    const auto telling = "{ " + script + "; } 2>&1 && printf done";
    const char* arguments[] = {"-p", "-c", telling.c_str(), nullptr};
    std::FILE* output = nullptr;
#pragma clang diagnostic ignored "-Wdeprecated-declarations"
    TRY(checked(AuthorizationExecuteWithPrivileges(authorization, "/bin/sh", kAuthorizationFlagDefaults,
                                                   const_cast<char* const*>(arguments), &output)));
    const base::Hold closed([&] { std::fclose(output); });
    std::string said;
    while (true) {
        const auto piece = TRY(base::ReadSome(ctx, fileno(output)));
        if (piece.empty()) break;
        said += piece;
    }
    if (!said.ends_with("done")) return base::Error(said);
    return {};
}

base::Result<> ChownWithAuthorization(base::Context& ctx, const std::string& user) {
    return RunWithAuthorization(ctx, ToInstall, {{"/usr/sbin/chown", "-R", user, SystemWidePath}});
}

base::Result<> VerifyExtractedBundle(const std::string& bundle, const std::string&) {
    SecStaticCodeRef code = nullptr;
    SecCodeRef own = nullptr;
    SecRequirementRef requirement = nullptr;
    const base::Hold released([&] {
        for (CFTypeRef made : {CFTypeRef(code), CFTypeRef(own), CFTypeRef(requirement)})
            if (made) CFRelease(made);
    });
    NSURL* url = [NSURL fileURLWithPath:@(bundle.c_str())];
    TRY(checked(SecStaticCodeCreateWithPath((__bridge CFURLRef)url, kSecCSDefaultFlags, &code)),
        "Failed to get static code for bundle");
    const auto unreadable = "Kovo Wenlo could not read the signature an update must have";
    TRY(checked(SecCodeCopySelf(kSecCSDefaultFlags, &own)), unreadable);
    TRY(checked(SecCodeCopyDesignatedRequirement(own, kSecCSDefaultFlags, &requirement)), unreadable);
    const auto thorough = kSecCSCheckAllArchitectures | kSecCSCheckNestedCode | kSecCSStrictValidate;
    TRY(checked(SecStaticCodeCheckValidity(code, thorough, requirement)),
        "Signatures did not verify on bundle");
    return {};
}

base::Result<> Exchange(const std::string& one, const std::string& other) {
    if (::renamex_np(one.c_str(), other.c_str(), RENAME_SWAP) == 0) return {};
    return base::Error::System(fmt::format("exchange {} and {}", one, other), errno == EPERM ? EACCES : errno);
}

base::Result<std::string> UserCacheFolder() { return TRY(files::Home()) + "/Library/Caches"; }

}  // namespace updater
