import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type Answer, gate, gone, hasFocus, look, never, shows, startJourney, usable } from "./harness";
import { chatOf } from "./harness/chat";

const plan = (...statuses: string[]): [string, object] => {
  const steps = ["Find where the cents go missing", "Round once, at the end", "Run the tests"];
  const doing = ["Looking for the cents", "Rounding once", "Running the tests"];
  return ["todo_write", { todos: steps.map((content, i) => ({ content, activeForm: doing[i], status: statuses[i] })) }];
};

test("from the first start to the first answer, by keyboard", async () => {
  const { page, cloud } = await startJourney({ account: "local", firstStart: true });
  const chat = chatOf(page);
  // What this machine would ask for is not the journey's to know.
  await page.route("**/api/v1/permissions", (route) => route.fulfill({ json: { platform: "Linux", permissions: [] } }));
  await page.goto("/");
  await shows(page.getByText("powered by the models of your own cloud"));
  await chat.tabThrough("Tab", ["Continue"]);
  await page.keyboard.press("Enter");
  await hasFocus(chat.button("Next"));
  await gone(page.getByRole("region", { name: "Palvo tips" }));
  await page.keyboard.press("Escape");
  await shows(page.getByRole("region", { name: "Palvo tips" }));
  await shows(chat.button(/^Model: orvanta-large/));
  await look(page, "chat-empty");

  await hasFocus(chat.field);
  await chat.tabThrough("Tab", ["Add", /^Permission mode/, /^Model/, /^Effort/]);
  await page.getByRole("group", { name: "Suggested tasks" }).getByRole("button").first().press("Enter");
  await hasFocus(chat.field);
  const suggestion = await chat.field.inputValue();
  await chat.press(/^Effort/);
  await look(page, "chat-effort");
  await page.keyboard.press("3");
  await shows(chat.button("Effort: High"));

  cloud.willAnswer({ thinking: "A short answer will do.", text: "Here is **a start**." });
  await chat.field.press("Enter");
  await chat.says("a start");
  await chat.idle();
  expect(JSON.stringify(cloud.chats[0]?.messages.at(-1))).toContain(suggestion);
  expect(cloud.chats[0]).toMatchObject({ reasoning_effort: "high" });
  await shows(page.getByRole("navigation").or(page.getByRole("complementary")).getByText(suggestion.slice(0, 20)));
  await chat.press(/^Thought for/);
  await gone(chat.button("Jump to latest"));
  await chat.press("Copy this reply");
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("Here is **a start**.");
  await chat.press(/^Context: /);
  await shows(page.getByText("1 run · 1 model round · 0 tool calls"));
  await look(page, "chat-usage");
});

