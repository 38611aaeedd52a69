/*
 * Exercises the version store through whole launches of an updater on a temporary installation.
 * Most tests build up versions, damage or age something on disk, and then launch again on the same
 * directory, which stands for a restart. They compare the saved record, the folders left on disk
 * and the state in memory, because these must agree after each launch.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {createInstallation} from "../testing/installation.ts";
import {release, resigned} from "../testing/releases.ts";
import {emptyRecord, normalizeRecord} from "./record.ts";

test("a damaged record is repaired", () => {
  // An unknown format discards the whole record, even though `current` holds a valid version.
  expect(normalizeRecord({format: 2, current: "1.1.0"})).toEqual(emptyRecord());
  // With a known format, each bad field is repaired alone. `previous` and `staged` repeat
  // `current`, `awaitingHealth` names a version that is not current, and `lastAccepted` is no
  // version, so all four fall back to empty. A reason of 65 characters is cut to 64, and 5000
  // failures are capped at 1000. Entries with a wrong type, a bad version, or a negative or
  // fractional count are dropped.
  expect(
    normalizeRecord({
      format: 1,
      current: "1.1.0",
      previous: "1.1.0",
      staged: "1.1.0",
      awaitingHealth: "1.2.0",
      lastAccepted: "../..",
      quarantined: {
        "1.0.1": {reason: "r".repeat(65), at: "now"},
        "1.0.2": {reason: 1, at: ""},
        x: {reason: "", at: ""},
      },
      failures: {"1.0.1": 5000, "1.0.2": -1, "1.0.3": 1.5},
    }),
  ).toEqual({
    ...emptyRecord(),
    current: "1.1.0",
    quarantined: {"1.0.1": {reason: "r".repeat(64), at: "now"}},
    failures: {"1.0.1": 1000},
  });
});

/** 1.1.0 is previous, 1.2.0 is current and 1.3.0 is staged. */
async function withThreeVersions() {
  const installation = createInstallation();
  const updater = await installation.launch();
  // Accepting 1.2.0 after 1.1.0 moves 1.1.0 into the `previous` slot, which gives the later tests
  // a fallback.
  for (const version of ["1.1.0", "1.2.0"]) await updater.advance(version, "accepted");
  await updater.advance("1.3.0", "staged");
  const folderOf = (version: string) => join(installation.directory, "versions", version);
  return {...installation, updater, folderOf};
}

const flipByte = (name: string) => (folder: string) => {
  const bytes = readFileSync(join(folder, name));
  // Flips the lowest bit of byte 100, so the length stays the same and a size check alone would
  // not notice. The file needs at least 101 bytes, or the read throws.
  bytes.writeUInt8(bytes.readUInt8(100) ^ 1, 100);
  writeFileSync(join(folder, name), bytes);
};
/**
 * The changed manifest is signed again, so its signature passes and the rejection has to come from
 * the manifest rules or the compatibility gate.
 */
const withReceipt = (changes: object) => (folder: string, version: string) =>
  writeFileSync(join(folder, "manifest.yml"), resigned(version, changes).envelope);

type Damage = (folder: string, version: string) => void;

// The last two columns are the quarantine reasons expected for 1.2.0 as current and 1.3.0 as
// staged. `undefined` means that the version is removed without being quarantined, so the same
// release could be offered again.
test.each<[string, Damage, current: string | undefined, staged: string | undefined]>([
  ["a changed file", flipByte("assets/main.js"), "verification", "verification"],
  ["a changed receipt", flipByte("manifest.yml"), "verification", "verification"],
  ["a missing file", folder => rmSync(join(folder, "index.html")), "verification", "verification"],
  [
    "a file replaced by a symlink",
    folder => {
      // The link leads to the original bytes, so comparing contents through it would succeed. The
      // link itself has to be refused.
      renameSync(join(folder, "index.html"), join(folder, "real.html"));
      symlinkSync("real.html", join(folder, "index.html"));
    },
    "verification",
    "verification",
  ],
  [
    "another version's receipt",
    folder => writeFileSync(join(folder, "manifest.yml"), release("1.9.0").envelope),
    "verification",
    "verification",
  ],
  ["a missing folder", folder => rmSync(folder, {recursive: true}), "verification", undefined],
  ["another bridge", withReceipt({bridge: 2}), "incompatible", undefined],
  ["a signed manifest that breaks our rules", withReceipt({note: 1}), undefined, undefined],
])("%s removes the version at the next launch", async (_, damage, currentReason, stagedReason) => {
  const {launch, folderOf, folders, saved} = await withThreeVersions();
  // Damages both the current and the staged version, which leaves 1.1.0 as the one usable
  // fallback.
  for (const version of ["1.2.0", "1.3.0"]) damage(folderOf(version), version);
  expect((await launch()).activeVersion()).toBe("1.1.0");
  expect(folders()).toEqual(["1.1.0"]);
  const {quarantined} = saved();
  expect([quarantined["1.2.0"]?.reason, quarantined["1.3.0"]?.reason]).toEqual([currentReason, stagedReason]);
});

