// A Manager with all that it needs, in a home folder of its own.
#pragma once
#include <gtest/gtest.h>

#include "mcp/auth/tokens.h"
#include "mcp/config/manifest.h"
#include "mcp/manager.h"
#include "testing/home.h"
#include "testing/keychain.h"
#include "testing/outcome.h"
#include "testing/tool_server.h"

namespace mcp {

class WithManager : public testing::Test {
protected:
    ServerConfig Remote(const std::string& name = "docs") const { return {.URL = server.Url(), .Name = name}; }

    test::TemporaryHome home;
    base::Context root;
    base::Context ctx{root, 4 * test::Limit};
    test::ToolServer server;
    test::Variable manifestAddress{"KOVOWENLO_MCP_MANIFEST_URL", server.Http.Url() + "/manifest"};
    Tokens tokens{std::make_unique<test::Keychain>()};
    ManifestSource manifest{std::chrono::seconds(0)};
    std::shared_ptr<Manager> manager = std::make_shared<Manager>(tokens, manifest);
};

}  // namespace mcp
