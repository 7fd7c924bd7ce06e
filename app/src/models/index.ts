// The cloud's models as the page offers them, and whether Palvo can reach any.
export { Capabilities, ModelChooser } from "./ModelChooser";
export { NameModel } from "./NameModel";
export * from "./rows";
export { useModelStatus, useReadiness } from "./status";
