/** Grey is the room, accent is work going on or done, attention is "your turn", danger failed or destroys. */
export type Tone = "neutral" | "accent" | "attention" | "danger" | "info";

export const toneWash: Record<Tone, string> = {
  neutral: "bg-chosen text-soft",
  accent: "bg-accent-wash text-accent",
  attention: "bg-attention-wash text-attention",
  danger: "bg-danger-wash text-danger",
  info: "bg-info-wash text-info",
};

export const toneFill: Record<Tone, string> = {
  neutral: "bg-edge",
  accent: "bg-accent",
  attention: "bg-attention-mark",
  danger: "bg-danger",
  info: "bg-info",
};

/** Joins class names, without those that are switched off. */
export const cx = (...names: (string | false | null | undefined)[]) => names.filter(Boolean).join(" ");
