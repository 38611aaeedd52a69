/** Git's credential helper for the relay. Git runs it as `<program> <configuration file> get|store|erase`. */
import {CREDENTIALS_UNAVAILABLE} from "./broker-error.ts";
import {resolveCredentials} from "./git-credential-helper.ts";

const [configPath = "", operation] = process.argv.slice(2);

// Nothing is ever stored, so there is nothing to do for the other operations.
if (operation === "get") {
  try {
    const {username, password} = await resolveCredentials(configPath, process.stdin);
    process.stdout.write(`username=${username}\npassword=${password}\n\n`);
  } catch {
    process.stderr.write(`${CREDENTIALS_UNAVAILABLE}\n`);
    process.exitCode = 1;
  }
}
