import { withParams } from "./request";

/** Where the bytes of a file in a task's folder are served. */
export const fileAddress = (workspace: string, path: string) => withParams("/api/v1/agent/file", { workspace, path });
