/**
 * Mutates interface updates, and kills the updater between any two file operations.
 *
 *   npm run fuzz -- updates [--seed 1] [--mutations 100000] [--kills 300]
 */
import assert from "node:assert/strict";
import {spawnSync} from "node:child_process";
import {cpSync, mkdtempSync, readFileSync, rmSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {parseArgs} from "node:util";
import {serialize} from "node:v8";
import {readArchive} from "#shell/updates/format/archive-reader.ts";
import {preparePinnedKeys, verifyEnvelope} from "#shell/updates/format/envelope.ts";
import {filesOf, installedUpdater, release, SIGNING_KEY, serving} from "#shell/updates/testing/releases.ts";
import {pinnedKeyOf} from "../release/interface-package.ts";
import type {InterruptedUpdate} from "./support/interrupted-update.ts";
import {createRandom} from "./support/random.ts";

const {values} = parseArgs({
  options: {
    seed: {type: "string", default: "1"},
    mutations: {type: "string", default: "100000"},
    kills: {type: "string", default: "300"},
  },
});
const random = createRandom(Number(values.seed));
const keys = [pinnedKeyOf(SIGNING_KEY)];
const next = release("1.3.0");

function mutate(original: Buffer): Buffer {
  const at = random.number(original.length);
  const before = original.subarray(0, at);
  const skipping = (count: number) => original.subarray(at + count);
  const from = random.number(original.length);
  const mutated = Buffer.concat(
    random.pick([
      [before, Buffer.of((original[at] ?? 0) ^ (1 << random.number(8))), skipping(1)],
      [before, Buffer.alloc(4, random.pick([0, 0xff])), skipping(4)],
      [before, Buffer.of(random.number(256)), skipping(0)],
      [before, skipping(1 + random.number(40))],
      [before, original.subarray(from, from + 46), skipping(46)],
    ]),
  );
  return random.oneIn(3) ? mutate(mutated) : mutated;
}

/** A mutation may be accepted only if it is harmless: the reader must return exactly the signed content. */
function fuzzReader(name: string, original: Buffer, read: (bytes: Buffer) => unknown, refusal: RegExp): void {
  const signed = read(original);
  let harmless = 0;
  for (let run = 0; run < Number(values.mutations); run++) {
    const mutated = mutate(original);
    let content: unknown;
    try {
      content = read(mutated);
    } catch (error) {
      assert.match(String(error), refusal, `${name} crashed its reader: ${mutated.toString("base64")}`);
      continue;
    }
    assert.deepEqual(content, signed, `${name} was wrongly accepted: ${mutated.toString("base64")}`);
    harmless++;
  }
  console.log(`${name}: ${values.mutations} mutations, ${harmless} harmless, the rest refused.`);
}

/** Returns the number of file operations if the update finished, or undefined if it was killed. */
function runUpdate(job: InterruptedUpdate): number | undefined {
  const program = join(import.meta.dirname, "support/interrupted-update.ts");
  const {signal, status, stdout, stderr} = spawnSync(process.execPath, [program], {input: serialize(job)});
  if (signal === "SIGKILL") return undefined;
  assert.equal(status, 0, String(stderr));
  return Number(stdout);
}

async function assertUsable({directory, ending, killAt}: InterruptedUpdate): Promise<string> {
  const context = `after a kill at operation ${killAt} of a run that ends in ${ending}`;
  const updater = installedUpdater({directory});
  await updater.initialize();
  assert.notEqual(updater.getState().status, "error", context);
  const reasons = Object.values(updater.getRecord().quarantined).map(({reason}) => reason);
  assert.ok(!reasons.includes("verification"), `A version was left incomplete ${context}`);
  const root = updater.activeRoot();
  if (!root) {
    assert.equal(ending, "useBuiltIn", `The installed interface was lost ${context}`);
    return "built-in";
  }
  assert.notEqual(root.version, "1.1.0", `The interface was rolled back ${context}`);
  for (const {path, data} of filesOf(root.version))
    assert.deepEqual(readFileSync(join(root.dir, path)), data);
  return root.version;
}

async function fuzzKills(folder: string): Promise<void> {
  const [template, directory] = [join(folder, "template"), join(folder, "store")];
  for (const version of ["1.1.0", "1.2.0"]) {
    const updater = installedUpdater({directory: template, fetch: serving(release(version))});
    await updater.check();
    await updater.apply();
    await updater.markHealthy(version);
  }
  const prepare = (ending: InterruptedUpdate["ending"], killAt: number): InterruptedUpdate => {
    rmSync(directory, {recursive: true, force: true});
    cpSync(template, directory, {recursive: true});
    return {directory, keys, published: next, ending, killAt};
  };
  const scenarios = (["markHealthy", "markFailed", "useBuiltIn"] as const).map(ending => ({
    ending,
    operations: runUpdate(prepare(ending, Number.POSITIVE_INFINITY)) ?? 0,
  }));

  const outcomes: Record<string, number> = {};
  for (let run = 0; run < Number(values.kills); run++) {
    const {ending, operations} = random.pick(scenarios);
    const job = prepare(ending, 1 + random.number(operations));
    assert.equal(runUpdate(job), undefined, "The updater was not killed");
    const active = await assertUsable(job);
    outcomes[active] = (outcomes[active] ?? 0) + 1;
  }
  console.log(`Kills: ${values.kills}, spread over`, scenarios, "; the next launch ran", outcomes);
}

const pinned = preparePinnedKeys(keys);
fuzzReader("Envelope", next.envelope, bytes => verifyEnvelope(bytes, pinned), /Invalid envelope|No trusted/);
// The archive's own digest would catch every mutation, so the reader is tested without that protection.
const readMutated = (bytes: Buffer) => readArchive(bytes, {...next.manifest, archive: {size: bytes.length}});
fuzzReader("Archive", next.archive, readMutated, /Invalid renderer archive/);

const folder = mkdtempSync(join(tmpdir(), "lumora-fuzz-"));
await fuzzKills(folder).finally(() => rmSync(folder, {recursive: true, force: true}));
