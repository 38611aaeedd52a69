// Installs what a fresh checkout lacks, so that `npm start` and `npm test` work from those words alone.
// Plain JavaScript: it runs on whatever Node called npm, before the project's own is there.
import {spawnSync} from "node:child_process";
import {createHash} from "node:crypto";
import {existsSync, readFileSync, writeFileSync} from "node:fs";
import {delimiter, join} from "node:path";

const root = join(import.meta.dirname ?? new URL(".", import.meta.url).pathname, "..");
const stampFile = join(root, "node_modules", ".installed");

function run(program, args, purpose) {
  const {status, error} = spawnSync(program, args, {cwd: root, stdio: ["ignore", "inherit", "inherit"]});
  if (status === 0) return;
  console.error(`\nLumora could not ${purpose}${error ? ` (${error.message})` : ""}.`);
  process.exit(1);
}

const wanted = createHash("sha256")
  .update(readFileSync(join(root, "package-lock.json")))
  .digest("hex");
if (!existsSync(stampFile) || readFileSync(stampFile, "utf8") !== wanted) {
  console.log("Installing packages…");
  run(
    "npm",
    ["ci", "--no-fund", "--no-audit", "--loglevel=error"],
    "install its packages; is the network reachable?",
  );
  writeFileSync(stampFile, wanted);
}

const browsers = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome"];
const hasBrowser =
  process.env.CHROMIUM_PATH ||
  (process.env.PATH ?? "")
    .split(delimiter)
    .some(folder => browsers.some(name => existsSync(join(folder, name))));
if (!hasBrowser) {
  if (process.getuid?.() === 0 && existsSync("/usr/bin/apt-get")) {
    console.log("Installing Chromium…");
    run("apt-get", ["update", "-qq"], "refresh the package lists");
    run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", "chromium"], "install Chromium");
  } else {
    console.error("Lumora needs Chromium. Install it, or set CHROMIUM_PATH to its executable.");
    process.exit(1);
  }
}
