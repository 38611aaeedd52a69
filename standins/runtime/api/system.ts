/*
 * Backs Electron's shell, screen, power and network modules with state kept in memory. Each
 * factory returns its fakes together with functions by which a test inspects or changes that
 * state, and the factories share nothing with each other. The network fake is the one that does
 * real work: it reads files and sends requests.
 */
import {readFile} from "node:fs/promises";
import {request} from "node:https";
import {extname} from "node:path";
import {fileURLToPath} from "node:url";
import type {
  ClientRequest,
  Display,
  Net,
  PowerMonitor,
  PowerSaveBlocker,
  Rectangle,
  Screen,
  Shell as SystemShell,
} from "electron";
import {createEvent, fakeApi, strictEmitter} from "../fake-api.ts";

/** Electron's `shell`. Opens nothing; records the calls for tests. */
export function createSystemShell() {
  const opened: string[] = [];
  const shown: string[] = [];
  // Stays in force for every call until it is reset.
  let failure: string | undefined;
  return {
    shell: fakeApi<SystemShell>("shell", {
      openExternal: async address => {
        // Thrown before the address is recorded, so `opened()` lists successful calls only.
        if (failure) throw new Error(failure);
        opened.push(address);
      },
      showItemInFolder: path => {
        shown.push(path);
      },
    }),
    opened: () => opened,
    shown: () => shown,
    /** Makes `openExternal` reject with `reason`. Call without one to reset. */
    failOpenExternal: (reason?: string) => {
      failure = reason;
    },
  };
}

const DEFAULT_WORK_AREA: Rectangle = {x: 0, y: 0, width: 1920, height: 1080};

/** Electron's `screen`, which throws before the app is ready. */
export function createScreen(isReady: () => boolean) {
  let workAreas: readonly Rectangle[] = [DEFAULT_WORK_AREA];
  // Builds the displays afresh on each call, so changed work areas show at the next one. Ids
  // follow position: two areas give displays 1 and 2. The bounds equal the work area, as if no
  // taskbar or menu bar took up space.
  const displays = () => {
    if (!isReady()) throw new Error("The 'screen' module can't be used before the app 'ready' event");
    return workAreas.map((area, index) =>
      fakeApi<Display>("Display", {id: index + 1, bounds: area, workArea: area, scaleFactor: 1}),
    );
  };
  return {
    screen: fakeApi<Screen>(
      "screen",
      {getAllDisplays: displays, getPrimaryDisplay: () => displays()[0] ?? fakeApi<Display>("Display", {})},
      {emitter: strictEmitter("screen", [])},
    ),
    // Unlike the `screen` methods, this also works before the app is ready. It falls back to the
    // default area if the list is empty.
    workArea: () => workAreas[0] ?? DEFAULT_WORK_AREA,
    /** Replaces the displays. The first is the primary one. */
    setWorkAreas: (areas: readonly Rectangle[]) => {
      workAreas = areas;
    },
  };
}

export function createPower() {
  const emitter = strictEmitter("powerMonitor", ["resume", "shutdown", "suspend"]);
  const blockers = new Set<number>();
  // Ids count upwards and are not reused: after starting 1 and stopping it, the next start gives
  // 2. A stale id therefore can't stop a newer blocker.
  let lastId = 0;
  return {
    powerMonitor: fakeApi<PowerMonitor>("powerMonitor", {}, {emitter}),
    powerSaveBlocker: fakeApi<PowerSaveBlocker>("powerSaveBlocker", {
      start: () => {
        lastId += 1;
        blockers.add(lastId);
        return lastId;
      },
      stop: id => blockers.delete(id),
      isStarted: id => blockers.has(id),
    }),
    // Several blockers can be active at once, and the last one to stop ends the effect.
    isKeptAwake: () => blockers.size > 0,
    shutDown: () => emitter.emit("shutdown", createEvent()),
    sleepAndResume: () => {
      emitter.emit("suspend", createEvent());
      emitter.emit("resume", createEvent());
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

/** Electron's `net`, for file and HTTP URLs. */
export function createNetwork() {
  let online = true;
  return {
    net: fakeApi<Net>("net", {
      isOnline: () => online,
      request: options => {
        // The fields are picked from an options object below, so the URL string that Electron also
        // accepts is refused.
        if (typeof options === "string") throw new Error("The stand-in runtime's net.request takes options.");
        const {protocol, hostname, port, path, method, headers} = options;
        // Node's own request serves as the emitter behind the fake, so its events come from a real
        // connection.
        const emitter = request({protocol, hostname, port, path, method, headers});
        return fakeApi<ClientRequest>("ClientRequest", {}, {emitter});
      },
      fetch: async (input, init) => {
        const address = input instanceof Request ? input.url : input;
        // File addresses are handled apart because Node's `fetch` doesn't support them. They skip
        // the online check, so local files still load while offline.
        if (!address.startsWith("file:")) {
          if (!online) throw new Error("net::ERR_INTERNET_DISCONNECTED");
          return fetch(input, init);
        }
        const path = fileURLToPath(address);
        // Any read failure, including a folder or a lack of access, is reported under Chromium's
        // name for a missing file.
        const body = await readFile(path).catch(() => {
          throw new Error("net::ERR_FILE_NOT_FOUND");
        });
        // The extension is lowercased first, so "LOGO.PNG" is served as image/png. Unlisted or
        // absent extensions get the generic binary type.
        const type = CONTENT_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
        return new Response(body, {headers: {"content-type": type}});
      },
    }),
    setOnline: (next: boolean) => {
      online = next;
    },
  };
}
