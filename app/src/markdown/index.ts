export { Listing } from "./CodeBlock";
export { Markdown, type MarkdownProps } from "./Markdown";
