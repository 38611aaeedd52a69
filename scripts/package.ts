/**
 * Builds the macOS disk image, the update archive and the feed file into release/.
 *
 *   npm run package [-- --check]
 *
 * --check stages the application and validates the configuration, and works on any system. Signing reads CSC_LINK
 * and CSC_KEY_PASSWORD; notarisation reads APPLE_API_KEY, APPLE_API_KEY_ID and APPLE_API_ISSUER.
 */
import {execFileSync} from "node:child_process";
import {createRequire} from "node:module";
import {join} from "node:path";
import {parseArgs} from "node:util";
import shellConfiguration from "#shell/configuration.json" with {type: "json"};
import {buildProgram} from "./build.ts";
import {stageApplication} from "./release/application-bundle.ts";

const tools = join(import.meta.dirname, "../packaging");
const project = join(import.meta.dirname, "../.cache/package");

const {values} = parseArgs({options: {check: {type: "boolean"}}});
if (!values.check && process.platform !== "darwin") {
  console.error("The installer can only be built on macOS. `npm run package -- --check` works anywhere.");
  process.exit(1);
}
if (shellConfiguration.rendererUpdateKeys.length === 0)
  console.warn("shell/configuration.json pins no key, so this build will not take interface updates.");

execFileSync(process.execPath, [join(import.meta.dirname, "prepare.mjs")], {cwd: tools, stdio: "inherit"});
await buildProgram();
const configuration = await stageApplication(project);

const require = createRequire(join(tools, "package.json"));
if (values.check) {
  await require("app-builder-lib/out/util/config/config").validateConfiguration(configuration, {});
  console.log(`The configuration is valid. The application is staged in ${project}.`);
} else await require("electron-builder").build({projectDir: project, mac: [], publish: "never"});
