/*
 * Runs scripts in an isolated world of each frame and carries values, element handles and node ids
 * between them and the protocol. A public call first goes through enter, which installs the
 * scripts when the frame's document has changed, and then through run, which bounds the wait and
 * turns refusals and thrown exceptions into errors. The known worlds and the time of silence are
 * shared between threads under one mutex. run locks that mutex itself, so a caller must not hold
 * it across a request.
 */
#include "assistant/browser/page/worlds.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/devtools/values.h"
#include "assistant/browser/page/scripts.h"
#include "base/text.h"

namespace browser {
namespace {

using namespace devtools;
using namespace std::chrono_literals;

constexpr auto longestScript = 15s;
constexpr auto endlessScript = 8s;  // a page that has answered nothing for so long is interrupted
constexpr std::size_t mostListenersAtOnce = 400;
constexpr std::string_view passing = "kovo-passing";  // the group of handles that are needed for a moment
constexpr std::string_view pressEvents[] = {"click", "mousedown", "mouseup", "pointerdown", "pointerup"};

// Two threads may install it at once; the world keeps the first. A plain name could be an element's id.
std::string bundle() {
    using namespace scripts;
    const std::string_view parts[] = {
        tree,   fits,          names,   captions, icons,   list,     find,  twins,          ready,
        covers, fields,        editors, choosing, entries, calendar, dates, scripts::clock, slider,
        watch,  scripts::text, reading, marks,    media,   fills,    api};
    return fmt::format("globalThis[Symbol.for('kovo')] ||= (() => {{\n{}\nreturn api;\n}})()",
                       fmt::join(parts, "\n"));
}

// Empty when the answer holds no object, as with null or undefined. The key depends on the method:
// "result" for evaluations, "object" for DOM.resolveNode, "value" for a listed property.
std::string handleOf(const json::Value& answer, std::string_view key = "result") {
    return TextAt(At(answer, key), "objectId");
}

// A function that returns undefined leaves no "value"; operator[] then adds a null, which the
// caller gets instead of an error.
json::Value valueOf(json::Value answer) {
    auto* result = answer.is_object() ? answer.get_object().if_contains("result") : nullptr;
    return result && result->is_object() ? std::move(result->get_object()["value"]) : json::Value();
}

}  // namespace

Answer Worlds::run(base::Context& ctx, std::string_view method, json::Object parameters) {
    const auto asked = Clock::now();
    base::Context limited(ctx, longestScript);
    auto answer = session.Call(limited, method, std::move(parameters));
    if (!answer && answer.error().Is(base::ErrDeadline)) {
        freeIfStuck(asked);
        return answer.error().WithText("the page did not answer in time");
    }
    // The browser refuses a well-formed call only when the handle's document has gone.
    if (!answer) return answer.error().Is(ErrRefused) ? base::Error(ErrDocumentChanged) : answer.error();
    {
        // A script that threw has answered too, so the silence ends before the exception is looked
        // at.
        std::lock_guard lock(mutex);
        silentSince.reset();
    }
    const auto* thrown = json::Find(*answer, "exceptionDetails");
    if (!thrown) return answer;
    // An Error has a description that includes its stack, a thrown string only a value. Of
    // "TypeError: x is null\n at f" just the first line is passed on.
    auto said = TextAt(At(*thrown, "exception"), "description");
    if (said.empty()) said = TextAt(At(*thrown, "exception"), "value");
    if (said.empty()) said = TextAt(*thrown, "text");
    return base::Error(
        fmt::format("the page rejected that: {}", text::CutRunes(said.substr(0, said.find('\n')), 300)));
}

// Silence adds up over timeouts with no answer between them. A call asked at 0 s that gives up at
// 3 s only starts the count; the next, giving up at 9 s, finds 9 s of silence and interrupts the
// script. A call that waited its full 15 s is enough alone.
void Worlds::freeIfStuck(Clock::time_point asked) {
    if (progress.Now().Navigating) return;  // calls wait for the new document then
    {
        std::lock_guard lock(mutex);
        if (!silentSince) silentSince = asked;
        if (Clock::now() - *silentSince < endlessScript) return;
        silentSince.reset();
    }
    session.Tell("Runtime.terminateExecution");
}

// Stores nothing itself: if a step fails, its error goes back and worlds stays as it was, because
// enter puts in the finished result.
base::Result<Worlds::world> Worlds::install(base::Context& ctx, const Frame& frame) {
    const auto made = TRY(run(ctx, "Page.createIsolatedWorld", {{"frameId", frame.ID}, {"worldName", "kovo"}}));
    world fresh{.Document = frame.Document, .Context = IntAt(made, "executionContextId")};
    // From here on only handles are used: after a change of process the number may mean the new page's world.
    fresh.Api =
        handleOf(TRY(run(ctx, "Runtime.evaluate", {{"expression", bundle()}, {"contextId", fresh.Context}})));
    const auto ours = handleOf(TRY(run(ctx, "Runtime.callFunctionOn",
                                       {{"objectId", fresh.Api}, {"functionDeclaration", "() => document"}})));
    // Its listeners are asked for in the page's own world. Asked in ours, they leave the page to crash later.
    const int node =
        IntAt(At(TRY(run(ctx, "DOM.describeNode", {{"objectId", ours}})), "node"), "backendNodeId");
    fresh.DocumentNode = handleOf(TRY(run(ctx, "DOM.resolveNode", {{"backendNodeId", node}})), "object");
    return fresh;
}

base::Result<Worlds::place> Worlds::enter(base::Context& ctx, const std::string& named) {
    const auto& id = named.empty() ? progress.MainFrame() : named;
    const auto frames = progress.Frames();
    const auto frame = std::ranges::find(frames, id, &Frame::ID);
    if (frame == frames.end()) return ErrDocumentChanged;

    std::unique_lock lock(mutex);
    if (worlds[id].Document != frame->Document) {
        // install waits for the browser, and its calls to run lock this same mutex, so keeping it
        // here would deadlock.
        lock.unlock();
        auto fresh = TRY(install(ctx, *frame));
        // The frame may have moved on during the install; its new world would then hold handles of
        // a document that has gone.
        const auto later = progress.Frames();
        if (std::ranges::find(later, frame->Document, &Frame::Document) == later.end())
            return ErrDocumentChanged;
        lock.lock();
        std::erase_if(worlds, [&](const auto& each) {
            return std::ranges::find(later, each.first, &Frame::ID) == later.end();
        });
        // Known listeners and owners start empty again, since they belonged to the old document.
        worlds[id] = std::move(fresh);
    }
    const auto& found = worlds[id];
    // A copy, because another thread may replace the entry once the lock is released.
    return place{found.Context, found.Api, found.DocumentNode};
}

// The api object is `this` in the call, so {"possibleHosts"} runs its possibleHosts with an empty
// object. A promise is awaited; byValue decides between JSON and a handle into the page.
Answer Worlds::invoke(base::Context& ctx, const place& at, ScriptCall call, bool byValue) {
    json::Object parameters{
        {"objectId", at.Api},
        {"functionDeclaration", "function (name, argument) { return this[name](argument); }"},
        {"awaitPromise", true},
        {"returnByValue", byValue}};
    json::Object argument;
    argument["value"] = std::move(call.Argument);
    parameters["arguments"] = json::Array{json::Object{{"value", call.Function}}, std::move(argument)};
    return run(ctx, "Runtime.callFunctionOn", std::move(parameters));
}

Answer Worlds::Call(base::Context& ctx, const std::string& frame, ScriptCall call) {
    const auto at = TRY(enter(ctx, frame));
    return valueOf(TRY(invoke(ctx, at, std::move(call), true)));
}

base::Result<std::string> Worlds::Handle(base::Context& ctx, const std::string& frame, ScriptCall call) {
    const auto at = TRY(enter(ctx, frame));
    return handleOf(TRY(invoke(ctx, at, std::move(call), false)));
}

Answer Worlds::Evaluate(base::Context& ctx, const std::string& expression) {
    const auto at = TRY(enter(ctx, ""));
    return valueOf(TRY(run(ctx, "Runtime.evaluate",
                           {{"expression", expression},
                            {"contextId", at.Context},
                            {"awaitPromise", true},
                            {"returnByValue", true}})));
}

// Turns backend node ids into elements of our world and passes them as one array to an api
// function. The requests all go out before the first answer is awaited, so many nodes don't cost a
// round trip each. The function may get fewer elements than there were ids.
Answer Worlds::handOver(base::Context& ctx, const place& at, std::string_view function,
                        const std::vector<int>& nodes) {
    if (nodes.empty()) return json::Value();
    std::vector<Ticket> tickets;
    for (const int node : nodes)
        tickets.push_back(session.Send(
            "DOM.resolveNode",
            {{"backendNodeId", node}, {"executionContextId", at.Context}, {"objectGroup", passing}}));
    json::Array arguments;
    for (auto& ticket : tickets) {
        const auto handle = handleOf(ticket.Await(ctx).value_or(json::Value()), "object");
        if (!handle.empty()) arguments.push_back(json::Object{{"objectId", handle}});  // else it has gone
    }
    json::Object parameters{
        {"objectId", at.Api},
        {"functionDeclaration", fmt::format("function (...nodes) {{ return this.{}(nodes); }}", function)},
        {"returnByValue", true}};
    parameters["arguments"] = std::move(arguments);
    auto answer = run(ctx, "Runtime.callFunctionOn", std::move(parameters));
    // Sent before the answer is checked, so the handles are let go after a failed call too.
    session.Tell("Runtime.releaseObjectGroup", {{"objectGroup", passing}});
    if (!answer) return answer;
    return valueOf(std::move(*answer));
}

base::Result<int> Worlds::Owner(base::Context& ctx, const Frame& frame) {
    const auto at = TRY(enter(ctx, frame.Parent));
    {
        std::lock_guard lock(mutex);
        // A frame not asked about yet gets a 0 here, which counts as unknown.
        if (const int known = worlds[frame.Parent].Owners[frame.ID]) return known;
    }
    const auto node = TRY(run(ctx, "DOM.getFrameOwner", {{"frameId", frame.ID}}));
    const int owner = IntAt(TRY(handOver(ctx, at, "takeOwner", {IntAt(node, "backendNodeId")})), "ref");
    std::lock_guard lock(mutex);
    return worlds[frame.Parent].Owners[frame.ID] = owner;
}

base::Result<> Worlds::Discover(base::Context& ctx, const std::string& frame) {
    const auto at = TRY(enter(ctx, frame));
    TRY(discoverRoots(ctx, at));
    // worlds is keyed by real frame ids, so an empty name must be replaced before it serves as a
    // key.
    return discoverListeners(ctx, frame.empty() ? progress.MainFrame() : frame, at);
}

base::Result<> Worlds::discoverListeners(base::Context& ctx, const std::string& frame, const place& at) {
    const auto all = TRY(run(ctx, "DOMDebugger.getEventListeners",
                             {{"objectId", at.DocumentNode}, {"depth", -1}, {"pierce", true}}));
    std::vector<int> fresh;
    {
        std::lock_guard lock(mutex);
        auto& known = worlds[frame].Listeners;
        for (const auto& listener : ListAt(all, "listeners")) {
            // Stops before the node is marked as known: of 1000 new nodes this call takes 400, and
            // later calls take the rest.
            if (fresh.size() == mostListenersAtOnce) break;
            const int node = IntAt(listener, "backendNodeId");
            // The type is tested first. If a node that only listens for scrolling were marked, a
            // click listener added to it later would be missed. A node with both click and
            // mousedown is passed once.
            if (text::IsOneOf(TextAt(listener, "type"), pressEvents) && known.insert(node).second)
                fresh.push_back(node);
        }
    }
    TRY(handOver(ctx, at, "takeListeners", fresh));
    return {};
}

// Each round asks the scripts for possible hosts, has the protocol describe them and hands over
// the closed roots found, which lets the next round look inside those. It ends when a round finds
// no suspects or no closed roots, and after four rounds at the latest.
base::Result<> Worlds::discoverRoots(base::Context& ctx, const place& at) {
    // A closed root may hold further ones.
    for (int depth = 0; depth < 4; depth++) {
        const auto suspects = handleOf(TRY(invoke(ctx, at, {"possibleHosts"}, false)));
        if (suspects.empty()) break;
        // The suspects come as one array handle. Its own properties are the elements and also
        // length, which has no handle and is skipped below.
        const auto members =
            TRY(run(ctx, "Runtime.getProperties", {{"objectId", suspects}, {"ownProperties", true}}));
        std::vector<Ticket> tickets;
        for (const auto& member : ListAt(members, "result")) {
            const auto host = handleOf(member, "value");
            if (host.empty()) continue;
            tickets.push_back(
                session.Send("DOM.describeNode", {{"objectId", host}, {"depth", 0}, {"pierce", true}}));
            // The request to describe this host is sent first, as it needs the handle.
            session.Tell("Runtime.releaseObject", {{"objectId", host}});
        }
        session.Tell("Runtime.releaseObject", {{"objectId", suspects}});
        std::vector<int> roots;
        for (auto& ticket : tickets) {
            const auto described = ticket.Await(ctx).value_or(json::Value());
            for (const auto& root : ListAt(At(described, "node"), "shadowRoots"))
                if (TextAt(root, "shadowRootType") == "closed") roots.push_back(IntAt(root, "backendNodeId"));
        }
        if (roots.empty()) break;
        TRY(handOver(ctx, at, "takeRoots", roots));
    }
    return {};
}

}  // namespace browser
