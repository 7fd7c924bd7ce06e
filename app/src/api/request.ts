// The one way to the server. Every other file of api/ is a group of routes on top of it.

/** The status is 0 when there was no answer. */
export class ApiError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly body?: unknown,
  ) {
    super(message);
  }
}

export const hasStatus = (error: unknown, ...statuses: number[]): error is ApiError =>
  error instanceof ApiError && statuses.includes(error.status);

/** Those that are undefined are left out; a list repeats its name. */
export type Params = Record<string, string | number | boolean | string[] | undefined>;

export interface RequestOptions {
  method?: "GET" | "HEAD" | "POST" | "PUT" | "PATCH" | "DELETE";
  params?: Params;
  /** Sent as JSON, unless it is FormData. */
  body?: unknown;
  signal?: AbortSignal;
  /** For the answer with all its body; 0 waits for ever. */
  timeoutMs?: number;
  /** Said when that time is over. */
  late?: string;
  /** Lets the request outlive the window. */
  keepalive?: boolean;
  /** Said when the server gives no words of its own. To a text, the status is added in brackets. */
  failure?: string | ((response: Response) => string);
}

const DEFAULT_TIMEOUT_MS = 60_000;

/** path`/api/v1/chat/${id}` encodes what is put in. */
export function path(texts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw(texts, ...values.map(encodeURIComponent));
}

export function withParams(route: string, params: Params = {}): string {
  const pairs = Object.entries(params).flatMap(([name, value]) =>
    [value ?? []].flat().map((one) => `${name}=${encodeURIComponent(one)}`),
  );
  return pairs.length > 0 ? `${route}?${pairs.join("&")}` : route;
}

export const socketAddress = (route: string, params?: Params) =>
  location.origin.replace(/^http/, "ws") + withParams(route, params);

/** The answer's JSON, or undefined when it has no body. Throws an ApiError. */
export function request<Answer = void>(route: string, options: RequestOptions = {}): Promise<Answer> {
  return requestWith(route, options, async (response) => {
    const text = await response.text();
    return text.trim() ? JSON.parse(text) : undefined;
  });
}

/** For answers that are no JSON: requestWith(route, options, (response) => response.blob()). */
export async function requestWith<Answer>(
  route: string,
  { method = "GET", params, body, signal, timeoutMs = DEFAULT_TIMEOUT_MS, late, keepalive, failure }: RequestOptions,
  read: (response: Response) => Promise<Answer>,
): Promise<Answer> {
  // By hand: AbortSignal.any came only with Safari 17.4.
  const stop = new AbortController();
  const abort = () => stop.abort();
  const timer = timeoutMs > 0 ? setTimeout(abort, timeoutMs) : undefined;
  signal?.throwIfAborted();
  signal?.addEventListener("abort", abort);
  try {
    const response = await fetch(withParams(route, params), { method, keepalive, signal: stop.signal, ...sent(body) });
    if (!response.ok) throw await refusal(response, failure);
    return await read(response);
  } catch (error) {
    signal?.throwIfAborted();
    if (stop.signal.aborted) throw new ApiError(late ?? "Kovo Wenlo took too long to answer.", 0);
    throw error instanceof TypeError ? new ApiError("Kovo Wenlo is not answering.", 0) : error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}

/** Deletes; what is already gone counts as done. */
export async function remove(route: string, options: RequestOptions = {}) {
  try {
    await request(route, { ...options, method: "DELETE" });
  } catch (error) {
    if (!hasStatus(error, 404)) throw error;
  }
}

function sent(body: unknown): RequestInit {
  if (body === undefined || body instanceof FormData) return { body };
  return { body: JSON.stringify(body), headers: { "Content-Type": "application/json" } };
}

async function refusal(response: Response, failure: RequestOptions["failure"] = "That did not work") {
  const text = await response.text();
  const ours = typeof failure === "string" ? `${failure} (${response.status})` : failure(response);
  try {
    const body = JSON.parse(text);
    const words = [body?.message, body?.error, body?.error?.message].find(
      (value) => value && typeof value === "string",
    );
    return new ApiError(words ?? ours, response.status, body);
  } catch {
    const plain = response.headers.get("Content-Type")?.startsWith("text/plain");
    return new ApiError((plain && text.trim()) || ours, response.status);
  }
}
