import {spawn} from "node:child_process";
import {randomUUID} from "node:crypto";
import {readFileSync, symlinkSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, onTestFinished, test, vi} from "vitest";
import {isRunning} from "#shared/processes/testing/is-running.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {FakePage} from "#shell/windows/testing/fake-windows.ts";
import {createDictationManager, type DictationManagerOptions} from "./dictation-manager.ts";
import {helperLocation} from "./helper-process.ts";

const print = (line: object) => `echo '${JSON.stringify(line)}';`;
const LISTENING = print({type: "state", state: "listening"});
const FINAL = print({type: "final", text: "high tide"});
const WAIT = "exec sleep 60";
const HANG = `trap '' TERM; ${LISTENING} ${WAIT}`;
/** Completes on a stop and exits on anything else. */
const OBEDIENT = `${LISTENING} read command; case $command in *stop*) ${FINAL} esac`;
const UNEXPECTED = "On-device dictation stopped unexpectedly. Your existing message is unchanged.";

/** A manager whose helper is the given shell script. */
function setUp(script: string, options: Partial<DictationManagerOptions> = {}) {
  const helperPath = join(testFolder(), "helper");
  writeFileSync(helperPath, `#!/bin/sh\n${script}\n`, {mode: 0o755});
  const account: {token: string | null} = {token: "ada"};
  const pids: (number | undefined)[] = [];
  const manager = createDictationManager({
    getOwner: () => account.token,
    platform: "darwin",
    helperPath,
    spawn(...args) {
      const child = spawn(...args);
      pids.push(child.pid);
      return child;
    },
    ...options,
  });
  onTestFinished(manager.cancelAll);
  const id = randomUUID();
  const reaches = (state: string) => expect.poll(() => manager.getDictation(id).state).toBe(state);
  return {manager, id, account, pids, helperPath, reaches};
}

test("a dictation completes once, in a fixed environment, and a repeated start returns its view", async () => {
  const {manager, id, pids, helperPath, reaches} = setUp(`{ echo "$@"; env; } > "$0.log"; ${OBEDIENT}`);
  const request = {requestId: id, locale: "en-GB"};
  expect(await manager.startDictation(request)).toMatchObject({id, revision: 0, state: "starting"});
  await reaches("listening");
  await expect(manager.startDictation({requestId: randomUUID()})).rejects.toThrow("already active");
  await expect(manager.startDictation({requestId: id})).rejects.toThrow("belongs to a different session");
  expect(manager.stopDictation(id).state).toBe("stopping");
  await reaches("complete");
  expect(await manager.startDictation(request)).toMatchObject({finalText: "high tide", error: null});
  expect(pids).toHaveLength(1);
  const log = readFileSync(`${helperPath}.log`, "utf8");
  expect(log).toMatch(/^--locale en-GB\n/);
  expect(log).toContain("PATH=/usr/bin:/bin\n");
  expect(log).not.toContain("VITEST");

  await manager.cancelAll();
  expect(manager.getDictation(id)).toMatchObject({state: "cancelled", finalText: ""});
});

test.each([
  ["crashes", "kill -KILL $$", UNEXPECTED],
  ["exits without a final line", LISTENING, UNEXPECTED],
  ["fails after its final line", `${FINAL} exit 1`, UNEXPECTED],
  ["reports an error", `${print({type: "error", message: "x".repeat(1001)})} exit 1`, "x".repeat(1000)],
  ["prints garbage", `echo oops; ${FINAL} ${WAIT}`, "The dictation helper returned invalid output."],
  ["stops mid-line", `${FINAL} printf '{"ty'`, "The dictation helper returned incomplete output."],
  [
    "prints an overlong text",
    print({type: "interim", text: "x".repeat(32_001)}) + WAIT,
    "The dictation helper returned an unsupported response.",
  ],
  ["floods one line", "cat /dev/zero", "Dictation output exceeded its limit."],
  [
    "floods valid lines",
    `yes '{"type":"interim","text":"${"x".repeat(999)}"}'`,
    "Dictation output exceeded its limit.",
  ],
])("a helper that %s ends in an error and is not left running", async (_name, script, error) => {
  const {manager, id, pids, reaches} = setUp(script);
  await manager.startDictation({requestId: id});
  await reaches("error");
  expect(manager.getDictation(id)).toMatchObject({error, finalText: ""});
  expect([isRunning(pids[0]), manager.hasActiveWork()]).toEqual([false, false]);
});

test("a helper that hangs is killed after the deadline and the grace period", async () => {
  const {manager, id, pids, reaches} = setUp(HANG, {durationMs: 100, graceMs: 50});
  await manager.startDictation({requestId: id});
  await reaches("error");
  expect([manager.getDictation(id).error, isRunning(pids[0])]).toEqual([UNEXPECTED, false]);
});

test("a stop that cannot be written to a finishing helper does not lose its text", async () => {
  const {manager, id, reaches} = setUp(`exec <&-; ${LISTENING} sleep 0.5; ${FINAL}`);
  await manager.startDictation({requestId: id});
  await reaches("listening");
  manager.stopDictation(id);
  await reaches("complete");
  expect(manager.getDictation(id)).toMatchObject({finalText: "high tide", error: null});
});

