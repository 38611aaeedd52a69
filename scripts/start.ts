/**
 * Builds and opens Lumora against the stand-in service: in Electron if it can run here, otherwise in a browser.
 *
 *   npm start [-- --github]
 */
import {join} from "node:path";
import {parseArgs} from "node:util";
import {buildProgram} from "./build.ts";
import {findElectron, launchElectron, printBrowserUrl, startService} from "./launcher.ts";

const {values} = parseArgs({options: {github: {type: "boolean"}}});
const githubFolder = values.github ? join(import.meta.dirname, "../.cache/github") : undefined;
if (githubFolder) console.log("GitHub is simulated until this command ends. Connect only throwaway folders.");

await buildProgram();
const electron = findElectron();
if (electron) await launchElectron(electron, await startService({githubFolder}));
else {
  console.log("Electron cannot run here, so Lumora is served to a browser instead.");
  const service = await startService({interfaceFolder: join(import.meta.dirname, "../dist/interface")});
  printBrowserUrl(service.address());
}
