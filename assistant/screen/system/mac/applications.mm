#include <libproc.h>
#include <signal.h>

#include <algorithm>

#include "assistant/screen/system/mac/sides.h"
#include "base/files/files.h"

namespace screen {
namespace {

constexpr const char* folders[] = {"/Applications", "/System/Applications", "/System/Applications/Utilities",
                                   "/Applications/Utilities"};

NSRunningApplication* applicationOf(int pid) {
    return [NSRunningApplication runningApplicationWithProcessIdentifier:pid];
}

// The workspace's list lacks some of them.
std::vector<int> bundledProcesses() {
    std::vector<int> pids(std::max(proc_listallpids(nullptr, 0), 0) + 64);
    pids.resize(std::max(proc_listallpids(pids.data(), int(pids.size() * sizeof(int))), 0));
    std::erase_if(pids, [](int pid) {
        char path[PROC_PIDPATHINFO_MAXSIZE] = "";
        return pid < 1 || proc_pidpath(pid, path, sizeof path) <= 0 ||
               !std::string_view(path).contains(".app/Contents/MacOS/");
    });
    return pids;
}

int focusedApplication() {
    id everything = CFBridgingRelease(AXUIElementCreateSystemWide());
    CFTypeRef focused = nullptr;
    pid_t pid = 0;
    if (AXUIElementCopyAttributeValue((__bridge AXUIElementRef)everything, kAXFocusedApplicationAttribute,
                                      &focused) != kAXErrorSuccess ||
        !focused)
        return 0;
    AXUIElementGetPid((AXUIElementRef)focused, &pid);
    CFRelease(focused);
    return pid;
}

class applications : public ApplicationsPort {
public:
    std::vector<Bundle> Installed() override {
        std::vector<Bundle> all;
        for (const char* folder : folders)
            for (const auto& entry : files::List(folder).value_or(std::vector<files::Entry>{}))
                if (const auto& name = entry.Name; name.ends_with(".app"))
                    all.push_back({name.substr(0, name.rfind('.')), files::Join(folder, name)});
        return all;
    }

    std::vector<RunningApp> Running() override {
        std::vector<RunningApp> all;
        @autoreleasepool {
            for (NSRunningApplication* app in NSWorkspace.sharedWorkspace.runningApplications) add(all, app);
            for (int pid : bundledProcesses())
                if (std::ranges::none_of(all, [pid](const RunningApp& each) { return each.App.PID == pid; }))
                    add(all, applicationOf(pid));
        }
        return all;
    }

    bool Alive(int pid) override { return pid > 0 && ::kill(pid, 0) == 0; }

    int FrontPID() override {
        @autoreleasepool {
            if (const int pid = focusedApplication(); pid > 0) return pid;
            for (NSDictionary* window in OnScreenWindows())
                if ([window[(id)kCGWindowLayer] intValue] == 0) return [window[(id)kCGWindowOwnerPID] intValue];
            return NSWorkspace.sharedWorkspace.frontmostApplication.processIdentifier;
        }
    }

    bool Raise(int pid) override {
        @autoreleasepool {
            NSRunningApplication* app = pid > 0 ? applicationOf(pid) : nil;
            if (!app) return false;
            // NSApp is the main thread's, and this is a tool's.
            dispatch_async(dispatch_get_main_queue(), ^{
                if (NSApp.active) [NSApp yieldActivationToApplication:app];
                if (![app activateFromApplication:NSRunningApplication.currentApplication
                                          options:NSApplicationActivateAllWindows])
                    [app activateWithOptions:NSApplicationActivateAllWindows];
            });
            return true;
        }
    }

    bool Quit(int pid) override {
        @autoreleasepool {
            return [applicationOf(pid) terminate];
        }
    }

    base::Result<> Open(base::Context& ctx, OpenBy by, const std::string& what, Opening how) override {
        std::vector<std::string> arguments{"open"};
        if (how == Opening::InBackground) arguments.push_back("-g");
        if (by != OpenBy::Path) arguments.push_back(by == OpenBy::Name ? "-a" : "-b");
        arguments.push_back(what);
        return RunTool(ctx, std::move(arguments));
    }

    base::Result<> OpenAddress(base::Context& ctx, const std::string& url) override {
        return RunTool(ctx, {"open", url});
    }

private:
    void add(std::vector<RunningApp>& all, NSRunningApplication* app) {
        if (!app || app.activationPolicy == NSApplicationActivationPolicyProhibited || app.terminated ||
            !Alive(app.processIdentifier))
            return;
        all.push_back({{FromCocoa(app.localizedName), app.processIdentifier, FromCocoa(app.bundleIdentifier)},
                       FromCocoa(app.bundleURL.path),
                       app.activationPolicy == NSApplicationActivationPolicyRegular});
    }
};

}  // namespace

std::shared_ptr<ApplicationsPort> NewApplications() { return std::make_shared<applications>(); }

}  // namespace screen
