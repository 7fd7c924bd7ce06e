// Loaded at the first formula.
import "katex/dist/katex.min.css";
import rehypeKatex from "rehype-katex";
import remarkMath from "remark-math";
import type { StreamdownProps } from "streamdown/core";

const LARGEST_EM = 50;

export const remark: StreamdownProps["remarkPlugins"] = [[remarkMath, { singleDollarTextMath: false }]];

export const rehype: StreamdownProps["rehypePlugins"] = [
  [rehypeKatex, { errorColor: "var(--color-faint)", strict: false, maxSize: LARGEST_EM }],
];