test("a cancel or stop that overtakes the launch never starts the helper", async () => {
  const {manager, id, pids} = setUp(OBEDIENT);
  await manager.cancelDictation(id);
  expect(await manager.startDictation({requestId: id})).toMatchObject({state: "cancelled"});
  await expect(manager.startDictation({requestId: id, locale: "en"})).rejects.toThrow("different session");

  for (const interrupt of [manager.stopDictation, manager.cancelDictation, manager.cancelAll]) {
    const requestId = randomUUID();
    const [view] = await Promise.all([manager.startDictation({requestId}), interrupt(requestId)]);
    expect(view.state).toBe("cancelled");
  }
  expect(pids).toEqual([]);
});

test("only its own window cancels a dictation, and no start is accepted during an account-wide cancel", async () => {
  const {manager, id, pids, reaches} = setUp(HANG);
  const [own, other] = [new FakePage(), new FakePage()];
  await manager.startDictation({requestId: id}, own);
  await manager.cancelSender(other);
  await reaches("listening");
  await manager.cancelSender(own);
  expect([manager.getDictation(id).state, isRunning(pids[0])]).toEqual(["cancelled", false]);

  await manager.startDictation({requestId: randomUUID()});
  const cancelled = manager.cancelAll();
  await expect(manager.startDictation({requestId: randomUUID()})).rejects.toThrow("Dictation is stopping");
  await cancelled;
  expect(isRunning(pids[1])).toBe(false);
});

test("a change of account stops the helper and hides the dictation", async () => {
  const {manager, id, account} = setUp(OBEDIENT);
  await manager.startDictation({requestId: id});
  account.token = null;
  await expect.poll(manager.hasActiveWork).toBe(false);
  expect(() => manager.getDictation(id)).toThrow("Sign in before using dictation.");
  account.token = "grace";
  expect(() => manager.getDictation(id)).toThrow("This dictation session is no longer available.");
  await expect(manager.cancelDictation(id)).rejects.toThrow("belongs to another account");
});

test("a cancel that cannot be confirmed fails after 7.5 s", async () => {
  const check = Promise.withResolvers<void>();
  const {manager, id} = setUp(OBEDIENT, {checkHelper: () => check.promise});
  vi.useFakeTimers();
  const started = manager.startDictation({requestId: id});
  const failed = expect(manager.cancelAll()).rejects.toThrow("Could not confirm that dictation stopped.");
  vi.advanceTimersByTime(7500);
  vi.useRealTimers();
  await failed;
  expect([manager.stopDictation(id).state, manager.hasActiveWork()]).toEqual(["cancelled", true]);
  check.resolve();
  expect(await started).toMatchObject({state: "cancelled"});
});

test("old entries lose their text, and the number of receipts is bounded", async () => {
  const {manager, id, reaches} = setUp(FINAL);
  await manager.startDictation({requestId: id});
  await reaches("complete");
  const addReceipts = (length: number) =>
    Promise.all(Array.from({length}, () => manager.cancelDictation(randomUUID())));
  await addReceipts(19);
  expect(manager.getDictation(id).finalText).toBe("high tide");
  await addReceipts(1);
  expect(manager.getDictation(id).finalText).toBe("");
  await addReceipts(4096 - 21);
  await expect(manager.startDictation({requestId: randomUUID()})).rejects.toThrow("Restart Lumora");
});

test("rejects malformed requests, and every start outside macOS", async () => {
  const {manager, id} = setUp(OBEDIENT, {platform: "linux"});
  for (const request of [null, [id], {requestId: `A${id.slice(1)}`}, {requestId: id, extra: 1}])
    await expect(manager.startDictation(request)).rejects.toThrow("Invalid dictation request.");
  for (const locale of ["--status", "e", null, "en-".repeat(30).concat("US")])
    await expect(manager.startDictation({requestId: id, locale})).rejects.toThrow(
      "Invalid dictation language.",
    );
  await expect(manager.startDictation({requestId: id})).rejects.toThrow("requires the macOS desktop app");
  expect((await manager.getDictationStatus()).reason).toContain("available in the macOS desktop app");
});

const STATUS = {available: true, locale: "en-US", reason: null};
const PRINT_STATUS = print({type: "status", ...STATUS});

test("concurrent status checks share one helper, and a later one starts another", async () => {
  const {manager, pids} = setUp(PRINT_STATUS);
  expect(await Promise.all([manager.getDictationStatus(), manager.getDictationStatus()])).toEqual([
    STATUS,
    STATUS,
  ]);
  await manager.getDictationStatus();
  expect(pids).toHaveLength(2);
});

test.each([`${PRINT_STATUS} exit 1`, "echo oops", "yes"])(
  "a status check that runs `%s` is unavailable",
  async script => {
    expect(await setUp(script).manager.getDictationStatus()).toEqual({
      available: false,
      locale: "",
      reason: "The dictation helper is unavailable. Update or reinstall Lumora.",
    });
  },
);

test("a helper that is a symlink is never run", async () => {
  const link = join(testFolder(), "link");
  const {manager, id, pids, helperPath} = setUp(PRINT_STATUS, {helperPath: link});
  symlinkSync(helperPath, link);
  expect((await manager.getDictationStatus()).reason).toContain("not included in this build");
  expect((await manager.startDictation({requestId: id})).error).toContain(
    "On-device dictation could not start.",
  );
  expect(pids).toEqual([]);
});

test("a packaged application runs the unpacked helper", () => {
  expect(helperLocation("/Resources/app.asar/dist/shell")).toBe(
    "/Resources/app.asar.unpacked/dist/shell/vendor/dictation/tobble-dictation",
  );
});
