import {expect, test, vi} from "vitest";
import type {Schedule} from "#shared/schedule.ts";
import {createAccessGatedReconnect} from "./access-gated-reconnect.ts";
import {createCollaborationGate} from "./collaboration-gate.ts";
import {type AccessVerdict, checkRoomAccess, roomConnectionErrorText} from "./room-access.ts";

test("access is valid only when both the account and the project checks pass", async () => {
  const check = (account: "valid" | "invalid" | "unavailable", status: number) =>
    checkRoomAccess(
      {checkAccount: async () => account, fetchRoom: async () => ({status})},
      new AbortController().signal,
    );
  expect(await check("invalid", 200)).toBe("invalid");
  expect(await check("unavailable", 200)).toBe("unavailable");
  expect(
    await Promise.all([200, 299, 400, 401, 403, 404, 304, 429, 500].map(status => check("valid", status))),
  ).toEqual(
    [..."vvddddu"]
      .map(letter => ({v: "valid", d: "denied", u: "unavailable"})[letter])
      .concat(["unavailable", "unavailable"]),
  );
  const fetchRoom = vi.fn(() => Promise.reject(new Error("lost")));
  const checkAccount = async () => "valid" as const;
  expect(await checkRoomAccess({checkAccount, fetchRoom}, AbortSignal.abort())).toBe("unavailable");
  expect(fetchRoom).not.toHaveBeenCalled();
  expect(await checkRoomAccess({checkAccount, fetchRoom}, new AbortController().signal)).toBe("unavailable");
});

test("shows transport failures as reconnecting and refusals verbatim", () => {
  for (const message of ["", " Websocket Error ", "probe error: xhr", "ping timeout"])
    expect(roomConnectionErrorText(message)).toBe("Reconnecting to your room…");
  expect(roomConnectionErrorText("Update Lumora to open this project.")).toBe(
    "Update Lumora to open this project.",
  );
});

/** Manually fired timers. */
function createTimers() {
  const timers: {readonly callback: () => void; readonly ms: number}[] = [];
  const schedule: Schedule = (callback, ms) => {
    const timer = {callback, ms};
    timers.push(timer);
    return () => {
      const index = timers.indexOf(timer);
      if (index >= 0) timers.splice(index, 1);
    };
  };
  return {
    schedule,
    waits: () => timers.map(({ms}) => ms),
    /** Fires the timer with this delay and flushes promises. */
    async run(ms: number) {
      const index = timers.findIndex(timer => timer.ms === ms);
      expect(timers.map(timer => timer.ms)).toContain(ms);
      for (const {callback} of timers.splice(index, 1)) callback();
      for (let turn = 0; turn < 20; turn++) await Promise.resolve();
    },
  };
}

function openReconnect(random = 1) {
  const timers = createTimers();
  let checkImpl: (signal: AbortSignal) => Promise<AccessVerdict> = async () => "valid";
  const socket = {active: false, connected: false, connect: vi.fn(), disconnect: vi.fn()};
  const onDenied = vi.fn();
  const checkAccess = vi.fn((signal: AbortSignal) => checkImpl(signal));
  const reconnect = createAccessGatedReconnect({
    socket,
    checkAccess,
    onDenied,
    schedule: timers.schedule,
    random: () => random,
  });
  return {
    ...reconnect,
    ...timers,
    socket,
    onDenied,
    checkAccess,
    setAccessResult: (next: typeof checkImpl) => {
      checkImpl = next;
    },
  };
}

test("backs off to 30 s and resets on connect", async () => {
  for (const [random, waits] of [
    [1, [1_000, 2_000, 4_000, 8_000, 16_000, 30_000, 30_000]],
    [0, [800, 1_600, 3_200, 6_400, 12_800, 24_000, 24_000]],
  ] as const) {
    const {request, connected, run, setAccessResult, waits: pending, socket} = openReconnect(random);
    setAccessResult(async () => "unavailable");
    request();
    for (const wait of waits) {
      request();
      expect(pending()).toEqual([wait]);
      await run(wait);
    }
    expect(socket.connect).not.toHaveBeenCalled();
    connected();
    expect(pending()).toEqual([]);
    request();
    expect(pending()).toEqual([waits[0]]);
  }
});

