// A desktop whose account service and manifest are scripted.
#pragma once
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "identity/identity.h"
#include "testing/desktop/desktop.h"
#include "testing/server.h"

namespace ui {

class WithAccountService : public testing::Test {
protected:
    WithAccountService() { identity::EnsureKey().value(); }

    // Before the first request: it is asked for only once.
    void Manifest(std::string body) { service.Answer("GET", "/api/wenlo/mcp-manifest", 200, std::move(body)); }

    test::ScriptedServer service;
    const test::Variable host{"KOVOWENLO_ACCOUNT_HOST", service.Url()};
    const test::Variable noKeychain{"KOVOWENLO_MCP_TOKEN_FILE", "1"};
    test::Desktop desktop;
};

}  // namespace ui
