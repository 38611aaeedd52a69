// Installs missing packages, so that the npm scripts work on a fresh checkout. Plain JavaScript, because it
// runs on the system's Node before the project's own is installed.
import {spawnSync} from "node:child_process";
import {createHash} from "node:crypto";
import {existsSync, readFileSync, writeFileSync} from "node:fs";

if (process.platform === "win32") {
  console.error("Lumora runs on macOS and Linux only.");
  process.exit(1);
}

const stamp = "node_modules/.installed";
const wanted = createHash("sha256").update(readFileSync("package-lock.json")).digest("hex");

if (!existsSync(stamp) || readFileSync(stamp, "utf8") !== wanted) {
  console.log("Installing packages…");
  const {status} = spawnSync("npm", ["ci", "--loglevel=error"], {stdio: ["ignore", "inherit", "inherit"]});
  if (status !== 0) {
    console.error("\nLumora's packages could not be installed. Is the network reachable?");
    process.exit(1);
  }
  writeFileSync(stamp, wanted);
}
