import {registerHooks} from "node:module";
import "./asar.ts";

/** Loaded by `node --import`: from here on, the desktop runtime that a program imports is the stand-in. */
const standIn = new URL("./electron.ts", import.meta.url).href;

registerHooks({
  resolve: (specifier, context, nextResolve) =>
    specifier === "electron" ? {url: standIn, shortCircuit: true} : nextResolve(specifier, context),
});