test("a run with a question, a plan and an approval", async () => {
  const { page, cloud, folder } = await startJourney();
  const chat = chatOf(page);
  // As in the application's window, which has a folder picker.
  await page.addInitScript(() => Object.assign(window, { selectWorkingDirectory() {} }));
  await mkdir(join(folder, "src"));
  await writeFile(
    join(folder, "src/totals.ts"),
    "export function total(lines) {\n  return sum(lines.map(round));\n}\n",
  );
  await chat.open();
  await chat.press(/^Permission mode/);
  await look(page, "chat-modes");
  await page.keyboard.press("3");

  const questions = [
    { header: "Rounding", question: "How should half a cent be rounded?", options: ["Up", "To the even cent"] },
    { question: "Which months?", options: ["February", "March"], multiSelect: true },
  ];
  const edit = { path: "src/totals.ts", old_text: "sum(lines.map(round))", new_text: "round(sum(lines))" };
  cloud.willAnswer(
    {
      thinking: "Look first.",
      calls: [
        ["list", { path: "src" }],
        ["read", { path: "src/totals.ts" }],
      ],
    },
    { calls: [["ask_user_question", { questions }]] },
    { calls: [["exit_plan_mode", { plan: "1. Round **once**, at the end\n2. Run the tests" }]] },
    {
      text: "Found it: `totals.ts` rounds every line before adding them up. I’ll round once, at the end.",
      calls: [
        ["edit", edit],
        ["write", { path: "findings.md", content: "# Found\n" }],
      ],
    },
    { calls: [plan("completed", "completed", "in_progress")] },
    { text: "Now the tests.", calls: [["bash", { command: "sh -c 'touch tested' && rm findings.md" }]] },
  );
  await chat.send("Some March invoices are a few cents off. Can you fix that?");

  await shows(page.getByRole("region", { name: "Palvo needs your input" }));
  await page.getByRole("radio", { name: "To the even cent" }).press("Space");
  await look(page, "chat-question");
  await chat.press("Next");
  await page.getByRole("checkbox", { name: "March" }).press("Space");
  await page.getByRole("checkbox", { name: /^Other/ }).press("Space");
  await hasFocus(page.getByRole("textbox", { name: "Your answer" }));
  await page.keyboard.type("April\n");
  await chat.says("You answered 2 questions");

  await chat.says("Waiting for you to review the plan");
  expect(JSON.stringify(cloud.chats.at(-1)?.messages.at(-1))).toMatch(/To the even cent.*March.*April/);
  await look(page, "chat-plan-review");
  await chat.press("Approve plan");
  await chat.says("Palvo wants to change a file");
  await look(page, "chat-approval-change");
  await chat.press(/^Permission mode/);
  await hasFocus(page.getByRole("menuitemradio", { name: /Ask first/ }));
  await gone(page.getByRole("menuitemradio", { name: /Bypass/ }));
  const met = await chat.met("Palvo wants to run a command", "Allow once");
  await page.keyboard.press("2"); // accepts edits: this card closes by itself

  await chat.says("Palvo wants to run a command");
  expect(await met.jsonValue()).toEqual({ card: true, click: false, key: false }); // which were meant for the one before
  await chat.field.press("Enter");
  await chat.tabThrough("Shift+Tab", [/^Task plan/, "Hide the activity feed", /^Live activity/]);
  await page.keyboard.press("Shift+Tab");
  await hasFocus(page.getByRole("textbox", { name: "Why not, and what to do instead" }));
  await chat.tabThrough("Shift+Tab", ["Decline", "Allow", "Allow once"]);
  await chat.press(/^Edited 1 file, wrote 1 file/);
  await chat.press(/^Edited totals.ts/);
  await chat.says("+  return round(sum(lines));");
  await chat.press(/^Task plan 2 done · 1 running/);
  await chat.conversation.press("End");
  await look(page, "chat-approval");
  expect(existsSync(join(folder, "tested"))).toBe(false);

  cloud.willAnswer(
    { calls: [["bash", { command: "sh -c 'touch tested'" }]] },
    { calls: [plan("completed", "completed", "completed")] },
    "The totals are right now.",
  );
  await page.getByRole("textbox", { name: "Why not, and what to do instead" }).fill("Keep the findings");
  await page.keyboard.press("Enter");
  await chat.says("declined");
  await chat.idle();
  await hasFocus(chat.field);
  expect(await chat.field.inputValue()).toBe("");
  await chat.send("Go on");
  await chat.says("Palvo wants to run a command");
  expect(JSON.stringify(cloud.chats.at(-1)?.messages)).toContain("Keep the findings");
  await chat.press("Allow");
  await hasFocus(page.getByRole("menuitem", { name: /rest of this session/ }));
  await look(page, "chat-allow");
  await page.keyboard.press("Enter");
  await chat.says("The totals are right now.");
  await chat.idle();
  expect(existsSync(join(folder, "tested"))).toBe(true);
  expect(await readFile(join(folder, "findings.md"), "utf8")).toBe("# Found\n");
  await gone(chat.button("Jump to latest"));
  await look(page, "chat-done");

  await chat.send("Thank you");
  await shows(chat.button(/^Plan · 3 of 3 done/));
  await chat.idle();
  await page.reload();
  await chat.says("The totals are right now.");
  await shows(chat.button(/^Run a command.*declined/));
  expect(await chat.button(/^Plan · 3 of 3 done/).count()).toBe(1);
  await page.setViewportSize({ width: 360, height: 660 });
  await shows(chat.button("Show sidebar"));
  await expect.poll(async () => (await chat.button("Run").boundingBox())?.x).toBeLessThan(360 - 32);
});

