// The list of a page's select.
import type { Picker } from "@/api/task/browser";

type Options = Picker["options"];

export const ROW_PX = 28;
const HIGHEST_LIST_PX = 320;

export const startsGroup = (options: Options, index: number) =>
  !!options[index]?.group && options[index].group !== options[index - 1]?.group;

export function listHeight(options: Options): number {
  const headings = options.filter((_, index) => startsGroup(options, index)).length;
  return Math.min(HIGHEST_LIST_PX, (options.length + headings) * ROW_PX + 8);
}

export const firstHighlight = ({ options, selected }: Pick<Picker, "options" | "selected">) =>
  options[selected]?.disabled === false ? selected : options.findIndex(({ disabled }) => !disabled);

/** So many enabled options further, as far as there are any. */
export function moved(options: Options, from: number, steps: number): number {
  const enabled = options.flatMap(({ disabled }, index) => (disabled ? [] : [index]));
  return enabled[Math.max(0, Math.min(enabled.indexOf(from) + steps, enabled.length - 1))] ?? from;
}
