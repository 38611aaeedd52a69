import {spawn, spawnSync} from "node:child_process";
import {rm} from "node:fs/promises";
import {createRequire} from "node:module";
import {join} from "node:path";
import {createInterface} from "node:readline";
import type {ServiceOptions} from "#standins/service/service.ts";
import {startTerminalService} from "#standins/service/terminal.ts";
import {buildProgram} from "./build.ts";

/**
 * Opens Lumora, signed out, with a small service of its own on this computer: as the desktop program where its
 * runtime can run, else in a browser.
 */

const root = join(import.meta.dirname, "..");
const PORT = 3001;

/** The desktop runtime's executable, where it runs; its package fetches it the first time that it is asked. */
function findRuntime(): string | undefined {
  const hasScreen = process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  if (!hasScreen) return undefined;
  try {
    const executable = createRequire(import.meta.url)("electron");
    // The system may lack a library that it needs.
    return spawnSync(executable, ["--version"]).status === 0 ? executable : undefined;
  } catch {
    return undefined;
  }
}

/** On its usual port, so that a browser remembers what it was told about the certificate. */
async function startService(options: ServiceOptions, onLink?: (link: string) => void) {
  try {
    return await startTerminalService({...options, port: PORT}, onLink);
  } catch (error) {
    if (!(error instanceof Error && "code" in error && error.code === "EADDRINUSE")) throw error;
    return startTerminalService(options, onLink);
  }
}

async function openDesktop(executable: string): Promise<void> {
  let lastLink: string | undefined;
  const service = await startService({}, link => {
    lastLink = link;
    console.log("Press Enter to open it in Lumora.");
  });
  const userData = join(root, ".cache/desktop");
  // The service forgets its accounts when it ends; a kept account could only be refused.
  await rm(userData, {recursive: true, force: true});
  const launch = (...links: string[]) =>
    spawn(
      executable,
      [
        // The folder, not the entry file: Electron takes the app path and version from its package.json.
        root,
        `--ignore-certificate-errors-spki-list=${service.certificate().spkiDigest}`,
        ...links,
      ],
      {
        stdio: ["ignore", "inherit", "inherit"],
        env: {
          ...process.env,
          KIVO_API_URL: service.address(),
          KIVO_COLLAB_URL: service.collaborationAddress(),
          KIVO_USER_DATA_DIR: userData,
          NODE_EXTRA_CA_CERTS: service.certificate().file,
        },
      },
    );
  createInterface({input: process.stdin}).on("line", () => {
    if (lastLink) launch(lastLink);
  });
  const program = launch();
  program.on("exit", code => void service.stop().then(() => process.exit(code ?? 0)));
}

await buildProgram();
const executable = findRuntime();
if (executable) await openDesktop(executable);
else {
  console.log("The desktop runtime cannot run here, so Lumora opens in a browser.");
  const service = await startService({interfaceFolder: join(root, "dist/interface")});
  console.log(
    `Open ${service.address()} — your browser will ask about the certificate, made on this computer.`,
  );
}
