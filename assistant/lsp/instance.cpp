/*
 * Runs one language server and keeps its picture of the files equal to the disk. Start launches
 * the program and makes the handshake; after that, OpenFile compares the disk with what the server
 * was last told and sends the differences. Reports on files arrive unasked on the client's reader
 * thread and are stored with the file they are about, where Diagnostics waits for them. The turn
 * keeps announcements in order, while the mutex guards the table of opened files, which the reader
 * also changes.
 */
#include "assistant/lsp/instance.h"

#include <unistd.h>

#include <algorithm>

#include "base/files/folders.h"
#include "base/text.h"
#include "config/child_environment.h"

namespace lsp {
namespace {

constexpr std::chrono::seconds stopLimit{2};
constexpr std::uint64_t maxFile = 32 << 20;

constexpr std::string_view capabilities = R"({
    "textDocument": {
        "publishDiagnostics": {},
        "hover": {"contentFormat": ["plaintext", "markdown"]},
        "documentSymbol": {"hierarchicalDocumentSymbolSupport": true}
    },
    "workspace": {"symbol": {}, "configuration": true}
})";

json::Object initializeParams(const std::string& workspace) {
    const json::Object folder{{"uri", UriOf(workspace)}, {"name", "workspace"}};
    // By the protocol, a server can watch this process and end itself when it is gone.
    return {{"processId", ::getpid()},
            {"rootUri", UriOf(workspace)},
            {"workspaceFolders", json::Array(1, folder)},
            {"capabilities", json::Parse(capabilities).value()}};
}

struct publication {
    std::string Uri;
    std::optional<std::int64_t> Version;
    std::vector<Diagnostic> Diagnostics;
};
constexpr auto JsonFields(const publication&) {
    return json::Fields{
        json::Field("uri", &publication::Uri),
        json::Field("version", &publication::Version),
        json::Field("diagnostics", &publication::Diagnostics),
    };
}

// A server reads JSX only in files that are called so.
std::string languageOf(const std::string& path, const ServerConfig& config) {
    constexpr std::pair<std::string_view, std::string_view> languages[] = {
        {".tsx", "typescriptreact"}, {".jsx", "javascriptreact"}, {".js", "javascript"},
        {".mjs", "javascript"},      {".cjs", "javascript"},      {".c", "c"},
    };
    const auto extension = text::Lower(files::Extension(path));
    for (const auto& [ending, language] : languages)
        if (extension == ending) return std::string(language);
    // Reached by extensions that need no name of their own: ".ts" gets the server's "typescript",
    // while ".c" was caught above and is not sent as "cpp".
    return config.LanguageID;
}

// With their dates. Hidden folders and dependencies are left out.
std::map<std::string, base::Time> sourcesIn(const std::string& workspace,
                                            const std::vector<std::string>& extensions) {
    constexpr std::size_t most = 5000;
    constexpr std::string_view dependencies[] = {"node_modules", "venv", "vendor", "target", "__pycache__"};
    std::map<std::string, base::Time> out;
    std::vector<std::string> folders{workspace};
    for (std::size_t met = 0; !folders.empty();) {
        const auto folder = std::move(folders.back());
        folders.pop_back();
        // A folder that cannot be listed counts as empty, so the walk goes on with the others.
        for (const auto& entry : files::ListAtMost(folder).value_or(std::vector<files::Entry>())) {
            // Counts entries of every kind, not just sources. In a large workspace the walk ends
            // at entry 5001 with what it has found by then.
            if (++met > most) return out;
            const auto path = files::Join(folder, entry.Name);
            if (entry.IsFolder && !entry.Name.starts_with('.') && !text::IsOneOf(entry.Name, dependencies))
                folders.push_back(path);
            const auto isSource = std::ranges::count(extensions, text::Lower(files::Extension(entry.Name))) > 0;
            if (const auto info = files::Stat(path); info && info->IsRegular && isSource)
                out[path] = info->Modified;
        }
    }
    return out;
}

}  // namespace

// The listing made here is what tellOfSources first compares with, so files that are already there
// are not announced as created.
Instance::Instance(std::unique_ptr<base::PipedProgram> started, const std::string& workspace,
                   const ServerConfig& config)
    : program(std::move(started)),
      workspace(workspace),
      config(config),
      sources(sourcesIn(workspace, config.Extensions)),
      client(*program, [this](std::string_view method, const json::Raw& params) {
          if (method == "textDocument/publishDiagnostics") onDiagnostics(params);
      }) {}

base::Result<std::shared_ptr<Instance>> Instance::Start(base::Context& ctx, const std::string& workspace,
                                                        const ServerConfig& config) {
    const base::ProcessOptions options{
        .Arguments = config.Command, .Folder = workspace, .Environment = config::WithoutSecrets(config.Env)};
    auto program = TRY(base::PipedProgram::Start(options), "start " + config.Name);
    const std::shared_ptr<Instance> instance(new Instance(std::move(program), workspace, config));
    // The protocol wants this order: the answer to "initialize" must be there before "initialized"
    // is sent, and other requests come after both.
    TRY(instance->Call(ctx, "initialize", initializeParams(workspace)), config.Name + " failed to initialize");
    TRY(instance->client.Notify(ctx, "initialized", json::Object()));
    return instance;
}