test("a refusal is final", async () => {
  for (const verdict of ["denied", "invalid"] as const) {
    const {request, run, setAccessResult, waits, socket, onDenied} = openReconnect();
    setAccessResult(async () => verdict);
    request();
    await run(1_000);
    request();
    expect(waits()).toEqual([]);
    expect(socket.disconnect).toHaveBeenCalledOnce();
    expect(onDenied).toHaveBeenCalledTimes(verdict === "denied" ? 1 : 0);
  }
});

test("leaves a connected or reconnecting socket alone and ignores stale checks", async () => {
  const {request, connected, dispose, run, setAccessResult, waits, socket, checkAccess} = openReconnect();
  socket.active = true;
  request();
  expect(waits()).toEqual([]);
  socket.active = false;
  request();
  socket.connected = true;
  await run(1_000);
  expect(checkAccess).not.toHaveBeenCalled();
  socket.connected = false;

  const slow = Promise.withResolvers<AccessVerdict>();
  setAccessResult(() => slow.promise);
  request();
  await run(1_000);
  connected();
  expect(checkAccess.mock.calls[0]?.[0].aborted).toBe(true);
  slow.resolve("denied");
  await Promise.resolve();
  expect(socket.disconnect).not.toHaveBeenCalled();

  setAccessResult(() => new Promise(() => {}));
  request();
  await run(1_000);
  expect(waits()).toEqual([10_000]);
  await run(10_000);
  expect(waits()).toEqual([2_000]);
  dispose();
  request();
  expect(waits()).toEqual([]);
});

function openGate() {
  const timers = createTimers();
  let accessResult: AccessVerdict = "valid";
  const provider = {
    isAuthenticated: false,
    connect: vi.fn(() => new Promise(() => {})),
    disconnect: vi.fn(),
    sendToken: vi.fn(async () => undefined),
    startSync: vi.fn(),
  };
  const onPending = vi.fn();
  const onDenied = vi.fn();
  const gate = createCollaborationGate({
    provider,
    checkAccess: async () => accessResult,
    onDenied,
    onPending,
    schedule: timers.schedule,
    random: () => 1,
  });
  return {
    ...gate,
    ...timers,
    provider,
    onPending,
    onDenied,
    setAccessResult: (next: AccessVerdict) => {
      accessResult = next;
    },
  };
}

test("re-authenticates over the same transport after an access check", async () => {
  const {opened, authenticated, authenticationFailed, provider, waits, run, onPending} = openGate();
  opened();
  expect(waits()).toEqual([10_000]);
  authenticationFailed();
  expect([onPending.mock.calls.length, waits()]).toEqual([1, [1_000]]);
  await run(1_000);
  expect(
    [provider.sendToken, provider.startSync, provider.connect].map(step => step.mock.calls.length),
  ).toEqual([1, 1, 0]);
  provider.isAuthenticated = true;
  expect(authenticated()).toBe(true);
  expect(waits()).toEqual([]);

  authenticationFailed();
  provider.sendToken.mockRejectedValueOnce(new Error("closed"));
  await run(1_000);
  expect([onPending.mock.calls.length, provider.startSync.mock.calls.length, waits()]).toEqual([
    3,
    1,
    [2_000],
  ]);
});

test("times out the handshake after ten seconds and ignores a late authentication", async () => {
  const {opened, authenticated, closed, provider, waits, run, onPending} = openGate();
  opened();
  await run(10_000);
  expect([provider.disconnect.mock.calls.length, onPending.mock.calls.length, waits()]).toEqual([
    1,
    1,
    [1_000],
  ]);
  expect(authenticated()).toBe(false);
  closed();
  expect(waits()).toEqual([1_000]);
  await run(1_000);
  expect([provider.connect.mock.calls.length, provider.sendToken.mock.calls.length]).toEqual([1, 0]);
  expect(waits()).toEqual([10_000]);
  opened();
  provider.isAuthenticated = true;
  expect(authenticated()).toBe(true);
});

test("stops retrying once denied or disposed", async () => {
  const {closed, request, provider, waits, run, setAccessResult, onDenied} = openGate();
  setAccessResult("denied");
  closed();
  await run(1_000);
  closed();
  request();
  expect([provider.disconnect.mock.calls.length, onDenied.mock.calls.length, waits()]).toEqual([1, 1, []]);

  const disposed = openGate();
  disposed.opened();
  disposed.dispose();
  disposed.closed();
  expect([disposed.waits(), disposed.onPending.mock.calls.length, disposed.authenticated()]).toEqual([
    [],
    0,
    false,
  ]);
});
