import {registerHooks} from "node:module";
import "./asar.ts";

/** Loaded with `node --import`: makes `import "electron"` resolve to the stand-in. */
const standIn = new URL("./electron.ts", import.meta.url).href;

registerHooks({
  resolve: (specifier, context, nextResolve) =>
    specifier === "electron" ? {url: standIn, shortCircuit: true} : nextResolve(specifier, context),
});
