export { Listing } from "./CodeBlock";
export { Markdown, preloadMath } from "./Markdown";
