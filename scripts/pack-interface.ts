/**
 * Packs and signs the built interface as an update, into a folder to upload to the feed.
 *
 *   npm run pack:interface -- --version <v> [--key <file>] [--min-shell <v>] [--from <folder>] [--out <folder>]
 *
 * The Ed25519 private key is PEM text, from --key or from LUMORA_UPDATE_KEY. To create one:
 *
 *   openssl genpkey -algorithm ed25519 -out <a file outside this repository>
 */
import {createPrivateKey} from "node:crypto";
import {mkdir, readFile, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {parseArgs} from "node:util";
import application from "#package.json" with {type: "json"};
import {readConfiguration} from "#shell/configuration.ts";
import {ENVELOPE_NAME} from "#shell/updates/format/envelope.ts";
import {isNewer, isVersion} from "#shell/updates/format/versions.ts";
import {packInterface, pinnedKeyOf, readInterfaceFiles} from "./release/interface-package.ts";

const root = join(import.meta.dirname, "..");

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

const {values} = parseArgs({
  options: {
    version: {type: "string"},
    key: {type: "string"},
    "min-shell": {type: "string", default: application.version},
    from: {type: "string", default: join(root, "dist/interface")},
    out: {type: "string", default: join(root, "release")},
  },
});
const {version, "min-shell": minShellVersion, out} = values;
if (!isVersion(version) || !isVersion(minShellVersion)) fail("Versions look like 1.2.3 or 1.2.3-beta.4.");
if (!isNewer(version, minShellVersion))
  fail(`--version must be above ${minShellVersion}, or no application would install it.`);

const pem = values.key ? await readFile(values.key, "utf8") : process.env.LUMORA_UPDATE_KEY;
if (!pem) fail("Pass the signing key with --key <file> or in LUMORA_UPDATE_KEY.");
const privateKey = createPrivateKey(pem);
if (privateKey.asymmetricKeyType !== "ed25519") fail("The signing key must be an Ed25519 key.");

const files = await readInterfaceFiles(values.from);
const {manifest, envelope, archive} = packInterface({files, version, minShellVersion, privateKey});
await mkdir(out, {recursive: true});
await writeFile(join(out, manifest.archive.name), archive);
await writeFile(join(out, ENVELOPE_NAME), envelope);
console.log(`Packed ${files.length} files (${archive.length} bytes) into ${out}.`);
console.log(`Upload ${manifest.archive.name} first, then ${ENVELOPE_NAME}.`);

const pinned = pinnedKeyOf(privateKey);
const {rendererUpdateKeys} = readConfiguration(join(root, "shell/configuration.json"), {});
if (!rendererUpdateKeys.some(({id}) => id === pinned.id))
  console.warn(
    `This build does not trust the key. Add it to rendererUpdateKeys in shell/configuration.json:\n${JSON.stringify(pinned)}`,
  );
