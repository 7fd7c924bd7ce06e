// The shells that the server keeps running for the terminal page.
import { queryOptions } from "@tanstack/react-query";
import { SECOND_MS } from "@/lib/format";
import { refresh } from "./cache";
import { remove, request, socketAddress } from "./request";
import type { TerminalContextResponse, TerminalResize, TerminalSessionsResponse, TerminalSessionView } from "./wire";

export type { TerminalContextResponse as TerminalContext, TerminalSessionView as TerminalSession } from "./wire";

const route = "/api/v1/term";
const LIST_EVERY_MS = 4 * SECOND_MS;

// The server ends a socket that brings more than twice as much in one message, as a long paste would.
const LONGEST_MESSAGE = 16 * 1024;

export const terminalsQuery = queryOptions({
  queryKey: ["terminals"],
  queryFn: ({ signal }) => request<TerminalSessionsResponse>(`${route}/sessions`, { signal }),
  refetchInterval: LIST_EVERY_MS,
  gcTime: 0,
  retry: false,
});

export const readTerminal = (id: string, lines: number, signal?: AbortSignal) =>
  request<TerminalContextResponse>(`${route}/context`, { params: { id, lines }, signal });

export const terminalFolderQuery = (id: string) =>
  queryOptions({
    queryKey: ["terminalFolder", id],
    queryFn: async ({ signal }) => (await readTerminal(id, 1, signal)).dir,
    refetchInterval: LIST_EVERY_MS,
    retry: false,
  });

export const engineCheckQuery = queryOptions({
  queryKey: ["engineCheck"],
  queryFn: ({ signal }) => request("/api/version", { signal }).then(() => true),
  refetchInterval: 30 * SECOND_MS,
  retry: false,
});

export async function createTerminal() {
  const { id } = await request<TerminalSessionView>(`${route}/sessions`, {
    method: "POST",
    body: {},
    failure: () => "Could not open another terminal.",
  });
  await refresh("terminals");
  return id;
}

export async function closeTerminal(id: string) {
  await remove(`${route}/sessions`, { params: { id } });
  await refresh("terminals");
}

interface TerminalListener {
  onOpen(): void;
  onOutput(bytes: Uint8Array): void;
  onClose(): void;
}

export type TerminalSocket = ReturnType<typeof openTerminalSocket>;

/** The first output is what the shell has printed before. What is sent while the socket is not open is lost. */
export function openTerminalSocket(id: string, listener: TerminalListener) {
  const socket = new WebSocket(socketAddress(route, { id }));
  socket.binaryType = "arraybuffer";
  socket.onopen = listener.onOpen;
  socket.onclose = listener.onClose;
  socket.onmessage = ({ data }) => data instanceof ArrayBuffer && listener.onOutput(new Uint8Array(data));
  const isOpen = () => socket.readyState === WebSocket.OPEN;
  const send = (data: string | Uint8Array<ArrayBuffer>) => isOpen() && socket.send(data);
  return {
    isOpen,
    type(bytes: Uint8Array<ArrayBuffer>) {
      for (let at = 0; at < bytes.length; at += LONGEST_MESSAGE) send(bytes.subarray(at, at + LONGEST_MESSAGE));
    },
    resize(cols: number, rows: number) {
      send(JSON.stringify({ type: "resize", cols, rows } satisfies TerminalResize));
    },
    close() {
      socket.onopen = socket.onmessage = socket.onclose = null;
      socket.close();
    },
  };
}
