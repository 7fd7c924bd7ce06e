import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { gate, gone, look, shows, startJourney } from "./harness";
import { chatOf } from "./harness/chat";

/** A screen that nobody sees. The bus is named, or one would be started for it. */
async function startDisplay() {
  const words = ["-displayfd", "1", "-screen", "0", "1280x800x24", "-nolisten", "tcp", "-noreset", "-retro"];
  const server = spawn("Xvfb", words, { stdio: ["ignore", "pipe", "ignore"] });
  onTestFinished(async () => {
    if (server.kill()) await once(server, "exit");
  });
  const [number] = await once(server.stdout, "data");
  return { DISPLAY: `:${String(number).trim()}`, DBUS_SESSION_BUS_ADDRESS: "unix:path=/dev/null" };
}

async function openChat(env?: Record<string, string>) {
  const { page, cloud } = await startJourney({ env });
  const chat = chatOf(page);
  const panel = page.getByRole("region", { name: "Screen", exact: true });
  await chat.open();
  await chat.allowEverything();
  return {
    ...{ page, cloud, chat, panel },
    says: (text: string) => shows(panel.getByText(text)),
    press: (name: string | RegExp) => panel.getByRole("button", { name }).click(),
    heard: () => JSON.stringify(cloud.chats.at(-1)?.messages),
  };
}

test("the screen is shown live, and the person takes it and hands it back", async () => {
  const { page, cloud, chat, panel, says, press, heard } = await openChat(await startDisplay());
  const thinking = gate();
  cloud.willAnswer(
    { calls: [["screenshot", {}]] },
    { text: "I see.", until: thinking.opened, calls: [["list_windows", {}]] },
    "Nothing is open.",
  );
  await chat.send("What is on my screen?");
  await says("Palvo is using this computer.");
  await shows(panel.getByRole("img", { name: "This computer's screen, live" }));
  await chat.says("I see.");
  await look(page, "screen-live");

  await press("Take control");
  await says("You have control — the task waits until you hand back.");
  await shows(panel.getByRole("img", { name: "What Palvo last saw" }));
  await chat.says("Waiting for you — you have the screen");
  await press(/^What it did/);
  await says("Captured the screen");
  thinking.open();
  await look(page, "screen-held");
  expect(cloud.chats).toHaveLength(2);
  await press("Hand back");

  await chat.says("Nothing is open.");
  await says("Palvo isn't using this computer now.");
  await gone(panel.getByRole("button", { name: "Take control" }));
  expect(heard()).toContain("The person used");
});

test("without a screen the task is told why, and the person sees it", async () => {
  const { page, cloud, chat, says, press, heard } = await openChat();
  const request = { permission: "screen-recording", reason: "To see the form." };
  cloud.willAnswer({ calls: [["request_permission", request]] }, "Then I leave it.");
  await chat.send("Fill in the form");
  await chat.says("Then I leave it.");
  expect(heard()).toContain("nobody can allow Screen Recording on this computer");
  await page.getByTitle(/^This computer: /).click();
  await says("Screen Recording and Accessibility aren't allowed, so Palvo can't use other apps.");
  await says("Nothing to show yet");
  await look(page, "screen-permission");

  await press("Set up");
  await shows(page.getByRole("dialog").getByRole("group", { name: "Accessibility" }));
});
