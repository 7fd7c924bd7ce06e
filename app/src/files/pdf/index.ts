import { lazy } from "react";

export const PdfViewer = lazy(() => import("./PdfViewer"));
