// The real programs behind a journey.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:net";
import { join } from "node:path";

export const buildFolder = join(import.meta.dirname, "../../../build");
const programsFolder = process.env.JOURNEY_PROGRAMS ?? join(buildFolder, "release/bin");

/**
 * Below the ports that the system hands out, and apart from those of a journey beside this one. While a program is
 * stopped, no other test can be given its port, and with it the page's requests.
 */
async function freePort(): Promise<string> {
  for (let port = 12_000 + (process.pid % 5000) * 4; ; port++) {
    const probe = createServer().listen(port, "127.0.0.1");
    const free = await once(probe, "listening").then(Boolean, () => false);
    if (!free) continue;
    await once(probe.close(), "close");
    return String(port);
  }
}

export class Program {
  /** "127.0.0.1:PORT", once it listens. */
  address = "";
  output = "";
  private child?: ChildProcess;

  constructor(
    private readonly name: string,
    private readonly invocation: (port: string) => { words: string[]; env: NodeJS.ProcessEnv },
  ) {}

  /** On a free port at first, and on the same one after a stop. */
  async start() {
    const { words, env } = this.invocation(this.address.split(":")[1] ?? (await freePort()));
    const child = spawn(join(programsFolder, this.name), words, {
      env,
      cwd: env.HOME,
      stdio: ["ignore", "pipe", "pipe"],
    });
    this.child = child;
    this.output = "";
    this.address = await new Promise((resolve, reject) => {
      const read = (data: Buffer) => {
        this.output += data;
        const address = /Listening on (127\.0\.0\.1:\d+)\D/.exec(this.output)?.[1];
        if (address) resolve(address);
      };
      child.stdout.on("data", read);
      child.stderr.on("data", read);
      child.on("error", reject);
      child.on("exit", () => reject(new Error(`${this.name} ended before it listened:\n${this.output}`)));
    });
  }

  async stop(signal: NodeJS.Signals = "SIGTERM") {
    if (this.child?.kill(signal)) await once(this.child, "exit");
  }
}
