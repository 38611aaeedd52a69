import {readFile} from "node:fs/promises";
import {extname} from "node:path";
import {fileURLToPath} from "node:url";
import type {
  Display,
  Net,
  PowerMonitor,
  PowerSaveBlocker,
  Rectangle,
  Screen,
  Shell as SystemShell,
} from "electron";
import {emitterOf, playing, preventable} from "./playing.ts";

/** The system's file manager and browser. Nothing opens; what was asked for is kept for a test to read. */
export function createSystemShell() {
  const opened: string[] = [];
  const shown: string[] = [];
  let refusal: string | undefined;
  return {
    shell: playing<SystemShell>("shell", {
      openExternal: async address => {
        if (refusal) throw new Error(refusal);
        opened.push(address);
      },
      showItemInFolder: path => {
        shown.push(path);
      },
    }),
    opened: () => opened,
    shown: () => shown,
    /** From now on no address opens, with this reason; without one they open again. */
    refuse: (reason?: string) => {
      refusal = reason;
    },
  };
}

const DESK: Rectangle = {x: 0, y: 0, width: 1920, height: 1080};

/** The displays. Like the real runtime's, they answer only once the program is ready. */
export function createScreen(isReady: () => boolean) {
  let workAreas: readonly Rectangle[] = [DESK];
  const displays = () => {
    if (!isReady()) throw new Error("The 'screen' module can't be used before the app 'ready' event");
    return workAreas.map((area, index) =>
      playing<Display>("Display", {id: index + 1, bounds: area, workArea: area, scaleFactor: 1}),
    );
  };
  return {
    screen: playing<Screen>(
      "screen",
      {getAllDisplays: displays, getPrimaryDisplay: () => displays()[0] ?? playing<Display>("Display", {})},
      {emitter: emitterOf("screen", [])},
    ),
    workArea: () => workAreas[0] ?? DESK,
    /** Connects these displays in place of the earlier ones; the first is the primary one. */
    setWorkAreas: (areas: readonly Rectangle[]) => {
      workAreas = areas;
    },
  };
}

export function createPower() {
  const emitter = emitterOf("powerMonitor", ["resume", "suspend"]);
  const blockers = new Set<number>();
  let lastId = 0;
  return {
    powerMonitor: playing<PowerMonitor>("powerMonitor", {}, {emitter}),
    powerSaveBlocker: playing<PowerSaveBlocker>("powerSaveBlocker", {
      start: () => {
        lastId += 1;
        blockers.add(lastId);
        return lastId;
      },
      stop: id => blockers.delete(id),
      isStarted: id => blockers.has(id),
    }),
    isKeptAwake: () => blockers.size > 0,
    sleepAndResume: () => {
      emitter.emit("suspend", preventable());
      emitter.emit("resume", preventable());
    },
  };
}

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css",
  ".gif": "image/gif",
  ".html": "text/html",
  ".ico": "image/x-icon",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript",
  ".json": "application/json",
  ".map": "application/json",
  ".mjs": "text/javascript",
  ".mp3": "audio/mpeg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain",
  ".wav": "audio/wav",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

/** The runtime's own network client: files of this computer, and the service. */
export function createNetwork() {
  let online = true;
  return {
    net: playing<Net>("net", {
      isOnline: () => online,
      fetch: async (input, init) => {
        const address = input instanceof Request ? input.url : input;
        if (!address.startsWith("file:")) {
          if (!online) throw new Error("net::ERR_INTERNET_DISCONNECTED");
          return fetch(input, init);
        }
        const path = fileURLToPath(address);
        const body = await readFile(path).catch(() => {
          throw new Error("net::ERR_FILE_NOT_FOUND");
        });
        const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
        return new Response(body, {headers: {"content-type": type}});
      },
    }),
    setOnline: (next: boolean) => {
      online = next;
    },
  };
}
