// What the desktop application remembers: settings, chats, their groups and pins. Begin with Store.
#pragma once
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "desktop/store/chat.h"
#include "desktop/store/chat_list.h"
#include "desktop/store/chat_state.h"
#include "desktop/store/settings.h"

namespace store {

namespace sql {
class Connection;
class Database;
}  // namespace sql

// Only a missing row is ErrNotFound; errors of the next two kinds are of this one too.
inline constexpr base::ErrorKind ErrNotFound{"not found"};
inline constexpr base::ErrorKind ErrChatNotFound{"chat not found"};
inline constexpr base::ErrorKind ErrChatGroupNotFound{"chat group not found"};
inline constexpr base::ErrorKind ErrChatNotPinned{"chat is not pinned"};
inline constexpr base::ErrorKind ErrInvalidChatGroupName{"invalid chat group name"};
inline constexpr base::ErrorKind ErrInvalidChatListRequest{"invalid chat list request"};
inline constexpr base::ErrorKind ErrPlanTooLarge{"plan too large to save"};

enum class Attachments { NamesOnly, WithData };

// The database opens on first use; while it can't, every operation fails and the next tries again. Each is all
// or nothing. Safe to use from several threads.
class Store {
public:
    explicit Store(std::string dbPath = {});  // empty: the application's own
    ~Store();
    void Close();  // for good

    // The files beside the database.
    std::string Dir() const;
    std::string DataFile(std::string_view name) const;
    std::string ImgDir() const;

    // settings.cpp
    base::Result<std::string> ID();  // of this installation
    base::Result<bool> HasCompletedFirstRun();
    base::Result<> SetHasCompletedFirstRun(bool completed);
    base::Result<store::Settings> Settings();
    base::Result<> SetSettings(const store::Settings& settings);
    // Take this one to change some: two writers that read, change and set all would undo each other.
    base::Result<store::Settings> ChangeSettings(const SettingsChange& change);
    base::Result<store::WindowSize> WindowSize();
    base::Result<> SetWindowSize(store::WindowSize size);
    base::Result<> SetUser(const User& user);
    base::Result<> ClearUser();
    base::Result<store::CloudStatus> CloudStatus();
    base::Result<bool> CloudDisabled();

    // chat.cpp
    base::Result<store::Chat> Chat(const std::string& id) { return ChatWithOptions(id, Attachments::WithData); }
    base::Result<store::Chat> ChatWithOptions(const std::string& id, Attachments attachments);
    // A summary holds the first user message alone, dated with the chat's last activity. The newest first.
    base::Result<std::vector<store::Chat>> Chats();
    base::Result<store::Chat> ChatSummary(const std::string& id);
    base::Result<> SetChat(const store::Chat& chat);  // replaces all of its messages
    base::Result<std::int64_t> AppendMessage(const std::string& chatID, const Message& message);  // its number
    base::Result<> SetSent(std::int64_t message, const std::string& sent);  // Message::Sent
    // Of the chat's latest tool call with that id.
    base::Result<> SetArguments(const std::string& chatID, const std::string& callID,
                                const std::string& arguments);
    base::Result<> CutChat(const std::string& chatID, std::int64_t first);  // that message and all after it go
    base::Result<> DeleteChat(const std::string& id);                       // one that doesn't exist is fine
    base::Result<std::set<std::string>> AttachmentNamesWithPrefix(std::string_view prefix);

    // chat_state.cpp. A plan or a usage that can't be decoded reads as none.
    base::Result<bool> EnsureChat(const std::string& id);  // true: this call made it
    base::Result<store::ChatTaskState> ChatTaskState(const std::string& id);
    base::Result<> SetChatWorkspace(const std::string& id, std::string_view folder);
    base::Result<> SetChatPlan(const std::string& id, const std::vector<ChatPlanItem>& plan);
    base::Result<std::optional<store::ChatUsage>> ChatUsage(const std::string& id);
    // `change` must not use the Store.
    base::Result<store::ChatUsage> UpdateChatUsage(const std::string& id,
                                                   const std::function<void(store::ChatUsage&)>& change);

    // chat_list.cpp
    base::Result<ChatListPage> ListChats(const ChatListOptions& options);
    base::Result<store::ChatOverview> ChatOverview() { return ChatOverviewWith({}); }
    base::Result<store::ChatOverview> ChatOverviewWith(const std::vector<std::string>& recentsAlso);

    // chat_groups.cpp. Moving before "" moves to the end.
    base::Result<std::vector<ChatGroup>> ChatGroups();
    base::Result<ChatGroup> CreateChatGroup(std::string_view name);
    base::Result<ChatGroup> RenameChatGroup(const std::string& id, std::string_view name);
    base::Result<> DeleteChatGroup(const std::string& id);  // its chats stay
    base::Result<ChatGroup> MoveChatGroup(const std::string& id, const std::string& before);
    base::Result<std::map<std::string, ChatMeta>> ChatMetas();
    base::Result<ChatMeta> UpdateChatMeta(const std::string& chatID, const ChatMetaUpdate& update);
    base::Result<> SetChatPinned(const std::string& chatID, bool pinned);
    base::Result<> SetChatGroup(const std::string& chatID, const std::string& groupID);
    base::Result<> MoveChatPin(const std::string& chatID, const std::string& before);

private:
    // The three ways to the database (transactions.h).
    template <typename T>
    using work = std::function<base::Result<T>(sql::Connection&)>;
    template <typename T = void>
    base::Result<T> read(const work<T>& work);
    template <typename T = void>
    base::Result<T> write(const work<T>& work);
    template <typename T = void>
    base::Result<T> changeHistory(const work<T>& work);  // a write that the overview's stamp tells of

    base::Result<sql::Database*> ensureDB();

    const std::string dbPath;
    std::atomic<std::int64_t> historyChanges = 0;

    // Guarded by dbMu; once set, it stays.
    std::mutex dbMu;
    std::unique_ptr<sql::Database> db;
};

}  // namespace store
