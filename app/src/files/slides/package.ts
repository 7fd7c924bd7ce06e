// The parts of a .pptx, each read once.
import type { Archive } from "../archive";
import { attribute, children } from "./xml";

export interface Relation {
  id?: string;
  type: string;
  target: string;
  external: boolean;
}

export interface Part {
  path: string;
  root: Element;
  relations: Relation[];
}

export const relationById = (part: Part, id?: string) => part.relations.find((relation) => id && relation.id === id);
export const relationsOfKind = (part: Part, kind: string) =>
  part.relations.filter(({ type }) => type.endsWith(`/${kind}`));

export function resolveTarget(from: string, target: string): string {
  const parts = target.startsWith("/") ? [] : from.split("/").slice(0, -1);
  for (const part of target.split("/")) {
    if (part === "..") parts.pop();
    else if (part && part !== ".") parts.push(part);
  }
  return parts.join("/");
}

export class Package {
  private readonly parts = new Map<string, Promise<Part | undefined>>();

  constructor(private readonly archive: Archive) {}

  part(path: string): Promise<Part | undefined> {
    const part = this.parts.get(path) ?? this.read(path);
    this.parts.set(path, part);
    return part;
  }

  async related(part: Part | undefined, kind: string) {
    const [relation] = part ? relationsOfKind(part, kind) : [];
    return relation && this.part(relation.target);
  }

  private async read(path: string): Promise<Part | undefined> {
    const root = await this.xml(path);
    if (!root) return undefined;
    const list = await this.xml(path.replace(/[^/]*$/, "_rels/$&.rels"));
    const relations = children(list).map((entry) => {
      const external = attribute(entry, "TargetMode") === "External";
      const target = attribute(entry, "Target") ?? "";
      const type = attribute(entry, "Type") ?? "";
      return { id: attribute(entry, "Id"), type, external, target: external ? target : resolveTarget(path, target) };
    });
    return { path, root, relations };
  }

  private async xml(path: string) {
    const text = await (await this.archive.bytes(path, true))?.text();
    if (text === undefined) return undefined;
    const parsed = new DOMParser().parseFromString(text, "application/xml");
    if (parsed.querySelector("parsererror")) throw new Error(`${path} is not readable XML`);
    return parsed.documentElement;
  }
}
