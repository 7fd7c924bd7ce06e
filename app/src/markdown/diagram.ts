// Loaded at the first diagram.
import mermaid from "mermaid";

export interface Drawing {
  src: string;
  width?: number;
}

/** As a picture, in which nothing runs, is fetched or leads away. Throws when the text is no diagram. */
export async function draw(code: string, dark: boolean): Promise<Drawing | undefined> {
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: "strict",
    theme: dark ? "dark" : "default",
    suppressErrorRendering: true,
  });
  const drawn = await mermaid.render(`mermaid-${Math.random().toString(36).slice(2)}`, code);
  // It comes as HTML; a picture must be XML.
  const svg = new DOMParser().parseFromString(drawn.svg, "text/html").querySelector("svg");
  if (!svg) return undefined;
  const src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(svg))}`;
  return { src, width: Math.ceil(svg.viewBox.baseVal.width) || undefined };
}
