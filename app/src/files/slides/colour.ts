// The arithmetic of colours. Channels, hue, saturation and lightness run from 0 to 1.
import { clamp } from "../zoom";

type Triple = [number, number, number];

export interface Colour {
  rgb: Triple;
  alpha: number;
}

/** Six hexadecimal digits; anything else is black. */
export function fromHex(digits = ""): Colour {
  const value = /^[\da-f]{6}$/i.test(digits) ? Number.parseInt(digits, 16) : 0;
  return { rgb: [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255], alpha: 1 };
}

export function fromHsl([hue, saturation, lightness]: Triple): Triple {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number) => {
    const at = (offset + hue * 12) % 12;
    return lightness - reach * clamp(Math.min(at - 3, 9 - at), -1, 1);
  };
  return [channel(0), channel(8), channel(4)];
}

function toHsl([r, g, b]: Triple): Triple {
  const [most, least] = [Math.max(r, g, b), Math.min(r, g, b)];
  const [range, lightness] = [most - least, (most + least) / 2];
  if (range === 0) return [0, 0, lightness];
  let sixths = (r - g) / range + 4;
  if (most === r) sixths = (g - b) / range + 6;
  else if (most === g) sixths = (b - r) / range + 2;
  return [(sixths % 6) / 6, range / (1 - Math.abs(2 * lightness - 1)), lightness];
}

export function modified({ rgb, alpha }: Colour, modifier: string, by: number): Colour {
  const [hue, saturation, lightness] = toHsl(rgb);
  const withHsl = (s: number, l: number) => ({ rgb: fromHsl([hue, clamp(s, 0, 1), clamp(l, 0, 1)]), alpha });
  const withEach = (change: (channel: number) => number) => ({ rgb: rgb.map(change) as Triple, alpha });
  switch (modifier) {
    case "lumMod":
      return withHsl(saturation, lightness * by);
    case "lumOff":
      return withHsl(saturation, lightness + by);
    case "satMod":
      return withHsl(saturation * by, lightness);
    case "tint":
      return withEach((channel) => channel * by + 1 - by);
    case "shade":
      return withEach((channel) => channel * by);
    default:
      return { rgb, alpha: modifier === "alpha" ? by : alpha };
  }
}

export function toCss({ rgb, alpha }: Colour): string {
  const bytes = rgb.map((channel) => Math.round(clamp(channel, 0, 1) * 255));
  if (alpha < 1) return `rgba(${bytes.join(", ")}, ${Number(alpha.toFixed(3))})`;
  return `#${bytes.map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}
