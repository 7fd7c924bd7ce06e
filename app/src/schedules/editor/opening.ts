// The one editor of the page is opened from anywhere.
import type { Automation } from "@/api/schedules";
import { createStore } from "@/lib/store";

export interface EditorOptions {
  edit?: Automation;
  /** It has just got its webhook. */
  created?: boolean;
  prompt?: string;
  /** The task that the person schedules from. */
  chatId?: string;
  chatTitle?: string;
}

/** `opened` counts the openings, so that each begins with a fresh form. */
export const editorRequest = createStore<{ options?: EditorOptions; opened: number }>({ opened: 0 });

export const openEditor = (options: EditorOptions = {}) =>
  editorRequest.update(({ opened }) => ({ options, opened: opened + 1 }));

export const closeEditor = () => editorRequest.update(({ opened }) => ({ opened }));