test("stop and go on, beside another task, and back to an earlier message", async () => {
  const { page, cloud, ask } = await startJourney();
  const chat = chatOf(page);
  const sent = () => JSON.stringify(cloud.chats.at(-1)?.messages.filter(({ role }) => role !== "system"));
  await chat.open();
  cloud.willAnswer({ calls: [plan("in_progress", "pending", "pending")] }, { text: "Half of a thought", until: never });
  await chat.send("The long one");
  await chat.says("Half of a thought");
  await look(page, "chat-running");

  await chat.press("New task");
  await chat.says("What would you like done?");
  cloud.willAnswer("Quickly answered.");
  await chat.send("The short one");
  await chat.says("Quickly answered.");
  await chat.press(/^The long one/);
  await chat.says("Half of a thought");

  await chat.press("Stop");
  await hasFocus(chat.field);
  await chat.says("Plan: “Find where the cents go missing” didn’t finish, so it’s queued again.");
  await gone(page.getByRole("alert"));
  // The page does not wait for the server to wind the run up.
  await expect.poll(() => ask("GET", "/api/v1/chats/overview")).toMatchObject({ running: [] });
  cloud.willAnswer({ calls: [plan("completed", "completed", "completed")] }, "The other half.");
  await chat.send("Go on");
  await chat.says("The other half.");
  await chat.idle();
  expect(sent()).toContain("The long one");

  await chat.press("Edit this message");
  await page.keyboard.type(", but briefly");
  await look(page, "chat-rewind");
  cloud.willAnswer("Brief.");
  await page.keyboard.press("Enter");
  await chat.says("Brief.");
  await chat.idle();
  await gone(page.getByText("The other half."));
  expect(sent()).toMatch(/The long one.*Go on, but briefly/);
  expect(sent()).not.toContain("The other half.");

  await chat.field.fill("/nothing");
  await shows(page.getByText("Nothing called “/nothing” here."));
  await page.keyboard.press("Enter");
  await chat.field.fill("/comp");
  await shows(page.getByRole("option", { name: /compact/ }));
  await look(page, "chat-slash");
  await page.keyboard.press("Enter");
  await chat.says("Compacting the conversation…");
  await chat.idle();
  await gone(page.getByRole("alert"));
  expect(sent()).not.toContain("/nothing");
});

test("a reload in mid-run follows the run to its end", async () => {
  const { page, cloud } = await startJourney();
  const chat = chatOf(page);
  const [first, second] = [gate(), gate()];
  await chat.open();
  cloud.willAnswer(
    { text: "Looking around.", until: first.opened, calls: [["list", { path: "." }]] },
    { text: "Nothing there.", until: second.opened },
  );
  await chat.send("What is in this folder?");
  await chat.says("Looking around.");
  await page.reload();
  await shows(page.getByText("This task is still working"));
  await chat.field.fill("And then?");
  expect(await chat.button("Run").isDisabled()).toBe(true);
  first.open();
  await chat.says("Looked in the folder");
  await look(page, "chat-elsewhere");
  second.open();
  await chat.says("Nothing there.");
  await gone(page.getByText("This task is still working"));
  await usable(chat.button("Run"));
  await chat.field.press("Enter");
  await chat.says("Done.");
});

