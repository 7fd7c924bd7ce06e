// A shape's outline as an SVG path. One without a Z is open, and gets no fill.
import type { Geometry, PathStep } from "./model";

interface Frame {
  w: number;
  h: number;
  /** An adjustment as a fraction. */
  share(name: string, fallback: number): number;
  /** That fraction of the shorter side. */
  length(name: string, fallback: number): number;
}

type Point = [number, number];

const polygon = (...points: Point[]) => `M${points.join(" L")} Z`;

function rounded(w: number, h: number, radius: number): string {
  const r = Math.min(radius, w / 2, h / 2);
  const corner = (x: number, y: number) => `A${r},${r} 0 0 1 ${x},${y}`;
  return `M${r},0 H${w - r} ${corner(w, r)} V${h - r} ${corner(w - r, h)} H${r} ${corner(0, h - r)} V${r} ${corner(r, 0)} Z`;
}

/** Drawn pointing right; `turn` gives it its direction. */
function arrow(frame: Frame, along: number, across: number, turn: (point: Point) => Point): string {
  const edge = (across * (1 - frame.share("adj1", 0.5))) / 2;
  const neck = Math.max(0, along - frame.length("adj2", 0.5));
  const points: Point[] = [
    [0, edge],
    [neck, edge],
    [neck, 0],
    [along, across / 2],
    [neck, across],
    [neck, across - edge],
    [0, across - edge],
  ];
  return polygon(...points.map(turn));
}

function star({ w, h }: Frame): string {
  const points = Array.from({ length: 10 }, (_, index): Point => {
    const [radius, angle] = [index % 2 ? 0.191 : 0.5, (index * Math.PI) / 5];
    return [w * (0.5 + radius * Math.sin(angle)), h * (0.55 - radius * Math.cos(angle))];
  });
  return polygon(...points);
}

/** For the outlines that are cut in by one length. */
const cutBy =
  (fallback: number, points: (w: number, h: number, d: number) => Point[]) =>
  ({ w, h, length }: Frame) =>
    polygon(...points(w, h, length("adj", fallback)));

const OUTLINES: Record<string, (frame: Frame) => string> = {
  "ellipse flowChartConnector donut pie chord blockArc": ({ w, h }) =>
    `M0,${h / 2} A${w / 2},${h / 2} 0 0 1 ${w},${h / 2} A${w / 2},${h / 2} 0 0 1 0,${h / 2} Z`,
  "roundRect flowChartAlternateProcess wedgeRoundRectCallout round2SameRect round1Rect": ({ w, h, length }) =>
    rounded(w, h, length("adj", 0.16667)),
  flowChartTerminator: ({ w, h }) => rounded(w, h, Math.min(w, h) / 2),
  "triangle flowChartExtract": ({ w, h, share }) => polygon([w * share("adj", 0.5), 0], [w, h], [0, h]),
  rtTriangle: ({ w, h }) => polygon([0, 0], [w, h], [0, h]),
  "diamond flowChartDecision": ({ w, h }) => polygon([w / 2, 0], [w, h / 2], [w / 2, h], [0, h / 2]),
  "parallelogram flowChartInputOutput": cutBy(0.25, (w, h, d) => [
    [d, 0],
    [w, 0],
    [w - d, h],
    [0, h],
  ]),
  trapezoid: cutBy(0.25, (w, h, d) => [
    [d, 0],
    [w - d, 0],
    [w, h],
    [0, h],
  ]),
  pentagon: ({ w, h }) => polygon([w / 2, 0], [w, h * 0.38], [w * 0.81, h], [w * 0.19, h], [0, h * 0.38]),
  hexagon: cutBy(0.25, (w, h, d) => [
    [d, 0],
    [w - d, 0],
    [w, h / 2],
    [w - d, h],
    [d, h],
    [0, h / 2],
  ]),
  octagon: cutBy(0.29289, (w, h, d) => [
    [d, 0],
    [w - d, 0],
    [w, d],
    [w, h - d],
    [w - d, h],
    [d, h],
    [0, h - d],
    [0, d],
  ]),
  homePlate: cutBy(0.5, (w, h, d) => [
    [0, 0],
    [w - d, 0],
    [w, h / 2],
    [w - d, h],
    [0, h],
  ]),
  chevron: cutBy(0.5, (w, h, d) => [
    [0, 0],
    [w - d, 0],
    [w, h / 2],
    [w - d, h],
    [0, h],
    [d, h / 2],
  ]),
  rightArrow: (frame) => arrow(frame, frame.w, frame.h, (point) => point),
  leftArrow: (frame) => arrow(frame, frame.w, frame.h, ([x, y]) => [frame.w - x, y]),
  downArrow: (frame) => arrow(frame, frame.h, frame.w, ([x, y]) => [y, x]),
  upArrow: (frame) => arrow(frame, frame.h, frame.w, ([x, y]) => [y, frame.h - x]),
  star5: star,
  "line straightConnector1": ({ w, h }) => `M0,0 L${w},${h}`,
  bentConnector2: ({ w, h }) => `M0,0 H${w} V${h}`,
  bentConnector3: ({ w, h, share }) => `M0,0 H${w * share("adj1", 0.5)} V${h} H${w}`,
  "curvedConnector2 curvedConnector3": ({ w, h }) => `M0,0 C${w / 2},0 ${w / 2},${h} ${w},${h}`,
};

const presets = new Map(
  Object.entries(OUTLINES).flatMap(([names, draw]) => names.split(" ").map((name) => [name, draw])),
);
const LETTERS = new Map(Object.entries({ moveTo: "M", lnTo: "L", cubicBezTo: "C", quadBezTo: "Q", close: "Z" }));

function customPath(steps: PathStep[], scaleX: number, scaleY: number): string {
  let [x, y] = [0, 0];

  function arc([width = 0, height = 0, from = 0, swing = 0]: number[]): string {
    const [rx, ry] = [width * scaleX, height * scaleY];
    const radians = (share: number) => ((from + swing * share) / 60_000 / 180) * Math.PI;
    const [centreX, centreY] = [x - rx * Math.cos(radians(0)), y - ry * Math.sin(radians(0))];
    // In halves: an arc that ends where it began is not drawn.
    const halves = [0.5, 1].map((share) => {
      [x, y] = [centreX + rx * Math.cos(radians(share)), centreY + ry * Math.sin(radians(share))];
      return `A${rx},${ry} 0 0 ${swing > 0 ? 1 : 0} ${x},${y}`;
    });
    return halves.join(" ");
  }

  const pieces = steps.map(({ command, values }) => {
    if (command === "arcTo") return arc(values);
    const scaled = values.map((value, index) => value * (index % 2 ? scaleY : scaleX));
    [x = x, y = y] = scaled.slice(-2);
    return LETTERS.has(command) ? `${LETTERS.get(command)}${scaled}` : "";
  });
  return pieces.join(" ");
}

export function outlineOf(geometry: Geometry, w: number, h: number): string {
  if ("steps" in geometry) return customPath(geometry.steps, w / (geometry.w || 1), h / (geometry.h || 1));
  const share = (name: string, fallback: number) => (geometry.adjustments[name] ?? fallback * 100_000) / 100_000;
  const length = (name: string, fallback: number) => Math.min(w, h) * share(name, fallback);
  return presets.get(geometry.preset)?.({ w, h, share, length }) ?? polygon([0, 0], [w, 0], [w, h], [0, h]);
}
