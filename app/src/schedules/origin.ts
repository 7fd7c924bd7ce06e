// How automations show in the messages of a task.

export interface RunOrigin {
  kind: "Scheduled" | "Manual" | "Webhook" | "Folder";
  id: string;
  detail?: string;
  schedule?: string;
}

const RUN_HEADING = /^\[(Scheduled|Manual|Webhook|Folder) run ([^,[\]\s]+)(?:, ([^\]]*))?\]\s+/;

function scheduleIn(detail = ""): string | undefined {
  const text = /^per schedule (.*)$/s.exec(detail)?.[1]?.trim();
  if (!text?.startsWith('"')) return text || undefined;
  try {
    return JSON.parse(text).trim() || undefined;
  } catch {
    return text.replace(/^"|"$/g, "").trim() || undefined;
  }
}

/** Takes the heading off a message that a run has sent. */
export function splitRunHeading(text: string): { origin?: RunOrigin; body: string } {
  const [heading, kind, id = "", detail] = RUN_HEADING.exec(text) ?? [];
  if (!heading) return { body: text };
  const origin = { kind: kind as RunOrigin["kind"], id, detail, schedule: scheduleIn(detail) };
  return { origin, body: text.slice(heading.length) };
}

/** The automation that the agent's tool says it has set up. */
export const automationIdIn = (result: string) => /(?:Scheduled task|Set up automation) ([\w-]+):/.exec(result)?.[1];
