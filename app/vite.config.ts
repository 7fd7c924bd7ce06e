import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import tailwind from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vitest/config";

// KaTeX names each font three times, and every engine that we run in reads the first.
const onlyWoff2: Plugin = {
  name: "only-woff2",
  enforce: "pre",
  transform: (css, id) =>
    id.endsWith("katex.min.css") ? css.replace(/,url\([^)]+\.(woff|ttf)\) format\("\w+"\)/g, "") : null,
};

/** What pdf.js fetches when a document needs it. Its script engine is left out: no PDF runs anything. */
const pdfResources: Plugin = {
  name: "pdf-resources",
  generateBundle() {
    for (const folder of ["cmaps", "iccs", "wasm", "standard_fonts"]) {
      const from = new URL(`node_modules/pdfjs-dist/${folder}/`, import.meta.url);
      for (const name of readdirSync(from).filter((file) => !/quickjs/i.test(file))) {
        this.emitFile({
          type: "asset",
          fileName: `pdfjs/${folder}/${name}`,
          source: readFileSync(new URL(name, from)),
        });
      }
    }
  },
};

export default defineConfig({
  plugins: [react(), tailwind(), onlyWoff2, pdfResources],
  resolve: { alias: { "@": fileURLToPath(new URL("src", import.meta.url)) } },
  cacheDir: "../build/vite",
  build: { target: "safari17", reportCompressedSize: false, chunkSizeWarningLimit: 1500 },
  worker: { format: "es" },
  server: {
    host: "127.0.0.1",
    port: 5173,
    fs: { allow: [".."] }, // the guides of docs/
    proxy: { "/api": { target: "http://127.0.0.1:3001", ws: true } },
  },
  test: {
    projects: [
      { extends: true, test: { name: "tables", include: ["src/**/*.test.ts"], env: { TZ: "UTC" } } },
      { extends: true, test: { name: "figures", include: ["journeys/figures.ts"], testTimeout: 600_000 } },
      {
        extends: true,
        test: {
          name: "journeys",
          include: ["journeys/*.test.ts"],
          fileParallelism: false,
          testTimeout: 600_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
    ],
  },
});
