// Signed bundles as scripts/package makes them, and a release feed that offers one.
#pragma once
#include <fmt/format.h>

#include <stdexcept>

#include "base/files/files.h"
#include "base/json/json.h"
#include "base/process/process.h"
#include "base/random.h"
#include "testing/server.h"

namespace test {

// In `folder`. Throws when it fails.
inline void RunShell(const std::string& folder, const std::string& script) {
    base::Context ctx;
    const auto ended = base::Run(ctx, {.Arguments = {"sh", "-ec", script}, .Folder = folder}).value();
    if (ended.Status != 0) throw std::runtime_error(script + ": " + ended.Errors);
}

// Makes FOLDER/NAME/KovoWenlo.app and its archive of the bundle `built`; `key` is made when it is missing.
inline void Package(const std::string& folder, const std::string& name, const std::string& built,
                    const std::string& key = "key") {
    RunShell(folder, fmt::format("[ -e {0} ] || openssl genpkey -algorithm ed25519 -out {0}\n"
                                 "'{1}/scripts/package' {0} {2} '{3}'",
                                 key, KOVOWENLO_TREE, name, built));
}

// The same, named after its version, of a program that only tells that.
inline void PackageSmall(const std::string& folder, const std::string& version,
                         const std::string& key = "key") {
    RunShell(folder, fmt::format("rm -rf built; mkdir -p built/Contents/MacOS built/Contents/Resources\n"
                                 "cd built/Contents; ln -s ../MacOS Resources/programs\n"
                                 "printf '#!/bin/sh\\necho {}' >MacOS/KovoWenlo; chmod +x MacOS/KovoWenlo",
                                 version));
    Package(folder, version, "built", key);
}

class Feed {
public:
    std::string Url() const { return Server.Url() + "/latest.json"; }
    void Offer(const std::string& version, const std::string& archive, std::string digest = "") {
        auto bytes = files::Read(archive).value();
        if (digest.empty()) digest = base::Hex(base::Sha256(bytes));
        Server.Answer("GET", "/update.zip", 200, std::move(bytes));
        const json::Object release{
            {"version", version}, {"url", Server.Url() + "/update.zip"}, {"sha256", digest}};
        Server.Answer("GET", "/latest.json", 200, json::Write(release));
    }

    ScriptedServer Server;
};

}  // namespace test
