/**
 * Imports a real repository while the process is killed and the service fails at random points. Every import
 * must end as exactly one identical project, with only the errors that its faults explain on the way.
 *
 *   npm run fuzz -- project-upload [--seed 1] [--runs 40]
 *
 * The seed fixes the faults and the progress event at which each kill happens; the timing around them varies.
 */
import assert from "node:assert/strict";
import {fork} from "node:child_process";
import {once} from "node:events";
import {existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {parseArgs} from "node:util";
import type {FullImportErrorCode, FullImportProgress} from "#shared/bridge/project-copies.ts";
import {createGitWorkshop} from "#shell/git/testing/repositories.ts";
import {listImportJobs} from "#shell/project-upload/jobs/job-files.ts";
import {
  createSampleCheckout,
  filesContaining,
  receivedCopy,
} from "#shell/project-upload/testing/sample-checkout.ts";
import type {Fault} from "#standins/service/http/request-log.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {createService, type StandInService} from "#standins/service/service.ts";
import {uploads} from "#standins/service/uploads/uploads.ts";
import {createRandom, type Random} from "./support/random.ts";
import type {ShellMessage} from "./support/upload-shell.ts";

const {values} = parseArgs({
  options: {seed: {type: "string", default: "1"}, runs: {type: "string", default: "40"}},
});

const ASSET_BYTES = 16 * 1024 * 1024;
const MAX_LAUNCHES = 30;
const LAUNCH_TIMEOUT_MS = 120_000;

/** Each route with the number of its requests that may pass before a fault. */
const CREATE = ["POST", /\/project-uploads$/, 1] as const;
const CHUNK = ["PUT", /\/chunks\//, 6] as const;
const ROUTES = [
  CREATE,
  CHUNK,
  CHUNK,
  CHUNK,
  ["POST", /\/complete$/, 1],
  ["GET", /\/project-uploads\//, 3],
] as const;

interface FaultKind {
  readonly name: string;
  readonly routes?: readonly (typeof ROUTES)[number][];
  /** The errors that this fault may cause. */
  readonly errors?: readonly FullImportErrorCode[];
  readonly fault: Fault;
}

function faultKinds(service: StandInService, expireToken: () => void): readonly FaultKind[] {
  const store = uploads(service.core);
  const headers = {"Retry-After": "1"};
  const paused = {status: 503, headers, body: {code: "STORAGE_UNAVAILABLE"}};
  let restart = Promise.resolve();
  return [
    {name: "cut before", fault: {disconnect: "before"}},
    {name: "cut after", fault: {disconnect: "after"}},
    {name: "restart", fault: {run: () => (restart = restart.then(service.restart)), disconnect: "before"}},
    {name: "429", fault: {respond: {status: 429, headers}}},
    {name: "503", fault: {respond: paused}},
    {name: "long 503", errors: ["NETWORK"], fault: {respond: paused, times: 20}},
    {
      name: "413",
      routes: [CREATE, CHUNK],
      errors: ["PROJECT_TOO_LARGE", "INTERNAL"],
      fault: {respond: {status: 413}},
    },
    {name: "lost", errors: ["UPLOAD_EXPIRED"], fault: {run: () => store.loseSessions()}},
    {
      name: "closed",
      errors: ["UPLOAD_EXPIRED"],
      fault: {run: () => store.loseSessions({closeRequests: true})},
    },
    {name: "expired token", errors: ["SIGNED_OUT"], fault: {run: expireToken}},
  ];
}

const workshop = createGitWorkshop();
const checkout = createSampleCheckout(workshop, ASSET_BYTES);
const tally = new Map<string, number>();
const count = (what: string) => tally.set(what, (tally.get(what) ?? 0) + 1);

/** Runs the import service until its job ends or it is killed. Returns the result, if there was one. */
async function launch(service: StandInService, root: string, token: string, random: Random, kill: boolean) {
  const child = fork(
    join(import.meta.dirname, "support/upload-shell.ts"),
    [service.address(), root, checkout.path],
    {
      env: {
        PATH: process.env.PATH,
        HOME: workshop.home,
        TMPDIR: workshop.folder,
        NODE_EXTRA_CA_CERTS: service.certificate().file,
        ACCOUNT_TOKEN: token,
      },
      signal: AbortSignal.timeout(LAUNCH_TIMEOUT_MS),
    },
  );
  const killStage = random.pick([
    "reading",
    "packing",
    "uploading",
    "uploading",
    "uploading",
    "verifying",
    "complete",
  ]);
  let countdown = killStage === "uploading" ? random.number(70) : 0;
  const signal = random.pick(["SIGKILL", "SIGKILL", "SIGTERM"] as const);
  const events: FullImportProgress[] = [];
  let outcome: Exclude<ShellMessage, {progress: unknown}> | undefined;
  child.on("message", (message: ShellMessage) => {
    if (child.killed) return;
    if ("result" in message) outcome = message;
    else {
      events.push(message.progress);
      if (!kill || message.progress.stage !== killStage || countdown-- > 0) return;
      child.kill(signal);
      count(`${signal === "SIGKILL" ? "killed" : "quit"} at ${killStage}`);
    }
  });
  await once(child, "close");
  assert.ok(outcome ?? child.killed, "The process ended without a result.");
  for (const [index, event] of events.entries()) {
    const next = events[index + 1];
    assert.ok(
      next?.importId !== event.importId || next.completedBytes >= event.completedBytes,
      "Progress went back.",
    );
  }
  return outcome;
}

/** Plants two old folders without a valid state, of which only the one with a foreign file may survive. */
function plantOrphans(root: string): void {
  for (const file of ["history.bundle", "notes.txt"]) {
    const folder = join(root, `orphan-with-${file}`);
    mkdirSync(folder, {recursive: true});
    for (const name of ["state.json", file]) writeFileSync(join(folder, name), "{");
    utimesSync(folder, 0, 0);
  }
}

async function runImport(service: StandInService, root: string, random: Random): Promise<void> {
  const signIn = () => service.signIn("ada@lumora.test").token;
  let token = signIn();
  const tokens = [token];
  const kinds = faultKinds(service, () => {
    service.expireToken(token);
    token = signIn();
    tokens.push(token);
  });
  const explained = new Set<FullImportErrorCode>();
  for (let faults = 1 + random.number(5); faults > 0; faults--) {
    const {name, routes = ROUTES, errors = [], fault} = random.pick(kinds);
    const [method, path, passes] = random.pick(routes);
    const run = () => {
      count(`fault: ${name}`);
      for (const code of errors) explained.add(code);
      // A session that is lost before a new token's first success counts as another account's.
      if (explained.has("SIGNED_OUT") && explained.has("UPLOAD_EXPIRED")) explained.add("ACCOUNT_CHANGED");
      return fault.run?.();
    };
    service.injectFault(method, path, {...fault, skip: random.number(passes), run});
  }
  plantOrphans(root);

  let kills = random.number(4);
  let mustResume = false;
  for (let launches = 0; launches < MAX_LAUNCHES; launches++) {
    const outcome = await launch(service, root, token, random, kills-- > 0);
    const jobs = await listImportJobs(root);
    // The Git processes of a killed export may still be changing its folder.
    if (jobs.every(job => job.state.stage !== "exporting"))
      for (const secret of tokens) assert.deepEqual(filesContaining(root, secret), []);
    if (outcome && mustResume) assert.ok(outcome.resumed, "A paused job was not resumed.");
    const result = outcome?.result;
    mustResume = result?.ok === false && result.error.retryable;
    if (result?.ok) return checkProject(service, root, result.value.roomId);
    if (!result) continue;
    assert.ok(explained.has(result.error.code), `Unexplained error: ${JSON.stringify(result.error)}`);
    count(`error: ${result.error.code}`);
  }
  assert.fail("The import never finished.");
}

async function checkProject(service: StandInService, root: string, roomId: string): Promise<void> {
  const store = uploads(service.core);
  await store.verified();
  assert.deepEqual(
    rooms(service.core)
      .all()
      .map(room => room.id),
    [roomId],
  );
  const session = store.sessions().find(({project}) => project?.roomId === roomId);
  assert.deepEqual(session && receivedCopy(workshop, session), checkout.expectedCopy);
  const jobs = await listImportJobs(root);
  assert.deepEqual(
    jobs.map(job => job.state.stage),
    ["complete"],
  );
  assert.deepEqual(
    readdirSync(root).filter(name => name.startsWith("orphan")),
    ["orphan-with-notes.txt"],
  );
  assert.ok(
    jobs.every(job => !existsSync(join(job.directory, "history.bundle"))),
    "The parts were kept.",
  );
}

try {
  for (let run = 0; run < Number(values.runs); run++) {
    const seed = Number(values.seed) + run;
    const service = createService();
    await service.start();
    try {
      await runImport(service, join(workshop.folder, `jobs-${seed}`), createRandom(seed));
      count("imports that ended as one identical project");
    } catch (error) {
      console.error(`Seed ${seed} failed:`, error);
      process.exitCode = 1;
    } finally {
      await service.stop();
    }
  }
} finally {
  workshop.remove();
}
for (const [what, times] of [...tally].sort()) console.log(`${String(times).padStart(6)}  ${what}`);
