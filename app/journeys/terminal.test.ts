import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { gate, gone, hasFocus, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

const env = { SHELL: "/bin/bash" };

/** Without WebGL the terminal's text is in the document. The sockets are kept, so that one can be cut. */
async function terminalOf(page: Page) {
  await page.addInitScript(() => {
    const { getContext } = HTMLCanvasElement.prototype;
    Object.assign(HTMLCanvasElement.prototype, {
      getContext(this: HTMLCanvasElement, kind: string, options: unknown) {
        return kind === "webgl2" ? null : getContext.call(this, kind, options);
      },
    });
    window.WebSocket = class extends WebSocket {
      constructor(address: string | URL) {
        super(address);
        this.addEventListener("message", () => Object.assign(window, { heard: this }));
      }
    };
  });
  const line = (text: string | RegExp) => page.locator(".xterm-rows > div").filter({ hasText: text });
  return {
    line,
    async ready() {
      await shows(line(/[$#]\s*$/));
      await hasFocus(page.getByRole("textbox", { name: "Terminal input" }));
    },
    async cutSocket(typed = "") {
      await page.evaluate(() => (window as unknown as { heard: WebSocket }).heard.close());
      await page.keyboard.type(typed);
      await page.waitForFunction(() => (window as unknown as { heard: WebSocket }).heard.readyState === WebSocket.OPEN);
    },
  };
}

test("vim and top work, and the shell outlives its socket, a flood and a reload", async () => {
  const { page, home } = await startJourney({ env });
  const { line, ready, cutSocket } = await terminalOf(page);
  const { button, field } = chatOf(page);
  const type = (text: string) => page.keyboard.type(text);
  const written = (name: string) => expect.poll(() => readFile(join(home, name), "utf8").catch(() => ""));

  await page.goto("/terminal");
  await ready();
  await type("vim -N -u NONE note.txt\n");
  await shows(line('"note.txt" [New'));
  await type("iGrüße, 世界");
  await page.keyboard.press("Escape");
  await shows(line("Grüße"));
  await type(":wq\n");
  await written("note.txt").toBe("Grüße, 世界\n");

  await ready();
  await type("top\n");
  await shows(line(/PID\s+USER/));
  await look(page, "terminal-top");
  await type("q");
  await ready();

  // A question to the terminal that is drawn a second time must not be answered a second time.
  await type("clear; printf '\\e[c'; read -rsd c; sleep 3; echo asked-$((1+1))\n");
  await shows(line("asked-2"));
  await cutSocket("echo kept-$((1+1))\n");
  await shows(line("kept-2"));
  await page.reload();
  await ready();
  await type("echo back-$((2+1)) $(stty size | awk '{print $2 \"×\" $1}')\n");
  const [, size = "no size"] = /back-3\s(\S+)/.exec((await line("back-3").textContent()) ?? "") ?? [];
  await shows(page.getByText(`bash · ${home} · ${size}`));

  // One pipeline: a Ctrl+C that falls between two commands of a shell can miss the second.
  await type("yes flood | head -n 500000 | cat - /dev/tty\n");
  await shows(line(/^flood\s*$/));
  await page.keyboard.press("Control+c");
  await ready();
  await type("stty -icanon -echo; echo paste-$((1+1)); head -c 100000 | wc -c > pasted; stty sane\n");
  await shows(line("paste-2"));
  await page.keyboard.insertText("x".repeat(100_000));
  await written("pasted").toMatch(/100000/);

  await ready();
  await page.keyboard.press("Control+k");
  await gone(line("flood"));
  await type("cd Desktop; ls --color -a ..; echo needle-$((3+1))\n");
  await shows(line("needle-4"));
  await page.keyboard.press("Control+f");
  await hasFocus(page.getByRole("searchbox", { name: "Find in terminal" }));
  await type("needle-4");
  await shows(page.locator(".xterm-selection > div"));
  await look(page, "terminal-find");
  await page.keyboard.press("Escape");
  await ready();

  await button("Continue in Palvo ▸").click();
  await button("Review exactly what will be sent").click();
  await look(page, "terminal-continue");
  await button("Start task").click();
  const lead = `Here is what I just did in the terminal.\n\nWorking directory: ${home}/Desktop\n\nRecent terminal output:`;
  await expect.poll(() => field.inputValue()).toContain(lead);
  expect(await field.inputValue()).toContain("needle-4");
});

test("sessions end, are closed and have a limit; the page waits for its server", async () => {
  const { page, ask, server } = await startJourney({ env });
  const { line, ready } = await terminalOf(page);
  const { button } = chatOf(page);

  const answer = gate();
  await page.route("**/term/sessions", (route) => answer.opened.then(() => route.continue()), { times: 1 });
  await page.goto("/terminal");
  await shows(page.getByRole("main").getByText("Loading…"));
  await look(page, "terminal-loading");
  answer.open();
  await ready();
  await page.keyboard.type("echo first-$((0+1))\n");
  await shows(line("first-1"));
  await page.keyboard.press("Control+t");
  await gone(line("first-1"));
  await ready();
  await page.keyboard.type("exit 3\n");
  await shows(line("[session ended]"));
  await shows(page.getByText(/\[session ended · exit 3 · \d+s\]/));
  await look(page, "terminal-ended");

  await button("Close bash").last().click();
  await shows(line("first-1"));
  await button("Close bash").click();
  await shows(page.getByText("No terminal open."));
  await look(page, "terminal-empty");

  for (let count = 0; count < 12; count++) await ask("POST", "/api/v1/term/sessions", {});
  await shows(page.getByTitle("At most 12 terminals at once").and(page.locator(":disabled")));
  await ready();
  await page.keyboard.press("Control+t");
  await shows(page.getByRole("alert").getByText("at most 12 terminal sessions at once"));
  await look(page, "terminal-full");

  await server.stop();
  await shows(page.getByText("Waiting for the Kovo Wenlo app…"));
  await look(page, "terminal-failed");
  await server.start();
  await button("New session").click();
  await ready();
});
