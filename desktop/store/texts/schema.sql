-- Runs at every start, before the migrations, and changes nothing that exists. Many columns of "settings" are no
-- longer read: they stay so that an older version can still open the file.
--
-- A chat is the list of its messages in the order of their ids. The roles "user", "assistant" and "tool" are those of
-- a conversation with a model. Beside them:
--   "plan"     a finished plan, as the person saw it;
--   "summary"  the conversation as it was shortened at this point, as JSON. The model is given the latest one and what
--              follows it; what stands before it is for people. Where it was for something else than the length, its
--              thinking says what.
--   "stop"     the person stopped the run here; or something else did, which its content then says;
--   "remark"   what the program told the model in the midst of its work. The model is given it as a "user" message.
-- Where tool_name is set for a "user", a program wrote the message. "sent" is what the model was given in place of the
-- person's words alone. An attachment "media:NAME" has no data: it is a file in the home folder's "media".
CREATE TABLE IF NOT EXISTS settings (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    device_id TEXT NOT NULL DEFAULT '',
    has_completed_first_run BOOLEAN NOT NULL DEFAULT 0,
    expose BOOLEAN NOT NULL DEFAULT 0,
    survey BOOLEAN NOT NULL DEFAULT TRUE,
    browser BOOLEAN NOT NULL DEFAULT 0,
    models TEXT NOT NULL DEFAULT '',
    agent BOOLEAN NOT NULL DEFAULT 0,
    tools BOOLEAN NOT NULL DEFAULT 0,
    working_dir TEXT NOT NULL DEFAULT '',
    context_length INTEGER NOT NULL DEFAULT 0,
    window_width INTEGER NOT NULL DEFAULT 0,
    window_height INTEGER NOT NULL DEFAULT 0,
    config_migrated BOOLEAN NOT NULL DEFAULT 0,
    airplane_mode BOOLEAN NOT NULL DEFAULT 0,
    turbo_enabled BOOLEAN NOT NULL DEFAULT 0,
    websearch_enabled BOOLEAN NOT NULL DEFAULT 0,
    selected_model TEXT NOT NULL DEFAULT '',
    sidebar_open BOOLEAN NOT NULL DEFAULT 0,
    last_home_view TEXT NOT NULL DEFAULT 'chat',
    onboarding_version INTEGER NOT NULL DEFAULT 0,
    think_enabled BOOLEAN NOT NULL DEFAULT 0,
    think_level TEXT NOT NULL DEFAULT '',
    cloud_setting_migrated BOOLEAN NOT NULL DEFAULT 0,
    remote TEXT NOT NULL DEFAULT '',
    auto_update_enabled BOOLEAN NOT NULL DEFAULT 1,
    claude_desktop_used BOOLEAN NOT NULL DEFAULT 0,
    kv_cache_type TEXT NOT NULL DEFAULT '',
    keep_alive TEXT NOT NULL DEFAULT '',
    max_loaded_models INTEGER NOT NULL DEFAULT 0,
    flash_attention BOOLEAN NOT NULL DEFAULT 0,
    cloud_workspace_id TEXT NOT NULL DEFAULT '',
    cloud_workspace_name TEXT NOT NULL DEFAULT '',
    update_channel TEXT NOT NULL DEFAULT '',
    schema_version INTEGER NOT NULL DEFAULT {}
);
INSERT OR IGNORE INTO settings (id) VALUES (1);

CREATE TABLE IF NOT EXISTS chats (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL DEFAULT '',
    created_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP,
    browser_state TEXT,
    updated_at TIMESTAMP NULL,
    workspace TEXT NULL,
    plan TEXT NULL,
    usage TEXT NULL
);

CREATE TABLE IF NOT EXISTS messages (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    chat_id TEXT NOT NULL,
    role TEXT NOT NULL,
    content TEXT NOT NULL DEFAULT '',
    thinking TEXT NOT NULL DEFAULT '',
    stream BOOLEAN NOT NULL DEFAULT 0,
    model_name TEXT,
    model_cloud BOOLEAN,
    model_kovowenlo_host BOOLEAN,
    created_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP,
    thinking_time_start TIMESTAMP,
    thinking_time_end TIMESTAMP,
    tool_result TEXT,
    tool_name TEXT,
    tool_call_id TEXT,
    sent TEXT,
    FOREIGN KEY (chat_id) REFERENCES chats(id) ON DELETE CASCADE
);
CREATE INDEX IF NOT EXISTS idx_messages_chat_id ON messages(chat_id);

CREATE TABLE IF NOT EXISTS tool_calls (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    message_id INTEGER NOT NULL,
    type TEXT NOT NULL,
    function_name TEXT NOT NULL,
    function_arguments TEXT NOT NULL,
    function_result TEXT,
    call_id TEXT,
    FOREIGN KEY (message_id) REFERENCES messages(id) ON DELETE CASCADE
);
CREATE INDEX IF NOT EXISTS idx_tool_calls_message_id ON tool_calls(message_id);

CREATE TABLE IF NOT EXISTS attachments (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    message_id INTEGER NOT NULL,
    filename TEXT NOT NULL,
    data BLOB NOT NULL,
    FOREIGN KEY (message_id) REFERENCES messages(id) ON DELETE CASCADE
);
CREATE INDEX IF NOT EXISTS idx_attachments_message_id ON attachments(message_id);

CREATE TABLE IF NOT EXISTS users (
    name TEXT NOT NULL DEFAULT '',
    email TEXT NOT NULL DEFAULT '',
    plan TEXT NOT NULL DEFAULT '',
    cached_at TIMESTAMP NOT NULL DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE IF NOT EXISTS chat_groups (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    created_at TIMESTAMP NOT NULL,
    position INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE IF NOT EXISTS chat_meta (
    chat_id TEXT PRIMARY KEY REFERENCES chats(id) ON DELETE CASCADE,
    pinned BOOLEAN NOT NULL DEFAULT 0,
    pinned_at TIMESTAMP NULL,
    group_id TEXT NULL REFERENCES chat_groups(id) ON DELETE SET NULL,
    pin_position INTEGER NULL
);
CREATE INDEX IF NOT EXISTS idx_chat_meta_group_id ON chat_meta(group_id);
