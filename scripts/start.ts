/** Builds and opens Lumora against the stand-in service: in Electron if it can run here, otherwise in a browser. */
import {join} from "node:path";
import {buildProgram} from "./build.ts";
import {findElectron, launchElectron, printBrowserUrl, startService} from "./launcher.ts";

await buildProgram();
const electron = findElectron();
if (electron) await launchElectron(electron, await startService({}));
else {
  console.log("Electron cannot run here, so Lumora is served to a browser instead.");
  const service = await startService({interfaceFolder: join(import.meta.dirname, "../dist/interface")});
  printBrowserUrl(service.address());
}