test("the built-in interface is used if the fallback is damaged too", async () => {
  const {launch, folderOf} = await withThreeVersions();
  for (const version of ["1.1.0", "1.2.0"]) flipByte("assets/main.js")(folderOf(version));
  // Without this option the launch would apply 1.3.0 and hide that both older versions were
  // rejected.
  const updater = await launch({applyStagedAtBoot: false});
  expect(updater.getRecord()).toMatchObject({current: null, previous: null, staged: "1.3.0"});
});

test("a staged version is applied at launch, and awaits its health check across launches", async () => {
  const {launch, folders, saved} = await withThreeVersions();
  expect((await launch()).getState()).toMatchObject({status: "applied", version: "1.3.0"});
  // No health report arrives between the launches, so the second one must keep `awaitingHealth`.
  // Applying 1.3.0 moved 1.2.0 to `previous`, and 1.1.0 lost its folder because no slot names it
  // any more.
  await launch();
  expect(saved()).toMatchObject({current: "1.3.0", previous: "1.2.0", awaitingHealth: "1.3.0"});
  expect(folders()).toEqual(["1.2.0", "1.3.0"]);
});

test("an application update deletes the interfaces that it has caught up with", async () => {
  const {launch, folders, saved} = await withThreeVersions();
  // The app version equals the newest interface, so all three are obsolete. `lastAccepted` stays
  // at 1.2.0, because 1.3.0 was staged but never accepted.
  await launch({app: {getVersion: () => "1.3.0", isPackaged: true}});
  expect(saved()).toEqual({...emptyRecord(), lastAccepted: "1.2.0"});
  expect(folders()).toEqual([]);
});

test("two failures of an accepted version in one launch quarantine it at the next", async () => {
  const {launch, updater, saved} = await withThreeVersions();
  await updater.markFailed("1.2.0");
  const second = await launch({applyStagedAtBoot: false});
  // The failure from the first launch does not carry over, so the count starts again at 1.
  expect(await second.markFailed("1.2.0")).toEqual({quarantined: false, failures: 1});
  await second.markFailed("1.2.0");
  // The second failure leaves the running version active. The switch to 1.1.0 waits for the next
  // launch.
  expect(second.activeVersion()).toBe("1.2.0");

  const third = await launch({applyStagedAtBoot: false});
  expect(saved()).toMatchObject({current: "1.1.0", quarantined: {"1.2.0": {reason: "repeated-failures"}}});
  // Accepting the newer 1.3.0 clears the quarantine entry of 1.2.0.
  await third.advance("1.3.0", "accepted");
  expect(saved().quarantined).toEqual({});
});

test("leftovers are removed once they are an hour old", async () => {
  const {launch, directory} = createInstallation();
  // One fixed time serves both the file dates and the launch, so a slow run cannot push the
  // 59-minute entries past the limit.
  const now = Date.now();
  for (const minutes of [59, 61])
    for (const name of [`staging/${minutes}`, `state.json.${minutes}.tmp`]) {
      const time = new Date(now - minutes * 60_000);
      mkdirSync(join(directory, name), {recursive: true});
      utimesSync(join(directory, name), time, time);
    }
  await launch({now: () => now});
  expect(readdirSync(directory, {recursive: true}).sort()).toEqual([
    "staging",
    "staging/59",
    "state.json",
    "state.json.59.tmp",
    "versions",
  ]);
});