test("a card that waits is there again after a reload", async () => {
  const { page, cloud, folder } = await startJourney();
  const chat = chatOf(page);
  await chat.open();
  cloud.willAnswer(
    { calls: [["ask_user_question", { questions: [{ question: "Which month?", options: ["May", "June"] }] }]] },
    { calls: [["bash", { command: "sh -c 'echo 31 days >may.txt'" }]] },
    { calls: [["browser_ask_user", { title: "Sign in", reason: "To the calendar." }]] },
    { text: "May it is." },
  );
  await chat.send("Sum up a month");
  await shows(page.getByText("Which month?"));
  await page.reload();
  await shows(page.getByText("This task is still working"));
  await shows(page.getByText("Which month?"));
  await page.getByRole("radio", { name: "May" }).press("Space");
  await chat.press("Submit answers");
  await shows(chat.button("Allow once"));
  await look(page, "chat-card-after-reload");
  await chat.press("Allow once");
  await chat.says("Your turn in the browser");
  await gone(page.getByText("Hand-over ended"));
  const done = chat.button("Done — hand back");
  // Before the browser has started there is nothing to hand back.
  const handBack = async () => {
    await done.press("Enter", { timeout: 1000 }).catch(() => {}); // it may be gone by now
    return done.count();
  };
  await expect.poll(handBack, { interval: 1000 }).toBe(0);
  await chat.says("May it is.");
  expect(await readFile(join(folder, "may.txt"), "utf8")).toBe("31 days\n");
});

test("the engine and the server, gone and back", async () => {
  const { page, cloud, engine, server, folder } = await startJourney({ account: "local" });
  const chat = chatOf(page);
  const models = cloud.routes["/v1/models"];
  cloud.routes["/v1/models"] = 500;
  await engine.stop();
  await engine.start();
  await page.goto("/agent");
  await shows(page.getByText("KOVOWENLO_CLOUD_BASE_URL"));
  await look(page, "chat-no-models");
  cloud.routes["/v1/models"] = models;
  await shows(chat.button(/^Model: orvanta/));

  cloud.willAnswer({ text: "About to", until: never }, "Back again.");
  await chat.send("First");
  await chat.says("About to");
  await engine.stop("SIGKILL");
  await chat.says(/retrying in/);
  await engine.start();
  await chat.says("Back again.");
  await chat.idle();

  cloud.willAnswer({ refusal: { status: 404, message: "this model has retired" } }, "Resumed.");
  await chat.send("Once more");
  await chat.says("404 Not Found: this model has retired");
  await shows(chat.button("Continue"));
  await look(page, "chat-failed");
  await chat.press("Retry");
  await chat.says("Resumed.");
  await chat.idle();
  expect(await chat.conversation.getByText("Once more").count()).toBe(1);

  cloud.willAnswer({ text: "Nearly", until: never });
  await chat.send("Second");
  await chat.says("Nearly");
  await server.stop("SIGKILL");
  await chat.says("Lost the connection to the Kovo Wenlo agent");
  const picker = page.locator("input[type=file]");
  await picker.setInputFiles({ name: "huge.png", mimeType: "image/png", buffer: Buffer.alloc(7_000_000) });
  await shows(page.getByText("One message can carry 6 MB"));
  await chat.press("Remove huge.png");
  const dropped = await page.evaluateHandle(
    (dot) => {
      const data = new DataTransfer();
      data.items.add(new File([Uint8Array.from(dot)], "dot.png", { type: "image/png" }));
      data.items.add(new File(["text"], "notes.txt", { type: "text/plain" }));
      return data;
    },
    [...DOT],
  );
  await chat.field.dispatchEvent("drop", { dataTransfer: dropped });
  await shows(chat.button("Remove dot.png"));
  await shows(page.getByText("Only images, video and audio can be attached."));
  await chat.field.fill("Third");
  await chat.field.press("Enter");
  await chat.says("your message wasn't sent");
  await gone(chat.conversation.getByText("Third"));
  expect(await chat.field.inputValue()).toBe("Third");
  await look(page, "chat-unsent");
  await server.start();
  await chat.press("Retry");
  await chat.says("Done.");
  await chat.idle();
  expect(JSON.stringify(cloud.chats.at(-1)?.messages.at(-1))).toMatch(/Third.*image\/png|image\/png.*Third/);
  expect(await chat.field.inputValue()).toBe("");

  // The picture belongs to its message, also after a reload and when the words are changed.
  await page.reload();
  const picture = page.getByAltText("Attachment 1");
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);
  await chat.press("Edit this message");
  await page.keyboard.type(" time");
  await page.keyboard.press("Enter");
  const last = () => JSON.stringify(cloud.chats.at(-1)?.messages.at(-1));
  await expect.poll(last).toMatch(/Third time.*image\/png|image\/png.*Third time/);
  await chat.idle();

  const where = page.getByRole("textbox", { name: "Workspace folder" });
  await where.fill("/no/such/folder");
  await chat.field.fill("Fourth");
  await chat.field.press("Enter");
  await chat.says("/no/such/folder");
  await where.fill(folder);
  await chat.press("Retry");
  await expect.poll(last).toContain("Fourth");
});

