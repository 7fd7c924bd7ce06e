import type { TerminalContext, TerminalSession } from "@/api/terminal";

export const sessionName = ({ title }: TerminalSession) => title || "shell";

export const fromHome = (folder: string) => folder.replace(/^\/(Users|home)\/[^/]+/, "~");

export function handOverPrompt(request: string, { dir, output }: Pick<TerminalContext, "dir" | "output">): string {
  // Longer than any in the output, which could otherwise end the block and go on in the person's name.
  const fence = "`".repeat((output.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length + 1), 3));
  return [
    request.trim() || "Here is what I just did in the terminal.",
    "",
    dir && `Working directory: ${dir}`,
    "",
    "Recent terminal output:",
    fence,
    output,
    fence,
  ].join("\n");
}
