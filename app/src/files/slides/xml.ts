// Finding one's way in a part, by local names. Everything takes an element that may be missing.

export type Found = Element | undefined;

export const children = (parent: Found, ...names: string[]): Element[] =>
  [...(parent?.children ?? [])].filter((one) => names.length === 0 || names.includes(one.localName));

export const child = (parent: Found, ...path: string[]): Found =>
  path.reduce((at, name) => children(at, name)[0], parent);

export const descendant = (parent: Found, name: string): Found => parent?.getElementsByTagNameNS("*", name)[0];

export const attribute = (element: Found, name: string) => element?.getAttribute(name) ?? undefined;

/** r:id, r:embed and their like, whatever the prefix. */
export const relationId = (element: Found, name: string) =>
  [...(element?.attributes ?? [])].find((one) => one.prefix && one.localName === name)?.value;

export function numeric(element: Found, name: string, divisor = 1): number | undefined {
  const value = Number.parseFloat(attribute(element, name) ?? "");
  return Number.isFinite(value) ? value / divisor : undefined;
}

export const fraction = (element: Found, name = "val") => numeric(element, name, 100_000);

export function flag(element: Found, name: string): boolean | undefined {
  const value = attribute(element, name);
  return value === undefined ? undefined : value === "1" || value === "true";
}

/** The last of several layers that says anything. */
export function lastOf<Value>(layers: Found[], read: (layer: Found) => Value | undefined): Value | undefined {
  return layers.map(read).findLast((value) => value !== undefined);
}
