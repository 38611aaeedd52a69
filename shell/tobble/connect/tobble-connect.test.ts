import {existsSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, onTestFinished, test, vi} from "vitest";
import {isRunning} from "#shared/processes/testing/is-running.ts";
import {createFakeBridge} from "#shell/bridge/testing/fake-bridge.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {CredentialsUnavailableError} from "#shell/github/brokers/broker-error.ts";
import {githubError, PublicError} from "#shell/github/error-copy.ts";
import {FakePage} from "#shell/windows/testing/fake-windows.ts";
import {scriptedRunner} from "../testing/scripted-runner.ts";
import {registerTobbleConnect, type TobbleConnectOptions} from "./tobble-connect.ts";

/** Leaves a child that ignores SIGTERM, and records both process ids. */
const HANG = `(trap '' TERM; sh -c 'echo $PPID' > child; echo $$ > tool; touch ready; exec sleep 300) & wait`;

const failed = (code: string) => ({ok: false, error: {code}});

function setUp(options: Partial<TobbleConnectOptions> = {}) {
  const [path, otherPath] = [testFolder(), testFolder()];
  const paths: Record<string, string> = {a: path, alias: path, b: otherPath};
  const [page, otherPage, stranger] = [new FakePage(), new FakePage(), new FakePage()];
  const {handlers, invoke} = createFakeBridge();
  const onConnected = vi.fn(() => Promise.reject(new Error("ignored")));
  const registration = registerTobbleConnect({
    handlers,
    trusted: ({sender}) => !Object.is(sender, stranger),
    discovery: {
      async getCheckout(id) {
        if (id === "slow") await new Promise(() => {});
        if (!paths[id]) throw new Error("Refresh\nthe list.");
        return {checkout: {path: paths[id], tobbleProject: "room_a"}};
      },
    },
    getRunner: () => scriptedRunner(HANG),
    killGraceMs: 50,
    onConnected,
    ...options,
  });
  onTestFinished(registration.shutdown);
  return {
    ...registration,
    path,
    otherPath,
    page,
    otherPage,
    stranger,
    invoke,
    onConnected,
    connect: (id = "a", from = page) => invoke(from, "kivo:tobble:connect", [id, "room_a"]),
    cancel: (id: string) => invoke(page, "kivo:tobble:cancel", [id]),
  };
}

async function processesIn(folder: string): Promise<number[]> {
  await expect.poll(() => existsSync(join(folder, "ready"))).toBe(true);
  return ["tool", "child"].map(name => Number(readFileSync(join(folder, name), "utf8")));
}

test("runs the CLI in the checkout with nothing but the allow-listed environment", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const allowed = {HOME: "/home/ada", SSH_AUTH_SOCK: "/agent", https_proxy: "http://proxy"};
  for (const name of Object.keys(process.env)) vi.stubEnv(name, undefined);
  const source = {
    ...allowed,
    PATH: "bin:/usr/bin:/own:/usr/bin",
    GIT_DIR: "/x",
    NODE_OPTIONS: "-x",
    API_KEY: "secret",
  };
  for (const [name, value] of Object.entries(source)) vi.stubEnv(name, value);
  const script = `fs.writeFileSync("seen", JSON.stringify([process.argv.slice(1), process.env])); console.log("Warning: none")`;
  const {path, connect, onConnected} = setUp({
    getRunner: () => ({file: process.execPath, args: ["-e", script], env: {RUNNER: "1"}}),
  });

  expect(await connect()).toEqual({
    ok: true,
    value: {project: "room_a", warning: "Warning: none", note: null},
  });
  expect(onConnected).toHaveBeenCalledExactlyOnceWith({path, project: "room_a"});
  // macOS adds this variable to every process.
  const [args, {__CF_USER_TEXT_ENCODING, ...env}] = JSON.parse(readFileSync(join(path, "seen"), "utf8"));
  expect(args).toEqual(["connect", "--project", "room_a"]);
  expect(env).toEqual({
    ...allowed,
    PATH: "/usr/bin:/own:/opt/homebrew/bin:/usr/local/bin:/bin:/usr/sbin:/sbin",
    GIT_TERMINAL_PROMPT: "0",
    RUNNER: "1",
    TOBBLE_CONNECT_TIMEOUT_SECONDS: "60",
  });
});

