#include "assistant/settings/agent_definitions.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "base/files/files.h"
#include "testing/home.h"

namespace assistant {
namespace {

// "type: when | prompt | tools | model", with "read-only" when it is; or the error.
std::string parse(std::string_view text, std::string_view name = "file") {
    const auto agent = ParseAgentDefinition(text, name, "user");
    if (!agent) return agent.error().Text();
    return fmt::format("{}: {} | {} | {} | {}{}", agent->Type, agent->WhenToUse, agent->SystemPrompt,
                       fmt::join(agent->AllowTools, "+"), agent->Model, agent->ReadOnly ? " read-only" : "");
}

TEST(ParseAgentDefinition, ReadsPlainKeysAndABody) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"---\ndescription: d\n---\nBe good.\n", "file: d | Be good. |  | "},
        {"\xEF\xBB\xBF \r\n---\r\nName: a\r\ndescription: \"it's: so\"\r\n---\r\n\r\nx",
         "a: it's: so | x |  | "},
        {"---\n# description: no\nno colon\nmodel: m\ndescription: d\"\nname: b\nname: c\n---\nx",
         "c: d | x |  | m"},
        {"---\ndescription: d\ntools: Read , search,,\n---\nx", "file: d | x | Read+search |  read-only"},
        {"---\ndescription: d\ntools: read, write\n---\nx", "file: d | x | read+write | "},
        {"---\ndescription: d\ntools: read, write\nread_only: TRUE\n---\nx",
         "file: d | x | read+write |  read-only"},
        {"---\ndescription: d\ntools: read\nread_only: false\n---\nx", "file: d | x | read |  read-only"},
        {"---\ndescription: d\ntools: [read, lsp]\n---\nx", "file: d | x | [read+lsp] | "},

        {"name: a", "an agent definition starts with a --- frontmatter block naming the agent"},
        {"---\ndescription: d", "the frontmatter block is not closed with ---"},
        {"---\n---\nx", "the frontmatter block is not closed with ---"},
        {"---\ndescription: d\n---\n \n", "the body is the agent's system prompt and cannot be empty"},
        {"---\nname: a b\n---\nx",
         "\"a b\" is not a usable agent name: use letters, digits, dashes and underscores"},
        {"---\nname: a\n---\nx",
         "a description is required: it is how the model decides when to use this agent"},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(parse(text), want) << text;
    EXPECT_THAT(parse("---\ndescription: d\n---\nx", ""),
                testing::StartsWith("\"\" is not a usable agent name"));
    EXPECT_THAT(parse("---\ndescription: d\n---\nx", std::string(41, 'a')),
                testing::HasSubstr("is not a usable"));
}

TEST(LoadAgentDefinitions, TheProjectsWinOverThePersons) {
    test::TemporaryHome home;
    const auto write = [&](const std::string& path, std::string_view text) {
        ASSERT_TRUE(files::WriteAtomic(home.File(path), text));
    };
    const std::string agent = "---\ndescription: d\n---\nx";
    write(".kovowenlo/plugins/p/agents/a.md", agent);
    write(".kovowenlo/plugins/p/agents/b.md", agent);
    write(".kovowenlo/agents/b.md", agent);
    write(".kovowenlo/agents/c.md", agent + std::string(65'536 - agent.size(), ' '));
    write(".kovowenlo/agents/d.md", std::string(65'537, ' '));
    write(".kovowenlo/agents/e.txt", "no agent");
    write("w/.kovowenlo/agents/a.md", agent);
    write("w/.kovowenlo/agents/bad.md", "x");

    const auto loaded = LoadAgentDefinitions(home.File("w"));
    std::vector<std::string> found, errors;
    for (const auto& definition : loaded.Value) found.push_back(definition.Type + " " + definition.Source);
    for (const auto& error : loaded.Errors) errors.push_back(error.Text());
    EXPECT_THAT(found, testing::ElementsAre("a project", "b user", "c user"));
    EXPECT_THAT(errors,
                testing::ElementsAre(home.File(".kovowenlo/agents/d.md is too large to be an agent definition"),
                                     testing::StartsWith(home.File("w/.kovowenlo/agents/bad.md: an agent"))));
}

}  // namespace
}  // namespace assistant
