// Which texts of a message name a file, and which addresses may be followed.
import { knownKind } from "@/lib/paths";

const LONGEST_NAME = 240;

const leadsUp = (path: string) => path.split(/[/\\]/).includes("..");

function cleaned(text: string): string {
  const name = text.trim();
  // Before the patterns: on a long run of punctuation they take quadratic time.
  if (name.length > 2 * LONGEST_NAME) return "";
  const path = name.replace(/^["'`<]+/, "").replace(/[`>.,;:!?)\]}'"]+$/, "");
  return path.replace(/(:\d+){1,2}(-\d+)?$/, ""); // the line: "file.cpp:648"
}

/** The path that a text names; of several that fit, the last of `produced`. */
export function namedFile(text: string, produced: readonly string[]): string | undefined {
  const given = cleaned(text);
  const isOther = /^[a-z]+:\/\/|^mailto:|^-|[/\\]$/i.test(given);
  if (isOther || given.length > LONGEST_NAME || leadsUp(given) || !knownKind(given)) return undefined;
  const name = given.replace(/^\.\//, "");
  const known = produced.includes(name) ? name : produced.findLast((path) => path.endsWith(`/${name}`));
  // Words that nobody knows as a file are a command, say: "node build.js".
  return known ?? (/\s/.test(name) ? undefined : name);
}

export function decoded(address: string): string {
  try {
    return decodeURIComponent(address); // names may have a "#" or "&"
  } catch {
    return address;
  }
}

/** A relative address is none of these: it would lead the window into the server's routes. */
export const isSafeLink = (address: string) => /^(https?:\/\/|mailto:|tel:)/i.test(address);

export function pictureKind(source: string): "data" | "remote" | "local" | undefined {
  if (source.startsWith("data:image/")) return "data";
  if (/^https?:\/\//i.test(source)) return "remote";
  const isOther = !source || /^([a-z][a-z\d+.-]*:|\/\/)/i.test(source) || decoded(source).includes("..");
  return isOther ? undefined : "local";
}
