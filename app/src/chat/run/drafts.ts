// What is typed for a task stays until it is sent, also while another one is shown and this one has no session.
import { createStore, type Store } from "@/lib/store";
import type { Draft } from "./entries";

const drafts = new Map<string, Store<Draft>>();
const NEW_TASK = "";

export function draftOf(chatId = NEW_TASK): Store<Draft> {
  const kept = drafts.get(chatId) ?? createStore<Draft>({ text: "", attachments: [] });
  drafts.set(chatId, kept);
  return kept;
}

/** The new task has become a chat, and the next one begins empty. */
export function keepDraft(draft: Store<Draft>, chatId: string) {
  if (drafts.get(NEW_TASK) === draft) drafts.delete(NEW_TASK);
  drafts.set(chatId, draft);
}
