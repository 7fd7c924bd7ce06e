// The files of a task's folder: listed, read, converted, previewed and opened.
import { queryOptions } from "@tanstack/react-query";
import { baseName } from "@/lib/format";
import { ApiError, hasStatus, type RequestOptions, request, requestWith, withParams } from "../request";
import type * as Wire from "../wire";

export interface FileRef {
  workspace: string;
  path: string;
  /** Where else to look for a relative path. */
  dirs: string[];
}

const FILE_ROUTE = "/api/v1/agent/file";
const FILE_LIMIT = { timeoutMs: 15_000, late: "the file took too long to load" };
const PREVIEW = { failure: "preview failed", ...FILE_LIMIT };
const CONVERSION_LIMIT_MS = 120_000;

const paramsOf = ({ workspace, path, dirs }: FileRef) => ({ workspace, path, dir: dirs });
const post = <Answer>(name: string, body: unknown, failure: string, signal?: AbortSignal) =>
  request<Answer>(`/api/v1/agent/${name}`, { method: "POST", body, signal, failure: () => failure });

export const addressOf = (file: FileRef) => withParams(FILE_ROUTE, paramsOf(file));

export const folderQuery = (workspace: string, dir: string) =>
  queryOptions({
    queryKey: ["folder", workspace, dir],
    queryFn: ({ signal }) =>
      request<Wire.AgentFilesResponse>("/api/v1/agent/files", {
        params: { workspace, dir: dir || "." },
        signal,
        failure: "could not read that folder",
      }),
    retry: false,
    gcTime: 0,
  });

export const changedFilesQuery = (workspace: string, chatId: string, dirs: string[], running: boolean) =>
  queryOptions({
    queryKey: ["changedFiles", workspace, chatId],
    async queryFn({ signal }) {
      const options = { params: { workspace, chatId, dir: dirs }, signal, timeoutMs: 6000 };
      const { files } = await request<Wire.ChangedFilesResponse>("/api/v1/agent/changed-files", options);
      return files.map((file) => file.path);
    },
    retry: false,
    refetchInterval: running && 5000,
  });

export function confirmFile(file: FileRef, signal: AbortSignal) {
  const failure = () => `that file is not in ${file.workspace}`;
  return request(FILE_ROUTE, { method: "HEAD", params: paramsOf(file), signal, failure, ...FILE_LIMIT });
}

const readBlob = (file: FileRef, options: RequestOptions) =>
  requestWith(FILE_ROUTE, { params: paramsOf(file), ...options }, (response) => response.blob());

export const readFile = (file: FileRef, signal: AbortSignal) => readBlob(file, { signal, ...PREVIEW });

/** In the letters that the server has found out: `text()` takes everything for UTF-8. */
export const readText = (file: FileRef, signal: AbortSignal) =>
  requestWith(FILE_ROUTE, { params: paramsOf(file), signal, ...PREVIEW }, async (response) => {
    const charset = /charset=([\w-]+)/.exec(response.headers.get("Content-Type") ?? "")?.[1];
    return new TextDecoder(charset).decode(await response.arrayBuffer());
  });

/** For the viewers that take a file apart themselves. */
export async function readDocument(file: FileRef, signal: AbortSignal): Promise<ArrayBuffer> {
  const blob = await readBlob(file, { signal, failure: () => `could not read ${baseName(file.path)}` });
  return blob.arrayBuffer();
}

export const openInItsApp = (file: FileRef) => post("file-open", file, "the file could not be opened");

export const convertersQuery = queryOptions({
  queryKey: ["converters"],
  queryFn: ({ signal }) => request<Wire.ConvertersResponse>("/api/v1/agent/converters", { signal }),
  staleTime: 60_000,
  retry: false,
});

export interface Rendering {
  content: Blob;
  via: string;
  alternatives: string[];
}

export async function renderFile(file: FileRef, via: string | undefined, signal: AbortSignal): Promise<Rendering> {
  const options = {
    params: { ...paramsOf(file), via },
    signal,
    timeoutMs: CONVERSION_LIMIT_MS,
    late: `converting ${baseName(file.path)} took longer than two minutes`,
    failure: "it could not be converted",
  };
  try {
    return await requestWith("/api/v1/agent/file-render", options, async (response) => ({
      content: await response.blob(),
      via: response.headers.get("X-Rendered-Via") || (via ?? ""),
      alternatives: response.headers.get("X-Render-Alternatives")?.match(/[^,\s]+/g) ?? [],
    }));
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    const { reason } = (error.body ?? {}) as { reason?: string };
    throw reason ? new ApiError(reason, error.status) : error;
  }
}

export const openPreview = ({ workspace, path }: FileRef, signal: AbortSignal) =>
  post<Wire.PreviewResponse>("preview", { workspace, path }, "The preview could not be opened.", signal);

export const previewStampQuery = (id: string, path: string) =>
  queryOptions({
    queryKey: ["previewStamp", id, path],
    queryFn: ({ signal }) =>
      request<Wire.PreviewStamp>("/api/v1/agent/preview-stat", { params: { id, path }, signal, timeoutMs: 4000 }),
    refetchInterval: 1500,
    retry: false,
    gcTime: 0,
  });

export const openInBrowser = (url: string) => post("preview-external", { url }, "Could not open your browser.");

export type { BorderLook, CellLook, CellView, SheetView, WorkbookView } from "../wire";

/** Undefined for a workbook that the server leaves to the page. */
export async function viewWorkbook(file: FileRef, signal: AbortSignal): Promise<Wire.WorkbookView | undefined> {
  const failure = () => `could not read ${baseName(file.path)}`;
  try {
    return await request<Wire.WorkbookView>("/api/v1/agent/sheet", { params: paramsOf(file), signal, failure });
  } catch (error) {
    if (!hasStatus(error, 415, 422)) throw error;
  }
}
