import react from "@vitejs/plugin-react";
import {defineConfig} from "vite";
import {ARTWORK_FOLDER} from "./scripts/draw-artwork.ts";

/** The interface, as windows and browsers load it. `scripts/build.ts` builds the shell's two files. */
export default defineConfig({
  plugins: [react()],
  // Sprites are found beside the main script, wherever the interface is served.
  base: "./",
  publicDir: ARTWORK_FOLDER,
  build: {
    outDir: "dist/interface",
    emptyOutDir: true,
    target: "es2023",
    // Sprites are looked up by file name, so none may become a data address.
    assetsInlineLimit: file => (file.endsWith(".webp") ? false : undefined),
    chunkSizeWarningLimit: 900,
  },
});
