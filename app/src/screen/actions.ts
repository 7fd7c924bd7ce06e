// What the task did on the screen, in words. Coordinates say nothing to the person.
import { capitalised } from "@/lib/format";

export interface ScreenAction {
  action: string;
  detail: string;
  at: number;
  /** A PNG in Base64. */
  screenshot?: string;
}

const NUMBER_PAIR = /(-?\d+)\s*,\s*(-?\d+)/;

export function actionLabel({ action, detail }: Pick<ScreenAction, "action" | "detail">): string {
  const pair = NUMBER_PAIR.exec(detail);
  if (detail && !pair) return capitalised(detail);
  switch (action) {
    case "click":
      if (detail.startsWith("right")) return "Right-clicked";
      return /x[2-9]/.test(detail) ? "Double-clicked" : "Clicked";
    case "move":
      return "Moved the pointer";
    case "drag":
      return "Dragged";
    case "scroll":
      return pair ? `Scrolled ${scrollDirection(Number(pair[1]), Number(pair[2]))}`.trim() : "Scrolled";
    case "screenshot":
      return "Took a screenshot";
    default:
      return capitalised(action.replace(/[_-]/g, " "));
  }
}

export function scrollDirection(dx: number, dy: number): string {
  if (dx === 0 && dy === 0) return "";
  if (Math.abs(dy) >= Math.abs(dx)) return dy < 0 ? "up" : "down";
  return dx < 0 ? "left" : "right";
}
