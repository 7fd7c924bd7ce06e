import type { ThemeRegistration } from "shiki/core";

export const FOREGROUND = { light: "#383a42", dark: "#abb2bf" };
const BACKGROUND = { light: "#fafafa", dark: "#282c34" };

const COLOURS: [scopes: string, light: string, dark: string, fontStyle?: string][] = [
  ["comment punctuation.definition.comment", "#a0a1a7", "#5c6370"],
  ["keyword storage.type storage.modifier", "#a626a4", "#c678dd"],
  ["string string.quoted", "#50a14f", "#98c379"],
  ["function entity.name.function support.function", "#4078f2", "#61afef"],
  ["constant.numeric constant.language constant.character number", "#c18401", "#d19a66"],
  ["variable support.variable", "#e45649", "#e06c75"],
  ["entity.name.tag entity.name.type entity.name.class", "#e45649", "#e06c75"],
  ["entity.other.attribute-name", "#c18401", "#d19a66"],
  ["keyword.operator operator", "#a626a4", "#c678dd"],
  ["punctuation", "#383a42", "#abb2bf"],
  ["markup.heading", "#e45649", "#e06c75", "bold"],
  ["markup.bold", "#c18401", "#d19a66", "bold"],
  ["markup.italic", "#a626a4", "#c678dd", "italic"],
];

export const theme = (type: "light" | "dark"): ThemeRegistration => ({
  name: `one-${type}`,
  type,
  colors: { "editor.background": BACKGROUND[type], "editor.foreground": FOREGROUND[type] },
  tokenColors: COLOURS.map(([scopes, light, dark, fontStyle]) => ({
    scope: scopes.split(" "),
    settings: { foreground: type === "dark" ? dark : light, fontStyle },
  })),
});
