/*
 * Turns a message and its attributes into one line of text for the configured sink or standard
 * error. Write drops what is below the current level, formats time and level, then holds the mutex
 * while it reads the options and delivers the line, so lines come out whole and in turn. Configure
 * takes the same mutex. The sink runs under it, so it must not log or configure by itself.
 */
#include "base/log.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>

#include "base/text.h"
#include "base/time.h"

namespace base::log {
namespace {

constexpr int traceLevel = -8;  // has a name in the log only

struct output {
    // Atomic and outside the mutex, so that Enabled does not wait for a line that is being
    // written.
    std::atomic<int> Level = LevelInfo;

    // Guarded by Mutex.
    std::mutex Mutex;
    Options Set;
};

// Never destroyed: other objects may log while the process ends.
output& theOutput() {
    static auto* only = new output;
    return *only;
}

// An empty value is quoted too, so that a key is always followed by something.
void appendValue(std::string& line, std::string_view value) {
    auto plain = [](unsigned char c) { return c > ' ' && c < 0x7F && c != '"' && c != '=' && c != '\\'; };
    if (!value.empty() && std::ranges::all_of(value, plain))
        line += value;
    else
        line += text::Quote(value);
}

}  // namespace

std::string LevelText(int level) {
    static constexpr std::pair<int, std::string_view> names[] = {
        {LevelError, "ERROR"}, {LevelWarn, "WARN"}, {LevelInfo, "INFO"}, {LevelDebug, "DEBUG"}};
    // The names run from the highest level down, so the first match is the nearest one below: 2
    // finds INFO and gives "INFO+2".
    auto name = std::ranges::find_if(names, [&](auto& each) { return level >= each.first; });
    if (name == std::end(names)) name--;  // even less important than DEBUG
    auto offset = level - name->first;
    return offset == 0 ? std::string(name->second) : fmt::format("{}{:+}", name->second, offset);
}

bool Enabled(int level) { return level >= theOutput().Level; }

void Write(int level, const Message& message, Attributes attributes) {
    if (!Enabled(level)) return;
    auto& out = theOutput();
    auto now = Time::Now().Local();
    auto zone = now.Format("%z");  // "+0200"
    zone = zone == "+0000" ? "Z" : zone.insert(3, ":");
    auto line = fmt::format("time={}.{:03}{} level={}", now.Format("%Y-%m-%dT%H:%M:%S"),
                            now.UnixMillis() % 1000, zone, level == traceLevel ? "TRACE" : LevelText(level));

    std::lock_guard lock(out.Mutex);
    if (out.Set.Source) {
        std::string_view file = message.Where.file_name();
        // Without a slash rfind gives npos, and npos + 1 is 0: the whole name stays.
        line += fmt::format(" source={}:{}", file.substr(file.rfind('/') + 1), message.Where.line());
    }
    line += " msg=";
    appendValue(line, message.Text);
    for (const auto& attribute : attributes) {
        line.append(" ").append(attribute.Key).append("=");
        appendValue(line, attribute.Value);
    }
    line += '\n';
    if (out.Set.Sink)
        out.Set.Sink(line);
    else
        std::fwrite(line.data(), 1, line.size(), stderr);
}

void Configure(Options options) {
    auto& out = theOutput();
    std::lock_guard lock(out.Mutex);
    out.Level = options.Level;
    out.Set = std::move(options);
}

}  // namespace base::log
