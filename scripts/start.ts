/**
 * Builds Lumora and runs it: in Electron if that can run here, otherwise served to a browser. It uses the service at
 * KIVO_API_URL and KIVO_COLLAB_URL if both are set, and the stand-in service otherwise.
 *
 *   npm start [-- --github]
 */
import {join} from "node:path";
import {parseArgs} from "node:util";
import {build, preview} from "vite";
import {buildProgram} from "./build.ts";
import {
  findElectron,
  launchElectron,
  launchWithStandIn,
  openEnteredLinks,
  printBrowserUrl,
  startService,
} from "./launcher.ts";

const root = join(import.meta.dirname, "..");
const {values} = parseArgs({options: {github: {type: "boolean"}}});
const {KIVO_API_URL, KIVO_COLLAB_URL} = process.env;
if (!KIVO_API_URL !== !KIVO_COLLAB_URL) {
  console.error("Set both KIVO_API_URL and KIVO_COLLAB_URL to use your own service, or neither.");
  process.exit(1);
}
for (const [name, url] of Object.entries({KIVO_API_URL, KIVO_COLLAB_URL}))
  if (url && !URL.parse(url)?.host) {
    console.error(`${name} must be a complete URL, starting with its scheme: ${url}`);
    process.exit(1);
  }

/** Without a shell to supply them, the service's addresses are compiled into the renderer. */
async function serveForService(serviceUrl: string, collaborationUrl: string): Promise<void> {
  Object.assign(process.env, {VITE_SERVICE_URL: serviceUrl, VITE_COLLABORATION_URL: collaborationUrl});
  const config = {root, logLevel: "warn", build: {outDir: join(root, ".cache/interface")}} as const;
  await build(config);
  const {resolvedUrls} = await preview({...config, preview: {host: "127.0.0.1"}});
  console.log(
    `Open ${resolvedUrls?.local[0]} in a browser. The service must allow requests from that origin.`,
  );
}

await buildProgram();
const electron = findElectron();
if (!electron)
  console.log("Electron cannot run here, so Lumora is served to a browser, without desktop features.");

if (KIVO_API_URL && KIVO_COLLAB_URL) {
  console.log(`Using the service at ${KIVO_API_URL}.`);
  if (electron) {
    console.log("To sign in, paste the orbelle: link from your e-mail here and press Enter.");
    openEnteredLinks(link => launchElectron(electron, [link]));
    launchElectron(electron).on("exit", code => process.exit(code ?? 0));
  } else await serveForService(KIVO_API_URL, KIVO_COLLAB_URL);
} else if (electron) {
  const githubFolder = values.github ? join(root, ".cache/github") : undefined;
  if (githubFolder)
    console.log("GitHub is simulated until this command ends. Connect only throwaway folders.");
  await launchWithStandIn(electron, await startService({githubFolder}));
} else {
  const service = await startService({interfaceFolder: join(root, "dist/interface")});
  printBrowserUrl(service.address());
}
