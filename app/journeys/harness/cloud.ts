// The only thing that a journey fakes: the cloud with its model, and the account service.
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";

export interface Answer {
  thinking?: string;
  text?: string;
  calls?: [tool: string, args: object][];
  /** The pause after each word. */
  wordMs?: number;
  /** After the text, stays silent until this is kept or whoever asked has gone. */
  until?: Promise<unknown>;
  /** In place of an answer. */
  refusal?: { status: number; message: string };
}

/** What the engine sent. */
export interface Chat {
  model: string;
  stream?: boolean;
  tools?: { function: { name: string } }[];
  messages: { role: string; content: unknown }[];
}

export const never = new Promise(() => {});

/** A promise for `until`, and the call that keeps it. */
export function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

export const person = { id: "7d9f2f0e-6d0a-4f53-9d3b-0d5f8f3f9b11", name: "Mira Okafor", email: "mira@example.org" };

const usage = { prompt_tokens: 1200, completion_tokens: 40, total_tokens: 1240 };
const model = (id: string, more: object) => ({ id, supports_tools: true, context_length: 131072, ...more });

export class Cloud {
  url = "";
  signedIn = true;
  /** The agent's requests so far. */
  readonly chats: Chat[] = [];

  /** The JSON of every other path. A number is a refusal with that status; a function is asked each time. */
  readonly routes: Record<string, unknown> = {
    "/v1/models": {
      data: [
        model("orvanta-large", {
          default: true,
          supports_vision: true,
          reasoning_mode: "optional",
          available_efforts: ["low", "high"],
        }),
        model("orvanta-small", {}),
        model("acme-labs/gazer-with-a-rather-long-name-2", { supports_vision: true }),
      ],
    },
    "/api/me": person,
    "/api/wenlo/wallet": { effective_balance_cents: 4250, balance_dollars: "42.50", currency: "usd" },
    "/api/wenlo/billing": { account: { mode: "prepaid", tier_name: "Standard" } },
    "/api/wenlo/workspaces": { total: 1, workspaces: [{ id: "personal", name: "Personal", is_default: true }] },
  };

  private readonly script: Answer[] = [];
  private readonly server = createServer((request, response) => {
    this.serve(request, response).catch(() => response.destroy()); // whoever asked has gone
  });

  /** How the agent's next requests are answered, one each. When none is left, the model says "Done." */
  willAnswer(...answers: (Answer | string)[]) {
    this.script.push(...answers.map((answer) => (typeof answer === "string" ? { text: answer } : answer)));
  }

  async start() {
    await once(this.server.listen(0, "127.0.0.1"), "listening");
    this.url = `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  stop() {
    this.server.close();
    this.server.closeAllConnections();
  }

  private async serve(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? "", this.url);
    const body = await text(request);
    if (url.pathname === "/v1/chat/completions") return this.chat(JSON.parse(body), response);
    if (url.pathname.startsWith("/api/") && !this.signedIn) return refuse(response, 401, "unauthorized");
    const route = this.routes[url.pathname] ?? 404;
    const answer = typeof route === "function" ? await route({ url, method: request.method, body }) : route;
    if (typeof answer === "number") refuse(response, answer, "the cloud has no answer to this");
    else sendJson(response, 200, answer);
  }

  private async chat(chat: Chat, response: ServerResponse) {
    // What is asked beside the run, a summary for one, has no tools and must not use the script up.
    const fromAgent = !!chat.tools?.length;
    if (fromAgent) this.chats.push(chat);
    const answer = (fromAgent && this.script.shift()) || { text: "Done." };
    if (answer.refusal) return refuse(response, answer.refusal.status, answer.refusal.message);
    if (chat.stream) return stream(answer, `call-${this.chats.length}`, response);
    sendJson(response, 200, {
      choices: [{ message: { role: "assistant", content: answer.text }, finish_reason: "stop" }],
      usage,
    });
  }
}

function sendJson(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
}

const refuse = (response: ServerResponse, status: number, message: string) =>
  sendJson(response, status, { error: message });

async function stream({ thinking, text, calls = [], wordMs, until }: Answer, callId: string, response: ServerResponse) {
  const send = (event: object) => response.write(`data: ${JSON.stringify(event)}\n\n`);
  response.writeHead(200, { "Content-Type": "text/event-stream" }).flushHeaders();

  for (const [field, whole = ""] of Object.entries({ reasoning_content: thinking, content: text })) {
    for (const word of whole.match(/\s*\S+|\s+/g) ?? []) {
      if (response.closed) return;
      send({ choices: [{ delta: { [field]: word } }] });
      if (wordMs) await sleep(wordMs);
    }
  }
  await Promise.race([until, once(response, "close")]);
  for (const [index, [name, args]] of calls.entries()) {
    const call = {
      index,
      id: `${callId}-${index}`,
      type: "function",
      function: { name, arguments: JSON.stringify(args) },
    };
    send({ choices: [{ delta: { tool_calls: [call] } }] });
  }
  send({ choices: [{ delta: {}, finish_reason: calls.length > 0 ? "tool_calls" : "stop" }] });
  send({ choices: [], usage });
  response.end("data: [DONE]\n\n");
}
