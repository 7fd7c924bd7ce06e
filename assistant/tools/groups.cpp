#include "assistant/tools/groups.h"

#include <re2/re2.h>

#include <algorithm>

namespace tools {
namespace {

struct groupRow {
    std::string_view Name, Summary;
    std::vector<std::string_view> Members;   // a "*" at the end stands for any ending
    std::vector<std::string_view> Triggers;  // in any letter case, anywhere in the person's words
};

std::vector<groupRow> toolGroupTable() {
    return {
        {
            .Name = "browser",
            .Summary =
                "this task's own web browser: open a site, a web app or a local page, read it, click, fill "
                "forms, shop, book, compare pages in tabs, play media, and check a page or chart you made",
            .Members = {"browser_*"},
            .Triggers =
                {
                    R"(https?://)",
                    R"(\bwww\.)",
                    R"(\blocalhost\b)",
                    R"(\b127\.0\.0\.1\b)",
                    R"((^|[^@\w.-])([a-z0-9-]+\.)+(com|org|net|io|in|co|uk|dev|ai|gov|edu|info|tv|ca|au|de|fr|)"
                    R"(jp|xyz|site|online|store|shop|news)\b)",
                    R"(\b(browser|browse|browsing|websites?|web ?site|web ?pages?|webpages?|web app|web|online|)"
                    R"(internet|url)\b)",
                    R"(\b(google|youtube|wikipedia|amazon|flipkart|ebay|reddit|linkedin|facebook|instagram)\b)",
                    R"(\b(news|headlines?|weather|forecast|flights?|airlines?|hotels?|booking|reservations?|)"
                    R"(trains? (from|to|between))\b)",
                    R"(\b((book|buy) (a |the )?tickets?|(flight|train|bus|movie|concert|event|)"
                    R"(match) tickets?)\b)",
                    R"(\b(shopping|online store|retailers?|add to (the )?cart|checkout|buy|cheapest)\b)",
                    R"(\b(html|css|landing page|dashboard|charts?|interactive (map|page|chart))\b)",
                },
        },
        {
            .Name = "screen",
            .Summary = "the other applications on this computer: an app's controls and menus, clicks and "
                       "typing, screenshots, opening and quitting apps",
            .Members = {"open_app", "quit_app", "list_apps", "screenshot", "list_windows", "raise_window",
                        "request_permission", "computer_*", "app_*"},
            .Triggers =
                {
                    R"(\bthe \w+ app\b)",
                    R"(\b(mac|desktop|native|other) apps?\b)",
                    R"(\bapps? (on|in) (my|this|the) (mac|computer|pc|laptop|desktop)\b)",
                    R"(\bon (my|this|the) (mac|computer|pc|laptop|screen|desktop)\b)",
                    R"(\b(screenshots?|menu bar|system settings|system preferences)\b)",
                    R"(\b(finder|textedit|keynote|excel|powerpoint|outlook|xcode|spotify|imessage)\b)",
                },
        },
        {
            .Name = "agents",
            .Summary = "teammates and watchers: named agents that work alongside you, messages to them, a "
                       "shared task list, watching files or commands for changes",
            .Members = {"monitor", "task_add", "task_get", "task_update", "team_create", "team_delete",
                        "send_message"},
            .Triggers =
                {
                    R"(\b(teammates?|sub-?agents?|team of agents|in parallel|concurrently|simultaneously)\b)",
                    R"(\b(monitor|watch for|keep an eye on|notify me when)\b)",
                },
        },
        {
            .Name = "schedule",
            .Summary = "run a task later or on a schedule (every morning, each Monday), and list or cancel "
                       "scheduled runs",
            .Members = {"cron_*"},
            .Triggers =
                {
                    R"(\b(cron|recurring|remind me|automate|automation)\b)",
                    R"(\bschedul(e|ed|ing) (a |an |this |the |it |that )?(task|run|job|report|check|reminder|)"
                    R"(automation)s?\b)",
                    R"(\b(every|each) (day|morning|evening|night|week|weekday|weekend|hour|month|monday|)"
                    R"(tuesday|wednesday|thursday|friday|saturday|sunday)\b)",
                    R"(\bevery \d+ (minutes?|hours?|days?)\b)",
                },
        },
        {
            .Name = "worktree",
            .Summary = "work in an isolated git worktree, and leave it",
            .Members = {"enter_worktree", "exit_worktree"},
            .Triggers = {R"(\b(worktrees?|isolated (copy|checkout|branch))\b)"},
        },
        {
            .Name = "notebook",
            .Summary = "edit Jupyter notebook cells",
            .Members = {"notebook_edit"},
            .Triggers =
                {
                    R"(\.ipynb\b)",
                    R"(\bjupyter\b)",
                },
        },
        {
            .Name = "spreadsheets",
            .Summary = "make, change and check Excel workbooks (.xlsx): formulas computed and stored with "
                       "their results, formats, several sheets — no Python needed",
            .Members = {"spreadsheet"},
            .Triggers = {R"(\b(spreadsheets?|workbooks?|excel|xlsx|xlsm|google sheets?|pivot tables?|vlookup|)"
                         R"(xlookup|sumifs?)\b)"},
        },
        {
            .Name = "code",
            .Summary = "code intelligence from language servers: definitions, references, symbols, types",
            .Members = {"lsp"},
            .Triggers =
                {
                    R"(\b(lsp|language server|go to definition|call hierarchy)\b)",
                    R"(\bfind (all )?(the )?(references|usages|callers|implementations)\b)",
                },
        },
        {
            .Name = "settings",
            .Summary = "read and change Kovo Wenlo's own settings (permissions, defaults)",
            .Members = {"config"},
            .Triggers =
                {
                    R"(\b(kovo ?wenlo|palvo)('s)? (settings?|preferences?|permissions?|config)\b)",
                    R"(\bpermission (rules?|modes?)\b)",
                },
        },
        {
            .Name = "undo",
            .Summary = "list and restore the file changes made in this task (undo)",
            .Members = {"checkpoint"},
            .Triggers =
                {
                    R"(\b(undo|roll ?back|checkpoints?)\b)",
                    R"(\brevert (your|the|those|these|that|my) (changes?|edits?)\b)",
                },
        },
        {
            .Name = "connections",
            .Summary = "sign in to a connected MCP server that needs authorizing",
            .Members = {"mcp_auth"},
            .Triggers = {R"(\b(mcp|oauth|connectors?)\b)"},
        },
    };
}

bool isMember(const groupRow& row, std::string_view tool) {
    return std::ranges::any_of(row.Members, [&](std::string_view member) {
        return member.ends_with('*') ? tool.starts_with(member.substr(0, member.size() - 1)) : tool == member;
    });
}

}  // namespace

void DefineToolGroups(assistant::Registry& registry) {
    const auto names = registry.Names();
    for (const auto& row : toolGroupTable()) {
        auto members = names;
        std::erase_if(members, [&](const auto& name) { return !isMember(row, name); });
        if (members.empty()) continue;
        assistant::ToolGroup group{.Name = std::string(row.Name), .Summary = std::string(row.Summary)};
        for (const auto trigger : row.Triggers)
            group.Triggers.push_back(std::make_shared<RE2>("(?i)" + std::string(trigger)));
        registry.DefineGroup(std::move(group), members);
    }
}

}  // namespace tools
