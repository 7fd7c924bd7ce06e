// One slide at its natural size. Its colours are the document's.
import { type CSSProperties, createContext, memo, use, useId } from "react";
import {
  type Box,
  type Fill,
  type Line,
  type Picture,
  px,
  type Shape,
  type Slide,
  type SlideElement,
  type Table,
} from "./model";
import { outlineOf } from "./outline";
import { Text } from "./Text";

/** The addresses of the deck's pictures, by their paths in it. */
export const Media = createContext<ReadonlyMap<string, string>>(new Map());

const DASHES: Record<string, number[]> = {
  dash: [4, 3],
  lgDash: [4, 3],
  sysDash: [4, 3],
  dot: [1, 2],
  sysDot: [1, 2],
  dashDot: [4, 2, 1, 2],
  lgDashDot: [4, 2, 1, 2],
  sysDashDot: [4, 2, 1, 2],
};

const widthOf = (line: Line) => Math.max(0.75, px(line.width));
const flipped = ({ flipH, flipV }: Box) => `scale(${flipH ? -1 : 1}, ${flipV ? -1 : 1})`;

function backgroundOf(fill: Fill | undefined, media: ReadonlyMap<string, string>): string | undefined {
  if (fill?.kind === "solid") return fill.colour;
  if (fill?.kind === "image")
    return media.has(fill.media) ? `center / cover url("${media.get(fill.media)}")` : undefined;
  if (fill?.kind !== "gradient") return undefined;
  return `linear-gradient(${fill.angle + 90}deg, ${fill.stops.map(({ colour, percent }) => `${colour} ${percent}%`)})`;
}

export const Drawing = memo(function Drawing({ slide }: { slide: Slide }) {
  return (
    <div
      className="relative size-full [font-kerning:auto] [word-spacing:0]"
      style={{ color: "#000000", background: backgroundOf(slide.background, use(Media)) }}
    >
      {slide.elements.map((element, index) => {
        const { x, y, w, h, rotation } = element.box;
        const style = { left: px(x), top: px(y), width: px(w), height: px(h), rotate: `${rotation}deg` };
        return (
          <div key={index} className="absolute" style={style}>
            <Content element={element} />
          </div>
        );
      })}
    </div>
  );
});

function Content({ element }: { element: SlideElement }) {
  switch (element.kind) {
    case "shape":
      return (
        <>
          <Outline shape={element} />
          {element.text && <Text body={element.text} style={{ position: "absolute", inset: 0 }} />}
        </>
      );
    case "picture":
      return <CroppedPicture picture={element} />;
    case "table":
      return <Cells table={element} />;
    case "missing":
      return (
        <div
          className="grid size-full place-items-center text-center"
          style={{ border: "2px dashed #9ca3af", background: "#f3f4f6", color: "#4b5563", fontSize: 20 }}
        >
          {element.label} — not drawn here
        </div>
      );
  }
}

function Outline({ shape: { box, geometry, fill, line } }: { shape: Shape }) {
  const id = useId();
  const media = use(Media);
  const [w, h] = [px(box.w), px(box.h)];
  const path = outlineOf(geometry, w, h);
  let paint = "none";
  if (fill && fill.kind !== "none" && path.includes("Z"))
    paint = fill.kind === "solid" ? fill.colour : `url(#${id}fill)`;
  const stroke = line && {
    stroke: line.colour,
    strokeWidth: widthOf(line),
    strokeDasharray: DASHES[line.dash ?? ""]?.map((length) => length * widthOf(line)).join(" "),
    markerStart: line.head ? `url(#${id}arrow)` : undefined,
    markerEnd: line.tail ? `url(#${id}arrow)` : undefined,
  };
  // At least a pixel each way: a level line has no height, and would not be drawn.
  return (
    <svg
      aria-hidden="true"
      width={Math.max(1, w)}
      height={Math.max(1, h)}
      className="absolute overflow-visible"
      style={{ transform: flipped(box) }}
    >
      {fill?.kind === "gradient" && (
        <linearGradient id={`${id}fill`} gradientTransform={`rotate(${fill.angle} 0.5 0.5)`}>
          {fill.stops.map(({ percent, colour }, index) => (
            <stop key={index} offset={`${percent}%`} stopColor={colour} />
          ))}
        </linearGradient>
      )}
      {fill?.kind === "image" && (
        <pattern id={`${id}fill`} width={1} height={1}>
          <image href={media.get(fill.media)} width={w} height={h} preserveAspectRatio="xMidYMid slice" />
        </pattern>
      )}
      {(line?.head || line?.tail) && (
        <marker id={`${id}arrow`} markerWidth={4} markerHeight={4} refX={3} refY={2} orient="auto-start-reverse">
          <path d="M0,0 L4,2 L0,4 Z" fill={line.colour} />
        </marker>
      )}
      <path d={path} fill={paint} {...stroke} />
    </svg>
  );
}

function CroppedPicture({ picture: { box, media, crop } }: { picture: Picture }) {
  const width = 100 / Math.max(0.001, 1 - crop.left - crop.right);
  const height = 100 / Math.max(0.001, 1 - crop.top - crop.bottom);
  const style = {
    width: `${width}%`,
    height: `${height}%`,
    left: `${-crop.left * width}%`,
    top: `${-crop.top * height}%`,
  };
  return (
    <div className="relative size-full overflow-hidden" style={{ transform: flipped(box) }}>
      <img src={use(Media).get(media)} alt="" className="absolute max-w-none" style={style} />
    </div>
  );
}

const border = (line?: Line) => line && `${widthOf(line)}px solid ${line.colour}`;

function Cells({ table: { columns, rows } }: { table: Table }) {
  const media = use(Media);
  return (
    <table
      className="table-fixed border-collapse"
      style={{ width: px(columns.reduce((sum, width) => sum + width, 0)) }}
    >
      <colgroup>
        {columns.map((width, index) => (
          <col key={index} style={{ width: px(width) }} />
        ))}
      </colgroup>
      <tbody>
        {rows.map(({ height, cells }, row) => (
          <tr key={row} style={{ height: px(height) }}>
            {cells
              .filter(({ merged }) => !merged)
              .map(({ text, fill, borders, columnSpan, rowSpan }, index) => {
                const style: CSSProperties = {
                  background: backgroundOf(fill, media),
                  verticalAlign: text.anchor,
                  borderTop: border(borders.top),
                  borderRight: border(borders.right),
                  borderBottom: border(borders.bottom),
                  borderLeft: border(borders.left),
                };
                return (
                  <td key={index} colSpan={columnSpan} rowSpan={rowSpan} className="p-0" style={style}>
                    <Text body={text} />
                  </td>
                );
              })}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