base::Result<> Instance::OpenFile(base::Context& ctx, const std::string& path) {
    // Held to the end, so that two calls cannot mix their messages or give the same file its
    // versions out of order.
    const auto turn = TRY(announcing.Take(ctx));
    TRY(tellOfSources(ctx));
    // The paths are copied because announce locks the mutex itself, and locking it twice on one
    // thread would hang.
    std::vector<std::string> others;
    {
        std::lock_guard lock(mutex);
        for (const auto& [known, document] : opened)
            if (known != path) others.push_back(known);
    }
    for (const auto& other : others) {
        // A file that can no longer be read, perhaps because it was deleted, is closed and
        // forgotten. Should it come back, it begins again at version 1 with "didOpen".
        if (announce(ctx, other)) continue;
        TRY(client.Notify(ctx, "textDocument/didClose", {{"textDocument", {{"uri", UriOf(other)}}}}));
        std::lock_guard lock(mutex);
        opened.erase(other);
    }
    return announce(ctx, path);
}

// An editor tells of files that come, go and change. Without that, a module that was just made "could not be
// resolved".
base::Result<> Instance::tellOfSources(base::Context& ctx) {
    // Compares two listings by path and date. The types are the protocol's: 1 created, 2 changed,
    // 3 deleted. If a and b were known and now there are a newer b and a c, the server hears b 2,
    // c 1, a 3.
    auto now = sourcesIn(workspace, config.Extensions);
    json::Array changes;
    const auto add = [&](const std::string& path, int type) {
        changes.push_back(json::Object{{"uri", UriOf(path)}, {"type", type}});
    };
    for (const auto& [path, date] : now) {
        const auto known = sources.find(path);
        if (known == sources.end())
            add(path, 1);
        else if (known->second != date)
            add(path, 2);
    }
    for (const auto& [path, date] : sources)
        if (!now.contains(path)) add(path, 3);
    sources = std::move(now);
    if (changes.empty()) return {};
    {
        std::lock_guard lock(mutex);
        for (auto& [path, document] : opened)
            if (document.Latest) document.Latest->BeforeChange = true;  // they may use what has changed
    }
    return client.Notify(ctx, "workspace/didChangeWatchedFiles", json::Object{{"changes", changes}});
}

// Sends the file's text if it differs from what was last sent. The first time is version 1 and
// "didOpen"; the same text again sends nothing; a new text is version 2 and "didChange", followed
// by "didSave".
base::Result<> Instance::announce(base::Context& ctx, const std::string& path) {
    const auto text = TRY(files::ReadRegular(path, maxFile));
    const auto hash = std::hash<std::string>()(text);
    // Checked before the table is touched, so a call that is already cancelled records no version
    // here.
    TRY(ctx.Check());
    std::int64_t version = 0;
    {
        std::lock_guard lock(mutex);
        auto& known = opened[path];
        if (known.Version > 0 && known.Hash == hash) return {};
        version = known.Version + 1;
        known.Version = version;
        known.Hash = hash;
        // Holds back the report on the older text: Diagnostics now waits until onDiagnostics
        // clears this mark or its time is up.
        known.Told = true;
        if (known.Latest) known.Latest->BeforeChange = true;
    }
    json::Object document{{"uri", UriOf(path)}, {"version", version}};
    if (version == 1) {
        document["languageId"] = languageOf(path, config);
        document["text"] = text;
        return client.Notify(ctx, "textDocument/didOpen", json::Object{{"textDocument", document}});
    }
    // A change without a range replaces the whole document, so no edits have to be worked out.
    const json::Array changes(1, json::Object{{"text", text}});
    TRY(client.Notify(ctx, "textDocument/didChange",
                      {{"textDocument", document}, {"contentChanges", changes}}));
    return askToLookAgain(ctx, path);
}

// Only when a file is saved do servers look again at the others that they have open, and at what those use.
base::Result<> Instance::askToLookAgain(base::Context& ctx, const std::string& path) {
    return client.Notify(ctx, "textDocument/didSave", {{"textDocument", {{"uri", UriOf(path)}}}});
}

void Instance::onDiagnostics(const json::Raw& params) {
    auto report = json::Read<publication>(params.Text);
    if (!report) return;
    std::lock_guard lock(mutex);
    const auto found = opened.find(PathOf(report->Uri));
    // Drops reports on files that are not open and on texts that have been replaced: with version
    // 3 announced, one for version 2 is ignored. A report without a version cannot be compared and
    // is taken as current.
    if (found == opened.end() || report->Version.value_or(INT64_MAX) < found->second.Version) return;
    // A fresh Report also resets BeforeChange.
    found->second.Latest = Report{std::move(report->Diagnostics)};
    found->second.Told = false;
    reported.notify_all();
}

std::optional<Instance::Report> Instance::Diagnostics(base::Context& ctx, const std::string& path) {
    std::stop_source stop;
    // The wait below knows only stop tokens, so this lets a cancelled context wake it before the
    // deadline.
    const auto link = ctx.OnCancel([&] { stop.request_stop(); });
    (void)askToLookAgain(ctx, path);  // a server that is gone makes no report either
    std::unique_lock lock(mutex);
    reported.wait_until(lock, stop.get_token(), ctx.Deadline(),
                        [&] { return !opened.contains(path) || (opened[path].Latest && !opened[path].Told); });
    // The file may have been closed by another thread's OpenFile during the wait.
    if (!opened.contains(path)) return std::nullopt;
    // Marks the report as given out, also when the wait ended without a new one. The next call
    // then waits for another report first.
    opened[path].Told = true;
    return opened[path].Latest;
}

void Instance::Stop() {
    // A context of its own, because the server must be stopped even when the caller's work was
    // cancelled. Both messages share the 2 s.
    base::Context background;
    base::Context limited(background, stopLimit);
    // Whatever comes of these, it is killed next.
    if (client.Call(limited, "shutdown", nullptr)) (void)client.Notify(limited, "exit", nullptr);
    program->Stop(std::chrono::milliseconds(100));
}

}  // namespace lsp
