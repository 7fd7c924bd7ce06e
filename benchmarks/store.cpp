// The desktop's store with 10,000 chats and 500,000 messages, beside the same queries in the sqlite3 shell.
//   ./bench store
#include "desktop/store/store.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/files.h"
#include "base/process/process.h"
#include "benchmarks/shared/measure.h"

namespace {

using Clock = base::Context::Clock;

constexpr int chats = 10'000, messagesPerChat = 50, rounds = 7;

// Gives the value or ends the program with the error's text, so that no step goes on from a failed
// one. For a result without a value there is nothing to return.
template <typename T>
T must(base::Result<T> result) {
    if (!result) {
        fmt::print(stderr, "{}\n", result.error().Text());
        std::exit(1);
    }
    if constexpr (!std::is_void_v<T>) return *std::move(result);
}

// Padded to five digits, so 7 becomes chat-00007 and the order as text is the order of the
// numbers, up to 99999.
std::string chatID(int number) { return fmt::format("chat-{:05}", number); }

// The same number gives the same chat in each run. Chats are an hour apart and the messages of one
// a second apart, so chat 2 begins 7,200 seconds after chat 0.
store::Chat madeUpChat(int number) {
    constexpr std::string_view sentence = "Please look at the quarterly figures and tell me what has changed. ";
    constexpr const char* roles[] = {"user", "assistant", "tool", "assistant", "assistant"};
    store::Chat chat{.ID = chatID(number), .CreatedAt = base::Time::Unix(1'700'000'000 + number * 3600)};
    for (int i = 0; i < messagesPerChat; i++) {
        auto& message = chat.Messages.emplace_back(store::Message{
            .Role = roles[i % 5],
            .Content = fmt::format("{0}{0}{0}{0}Invoice no{1:05}.", sentence, number),
            .CreatedAt = chat.CreatedAt,
            .UpdatedAt = chat.CreatedAt + std::chrono::seconds(i),
        });
        // The second of every five messages is from the assistant and calls a tool, and the third
        // is the tool's. With 50 messages that makes 10 calls a chat. The reference must be used
        // before the next emplace_back, which may move the messages.
        if (i % 5 == 1) message.ToolCalls.push_back({"function", {"read", R"({"path":"figures.csv"})"}});
    }
    return chat;
}

// Each is the fastest of several rounds, taken in turns, so that whatever else the machine does meets both.
void compare(const std::string& path, std::string_view name, int times, const std::string& query,
             const std::function<std::size_t()>& ask) {
    // Runs the query count times in one process, so that the shell starts once however many there
    // are. With -bail it stops at the first error.
    const auto shell = [&](int count) {
        std::string script = "SELECT 1 FROM settings;\n";  // reads the schema, also when nothing follows
        for (int i = 0; i < count; i++) script += query + ";\n";
        base::Context ctx;
        return bench::MillisecondsOf([&] {
            const auto done = must(base::Run(
                ctx, {.Arguments = {"sqlite3", "-bail", "-cmd", ".output /dev/null", path}, .Input = script}));
            // Makes an error of the shell's own error output, so that must prints it and ends the
            // benchmark.
            if (done.Status != 0) must(base::Result<>(base::Error(done.Errors)));
        });
    };
    const auto askOften = [&] {
        for (int i = 0; i < times; i++) ask();
    };
    // Larger than any time to be expected, so that the first round replaces them.
    double ours = 1e9, theirs = 1e9, start = 1e9;
    for (int round = 0; round < rounds; round++) {
        ours = std::min(ours, bench::MillisecondsOf(askOften));
        theirs = std::min(theirs, shell(times));
        start = std::min(start, shell(0));
    }
    // What is left is the queries alone: if 500 of them take 910 ms and a shell without any takes
    // 10, then 900 ms remain, or 1.8 ms for each.
    theirs -= start;
    // Both sums are for the same number of queries, so their ratio needs no division; below 1 the
    // store is the faster. The rows come from one more call, made after the timing.
    fmt::print("{:<7}{:8.3f} ms, the shell {:8.3f} ms: {:.2f} of it; {} rows\n", name, ours / times,
               theirs / times, ours / theirs, ask());
}

// Goes inside a query that names the chats table c, and is worked out anew for each chat that it
// is asked about.
constexpr std::string_view firstMessage =
    "(SELECT substr(content, 1, 600) FROM messages WHERE chat_id = c.id AND role = 'user' ORDER BY id LIMIT 1)";

// The condition is put in as SQL, not as a bound value, so it must be a whole expression; "1" lets
// every chat through.
std::string listQuery(std::string_view condition) {
    return fmt::format(R"(
        SELECT c.id, c.title, {}, c.created_at, c.updated_at, cm.pinned, cm.pinned_at, g.id
        FROM chats c LEFT JOIN chat_meta cm ON cm.chat_id = c.id LEFT JOIN chat_groups g ON g.id = cm.group_id
        WHERE {} ORDER BY c.updated_at DESC, c.id DESC LIMIT 31)",
                       firstMessage, condition);
}

// Four statements that together read what opening a chat needs. The last has no semicolon, because
// compare adds one. Attachments are read by name alone, to match NamesOnly on the store's side.
std::string openQueries(std::string_view id) {
    return fmt::format(R"(
        SELECT id, title, created_at FROM chats WHERE id = '{0}';
        SELECT id, role, content, thinking, stream, model_name, tool_name, tool_result, created_at, updated_at,
               thinking_time_start, thinking_time_end
        FROM messages WHERE chat_id = '{0}' ORDER BY id;
        SELECT m.id, t.type, t.function_name, t.function_arguments, t.function_result
        FROM messages m JOIN tool_calls t ON t.message_id = m.id WHERE m.chat_id = '{0}' ORDER BY m.id, t.id;
        SELECT m.id, a.filename
        FROM messages m JOIN attachments a ON a.message_id = m.id WHERE m.chat_id = '{0}' ORDER BY m.id, a.id)",
                       id);
}

void measure(const std::string& path) {
    store::Store store(path);
    const auto filling = bench::MillisecondsOf([&] {
        // Each chat is written by a call of its own, so the time printed is that of 10,000 calls.
        for (int number = 0; number < chats; number++) must(store.SetChat(madeUpChat(number)));
    });
    fmt::print("{} chats of {} messages written in {:.1f} s\n", chats, messagesPerChat, filling / 1000);

    compare(path, "list", 500, listQuery("1"), [&] { return must(store.ListChats({})).Chats.size(); });
    // Only an old chat has the word, so that all are looked at. LIKE folds the letter case of ASCII alone.
    const auto found =
        fmt::format("c.title LIKE '%{0}%' OR {1} LIKE '%{0}%' OR g.name LIKE '%{0}%'", "NO00007", firstMessage);
    // Chat 7 holds "Invoice no00007.", so one row is expected. Five times are enough where the
    // whole table is searched, against 500 for the quick queries.
    compare(path, "search", 5, listQuery(found),
            [&] { return must(store.ListChats({.Query = "NO00007"})).Chats.size(); });
    // The chat with number 5,000, from the middle of the table.
    const auto id = chatID(chats / 2);
    compare(path, "open", 500, openQueries(id),
            [&] { return must(store.ChatWithOptions(id, store::Attachments::NamesOnly)).Messages.size(); });
}

}  // namespace

int main() {
    const auto folder = must(files::MakeTemporaryFolder("bench-store-*"));
    ::setenv("HOME", folder.c_str(), 1);  // a new store would take in the person's old settings
    // The store lives inside measure and is closed when that returns, before the folder with its
    // database is removed.
    measure(files::Join(folder, "db.sqlite"));
    (void)files::RemoveAll(folder);  // only a leftover
}
