import react from "@vitejs/plugin-react";
import {defineConfig} from "vite";
import {ARTWORK_FOLDER} from "./scripts/draw-artwork.ts";

/** Builds the renderer. `scripts/build.ts` bundles the shell. */
export default defineConfig({
  plugins: [react()],
  // Sprite URLs are relative to the main script, so they work under any origin or scheme.
  base: "./",
  publicDir: ARTWORK_FOLDER,
  worker: {format: "es"},
  build: {
    outDir: "dist/interface",
    emptyOutDir: true,
    target: "es2023",
    // Sprites are looked up by file name, so they must not be inlined as data URLs.
    assetsInlineLimit: file => (file.endsWith(".webp") ? false : undefined),
    chunkSizeWarningLimit: 900,
    rolldownOptions: {
      onLog(level, log, defaultHandler) {
        // In browsers, Node's modules are empty objects. Neither types nor lint detect an import through `shared/`.
        if (log.message.includes("externalized for browser")) throw new Error(log.message);
        defaultHandler(level, log);
      },
    },
  },
});
