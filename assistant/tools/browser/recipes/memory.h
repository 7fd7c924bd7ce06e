// What the tools for recipes remember of each chat.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

namespace tools {

struct RecipeRun;

// Safe to use from several threads. A run is not: a chat's calls that change something come one at a time.
class RecipeMemory {
public:
    // The chat has saved or run a recipe of that site.
    void MarkSite(const std::string& session, const std::string& site);
    bool SiteMarked(const std::string& session, const std::string& site) const;

    void SetRun(const std::string& session, std::shared_ptr<RecipeRun> run);
    std::shared_ptr<RecipeRun> Run(const std::string& session) const;  // null when there is none

private:
    mutable std::mutex mutex;
    std::set<std::pair<std::string, std::string>> sites;
    std::map<std::string, std::shared_ptr<RecipeRun>> runs;
};

}  // namespace tools
