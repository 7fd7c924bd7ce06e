-- Runs at every start, after the migrations. A chat's updated_at is in UTC and never moves backwards.
CREATE INDEX IF NOT EXISTS idx_chats_updated_at ON chats(updated_at DESC, id DESC);
CREATE INDEX IF NOT EXISTS idx_chat_meta_pinned ON chat_meta(pinned, pin_position);

CREATE TRIGGER IF NOT EXISTS chats_activity_on_create AFTER INSERT ON chats WHEN NEW.updated_at IS NULL
BEGIN
    UPDATE chats SET updated_at = datetime(NEW.created_at) WHERE id = NEW.id;
END;

CREATE TRIGGER IF NOT EXISTS chats_activity_on_message AFTER INSERT ON messages
WHEN datetime(NEW.updated_at) IS NOT NULL
BEGIN
    UPDATE chats SET updated_at = datetime(NEW.updated_at)
    WHERE id = NEW.chat_id AND (updated_at IS NULL OR updated_at < datetime(NEW.updated_at));
END;

CREATE TRIGGER IF NOT EXISTS chats_activity_on_message_update AFTER UPDATE OF updated_at ON messages
WHEN datetime(NEW.updated_at) IS NOT NULL
BEGIN
    UPDATE chats SET updated_at = datetime(NEW.updated_at)
    WHERE id = NEW.chat_id AND (updated_at IS NULL OR updated_at < datetime(NEW.updated_at));
END;

UPDATE chats SET updated_at = COALESCE(
    (SELECT MAX(datetime(updated_at)) FROM messages WHERE chat_id = chats.id),
    datetime(created_at),
    datetime('now'))
WHERE updated_at IS NULL;
