import {expect, test} from "vitest";
import {createCallLog} from "../testing/call-log.ts";
import {createTobbleWiring} from "./tobble-wiring.ts";

const folders = [
  {path: "/a", project: "a"},
  {path: "/b", project: "b"},
  {path: "/c", project: "c"},
];

function setUp({isPackaged = false} = {}) {
  const {record, recorder, failing, taken} = createCallLog();
  const state = {stopping: false, stopAt: ""};
  const wiring = createTobbleWiring({
    services: {
      readRegistry: async () => folders,
      installLauncher: async ({mode}) => {
        record(`launcher ${mode}`);
        return {status: "installed", launcher: "/bin/tobble", links: [], warning: null};
      },
      launcherReady: install => install?.status === "installed",
      runnerFor: ({install}) => ({file: install?.launcher ?? "/application", args: [], env: {}}),
    },
    github: {resumeCredentials: recorder("github resumeCredentials")},
    memory: {
      register: async ({path}) => {
        state.stopping = path === state.stopAt;
        record(`memory register ${path}`);
      },
    },
    catchUpSync: () => record("refresh catchUp"),
    app: {isPackaged, getAppPath: () => "/application"},
    isPrimary: true,
    registryFile: "/data/connected-repos.json",
    isStopping: () => state.stopping,
  });
  return {wiring, state, failing, taken};
}

test("catch-up registers connected folders until a quit or account change starts", async () => {
  const {wiring, state, failing, taken} = setUp();
  failing.add("memory register /a").add("github resumeCredentials");
  await wiring.catchUpTobble();
  const steps = ["github resumeCredentials", "refresh catchUp"];
  expect(taken()).toEqual([...steps, ...folders.map(({path}) => `memory register ${path}`)]);

  state.stopAt = "/a";
  await wiring.catchUpTobble();
  expect(taken()).toEqual([...steps, "memory register /a"]);
  await wiring.catchUpTobble();
  expect(taken()).toEqual([]);
});

test("Connect installs the launcher first, in a packaged build only", async () => {
  const {wiring, taken} = setUp({isPackaged: true});
  expect((await wiring.tobbleRunner()).file).toBe("/application");
  expect((await wiring.tobbleRunner({install: true})).file).toBe("/bin/tobble");
  await wiring.tobbleRunner({install: true});
  expect(taken()).toEqual(["launcher install"]);
  expect((await setUp().wiring.tobbleRunner({install: true})).file).toBe("/application");
});
