/*
 * Serves status and catalogue pages of the cloud's models, keeping good answers for a short time.
 * Both routes turn the model's name into a checked path and go through fetch, which looks in the
 * cache before it asks the service.
 */
#include "desktop/ui/account/status_board.h"

#include "base/text.h"

namespace ui {
namespace {

constexpr std::chrono::seconds freshFor{60};
constexpr std::size_t maxEntries = 128;

// A model's name may hold slashes, but must not lead the signed request anywhere else.
base::Result<std::string> slugPath(std::string_view slug) {
    std::string path;
    for (const auto piece : text::Split(slug, "/")) {
        // "a//b", a leading slash and "a/../b" are all refused, while "a/b" becomes "/a/b".
        if (piece.empty() || piece == "." || piece == "..") return PlainRefusal(400, "invalid model id");
        path += '/' + net::EscapePath(piece);
    }
    return path;
}

}  // namespace

base::Result<AccountAnswer> StatusBoard::fetch(base::Context& ctx, const std::string& path) {
    {
        // Held only for the lookup, so a slow call to the service doesn't block readers of other
        // pages.
        std::lock_guard lock(mutex);
        const auto found = cache.find(path);
        if (found != cache.end() && now() - found->second.At < freshFor) return found->second.Answer;
    }
    const auto answer = TRY(service.Send(ctx, {.Path = path}));
    // Only a 200 is kept; a 404 or a signed-out answer is asked for anew next time.
    if (answer.Status != 200) return answer;
    std::lock_guard lock(mutex);
    // Checked before the insert, so the map can reach 129 entries; the next store then empties it
    // whole.
    if (cache.size() > maxEntries) cache.clear();
    cache[path] = {answer, now()};
    return answer;
}

base::Result<> StatusBoard::GetServerlessStatusBoard(Call& call) {
    std::string path = "/api/wenlo/status/serverless";
    if (!call.PathValue.empty()) path += TRY(slugPath(call.PathValue));
    const auto answer = TRY(fetch(call.Ctx, path));
    return call.AnswerBytes("application/json", answer.Body, answer.Status);
}

base::Result<> StatusBoard::GetServerlessCatalogDetail(Call& call) {
    if (call.PathValue.empty()) return PlainRefusal(400, "slug is required");
    const auto path = "/api/wenlo/serverless/models" + TRY(slugPath(call.PathValue));
    const auto answer = TRY(fetch(call.Ctx, path));
    // Many models have no entry, which is no failure.
    if (answer.Status == 404) return call.AnswerEmpty();
    return call.AnswerBytes("application/json", answer.Body, answer.Status);
}

}  // namespace ui