test("what a folder asks for is said entry by entry", async () => {
  const { page, folder } = await startJourney();
  const chat = chatOf(page);
  await mkdir(join(folder, ".kovowenlo"));
  const settings = { permissions: { allow: ["bash(npm test)"], additionalDirectories: ["/etc"] } };
  await writeFile(join(folder, ".kovowenlo/settings.json"), JSON.stringify(settings));
  await chat.open();
  await chat.send("Hello");
  await chat.says("This folder wants to…");
  await chat.says("bash(npm test)");
  await look(page, "chat-consent");
  await chat.press("Decline");
  await chat.says("Done.");
});

test("a skill by its slash name, and a helper in the background", async () => {
  const { page, cloud, folder } = await startJourney();
  const chat = chatOf(page);
  await mkdir(join(folder, ".kovowenlo/skills/receipts"), { recursive: true });
  const skill = "---\nname: receipts\ndescription: Files receipts by month.\n---\nRename each receipt by its date.\n";
  await writeFile(join(folder, ".kovowenlo/skills/receipts/SKILL.md"), skill);
  await chat.open();
  await chat.field.fill("/rec");
  await shows(page.getByRole("option", { name: /receipts/ }));
  await page.keyboard.press("Tab");
  await shows(page.getByText("Add what you want it to do, or just press Enter."));
  await look(page, "chat-command");

  // The helper and the task ask the model in any order, so neither is ever answered.
  const helper = { description: "Read the scans", prompt: "Read them", run_in_background: true };
  cloud.willAnswer({ calls: [["task", helper]] }, { until: never }, { until: never });
  await page.keyboard.type("for March\n");
  await chat.says("Skill loaded · receipts");
  await chat.press(/^1 background agent/);
  await chat.press("message");
  await chat.press(/^Live activity/);
  await look(page, "chat-background");
  await chat.press("stop");
  await shows(chat.button(/^1 background task finished/));
});

test("a long transcript comes in pages, and holds still while the person reads", async () => {
  const { page, cloud } = await startJourney();
  const chat = chatOf(page);
  const more = gate();
  const round = (number: number): Answer => ({
    text: `Round ${number}.`,
    calls: [["search", { pattern: `word${number}` }]],
  });
  await chat.open();
  cloud.willAnswer(...Array.from({ length: 35 }, (_, index) => round(index + 1)));
  cloud.willAnswer({ ...round(36), until: more.opened }, round(37), "The end.");
  await chat.send("Search for ever");
  await chat.says("Round 36.");
  await gone(chat.conversation.getByText("Round 1."));

  const reading = chat.conversation.getByText("Round 8.");
  const placeAtTop = await reading.evaluate((row) => {
    row.dispatchEvent(new WheelEvent("wheel", { deltaY: -100, bubbles: true }));
    row.closest("section")?.scrollTo(0, 0);
    return row.getBoundingClientRect().y;
  });
  await chat.says("Round 1.");
  more.open();
  await chat.says("The end.");
  expect((await reading.boundingBox())?.y).toBeCloseTo(placeAtTop, -0.5);
  await chat.press("Jump to latest");
  await expect.poll(async () => (await chat.conversation.getByText("The end.").boundingBox())?.y).toBeLessThan(960);

  // Whoever unfolds a step at the end and folds it again is still there.
  const last = chat.conversation.getByRole("button", { name: /^Searched/ }).last();
  await last.click();
  await shows(chat.button("Jump to latest"));
  await last.click();
  await gone(chat.button("Jump to latest"));
});

const DOT = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M/wHwAEBgIApD5fRAAAAABJRU5ErkJggg==",
  "base64",
);
