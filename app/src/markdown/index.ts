export { Listing } from "./CodeBlock";
export { Markdown } from "./Markdown";