test("rejects untrusted senders, malformed arguments and unknown checkouts", async () => {
  const {invoke, page, stranger, connect} = setUp();
  for (const channel of ["kivo:tobble:connect", "kivo:tobble:register", "kivo:tobble:cancel"] as const) {
    await expect(invoke(stranger, channel, ["a", "room_a"])).rejects.toThrow("Untrusted window");
    for (const args of [[], [1], ["a", "--force"], ["a", "room_a", "extra"]])
      expect(await invoke(page, channel, args)).toMatchObject(failed("INVALID_REQUEST"));
  }
  expect(await connect("gone")).toMatchObject({error: {code: "CHECKOUT", message: "Refresh the list."}});
});

test("allows one Connect per folder, and cancelling it ends its whole process group", async () => {
  const {path, connect, cancel, onConnected, hasActiveWork} = setUp();
  const first = connect();
  expect(await connect()).toMatchObject(failed("BUSY"));
  const processes = await processesIn(path);
  expect(await connect("alias")).toMatchObject(failed("BUSY"));
  expect(processes.filter(isRunning)).toHaveLength(2);

  expect(await cancel("alias")).toEqual({ok: true, value: {cancelled: true}});
  expect(await first).toMatchObject(failed("CANCELLED"));
  await expect.poll(() => processes.filter(isRunning)).toEqual([]);
  expect(await cancel("a")).toEqual({ok: true, value: {cancelled: false}});
  expect(onConnected).not.toHaveBeenCalled();
  expect(hasActiveWork()).toBe(false);
});

test("a closing window cancels only its own Connect; shutdown cancels all and refuses new ones", async () => {
  const {connect, page, otherPage, otherPath, invalidateSender, shutdown} = setUp();
  const [scanning, other] = [connect("slow"), connect("b", otherPage)];
  const processes = await processesIn(otherPath);
  await invalidateSender(page);
  expect(await scanning).toMatchObject(failed("CANCELLED"));
  expect(processes.filter(isRunning)).toHaveLength(2);
  await shutdown();
  expect(await Promise.all([other, connect()])).toMatchObject([failed("CANCELLED"), failed("CANCELLED")]);
  await expect.poll(() => processes.filter(isRunning)).toEqual([]);
});

test.for<[string, Partial<TobbleConnectOptions>]>([
  ["GITHUB_SIGN_IN", {beforeConnect: () => Promise.reject(githubError("SIGN_IN"))}],
  ["GITHUB_LOCAL_CREDENTIALS", {beforeConnect: () => Promise.reject(new CredentialsUnavailableError())}],
  ["INTERNAL", {beforeConnect: () => Promise.reject(new PublicError("Prepare first."))}],
  ["UNAVAILABLE", {getRunner: () => ({file: "/no/such/program", args: [], env: {}})}],
  ["TIMEOUT", {getRunner: () => scriptedRunner("trap 'exit 0' TERM; sleep 300 & wait"), timeoutMs: 200}],
])("fails with %s", async ([code, options]) => {
  const {connect, onConnected} = setUp(options);
  expect(await connect()).toMatchObject(failed(code));
  expect(onConnected).not.toHaveBeenCalled();
});

test("registers a folder only for the project that its Git configuration names", async () => {
  const full = {ok: false, error: {code: "FULL", message: "Full.", retryable: false}} as const;
  const onRegister = vi.fn(async () => full);
  const {invoke, page, path} = setUp({onRegister});
  expect(await invoke(page, "kivo:tobble:register", ["a", "room_b"])).toMatchObject(failed("NOT_CONNECTED"));
  expect(await invoke(page, "kivo:tobble:register", ["a", "room_a"])).toEqual(full);
  expect(onRegister).toHaveBeenCalledExactlyOnceWith({path, project: "room_a"});
});
