/**
 * Times launch to first paint against the bare runtime showing an empty page.
 *
 *   npm run bench -- start-up [--runs 7]
 *
 * The first run of each creates the user data folder and is excluded.
 */
import {spawn} from "node:child_process";
import {once} from "node:events";
import {mkdtempSync, rmSync, writeFileSync} from "node:fs";
import {createServer, type Socket} from "node:net";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {parseArgs} from "node:util";
import {BLINK_FEATURES} from "#standins/runtime/chromium/devtools.ts";
import {desktopExecutable} from "#standins/runtime/executable.ts";
import {connectToProcess, waitFor} from "#standins/runtime/remote.ts";
import {type RuntimeSettings, SETTINGS_VARIABLE} from "#standins/runtime/settings.ts";

const {values} = parseArgs({options: {runs: {type: "string", default: "7"}}});

const BARE_PROGRAM = `import {app, BrowserWindow} from "electron";
const window = () => new BrowserWindow({webPreferences: {enableBlinkFeatures: "${BLINK_FEATURES}"}});
app.whenReady().then(() => window().loadURL("data:text/html,<p>.</p>"));
`;

const folder = mkdtempSync(join(tmpdir(), "lumora-start-up-"));
const bareProgram = join(folder, "main.mjs");
writeFileSync(bareProgram, BARE_PROGRAM);
writeFileSync(
  join(folder, "package.json"),
  JSON.stringify({name: "bare", version: "1.0.0", main: "main.mjs"}),
);

/** Milliseconds until the first paint of the program's first window. */
async function firstPaint(program: string, home: string): Promise<number> {
  const controlSocket = join(folder, "control");
  const server = createServer().listen(controlSocket);
  await once(server, "listening");
  const steered = once(server, "connection");
  const settings: RuntimeSettings = {controlSocket};
  const started = performance.timeOrigin + performance.now();
  const child = spawn(desktopExecutable(process.execPath), [program], {
    env: {...process.env, HOME: home, XDG_CONFIG_HOME: "", [SETTINGS_VARIABLE]: JSON.stringify(settings)},
    stdio: ["ignore", "ignore", "inherit"],
  });
  const ended = once(child, "exit");
  const [socket]: Socket[] = await steered;
  if (!socket) throw new Error("The app did not connect.");
  const desktop = await connectToProcess(socket);
  const page = await desktop.window();
  const painted = await waitFor("paint", async () => {
    const [paint] = await page.evaluate<number[]>(
      "performance.getEntriesByType('paint').map(({startTime}) => performance.timeOrigin + startTime)",
    );
    return paint;
  });
  await desktop.quit();
  await ended;
  server.close();
  return painted - started;
}

async function median(name: string, program: string): Promise<number> {
  const home = join(folder, name);
  const times: number[] = [];
  for (let run = 0; run <= Number(values.runs); run += 1) times.push(await firstPaint(program, home));
  const [first = 0, ...counted] = times;
  const middle = counted.toSorted((a, b) => a - b)[Math.floor(counted.length / 2)] ?? first;
  const list = counted.map(time => time.toFixed(0)).join(", ");
  console.log(
    `${name.padEnd(22)} ${middle.toFixed(0).padStart(5)} ms   (${list}; first ${first.toFixed(0)})`,
  );
  return middle;
}

try {
  const bare = await median("bare runtime", bareProgram);
  const lumora = await median("Lumora", join(import.meta.dirname, "../.."));
  console.log(`${"difference".padEnd(22)} ${(lumora - bare).toFixed(0).padStart(5)} ms   (at most 1000)`);
} finally {
  rmSync(folder, {recursive: true, force: true, maxRetries: 5});
}
