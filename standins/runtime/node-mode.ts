import "./asar.ts";
import {desktopExecutable} from "./executable.ts";

/** Preloaded with ELECTRON_RUN_AS_NODE, where `fs` and `process.execPath` are still Electron's. */
process.execPath = desktopExecutable(process.execPath);
