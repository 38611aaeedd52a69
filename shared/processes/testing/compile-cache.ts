import {join} from "node:path";

/** For `NODE_COMPILE_CACHE`. Halves the start-up time of a program that runs from its TypeScript sources. */
export const COMPILE_CACHE = join(import.meta.dirname, "../../../node_modules/.cache/node");
