/*
 * Tests version order, envelope signatures, manifest fields and the gate that decides whether the
 * application may run an update. One generated release supplies the valid data, and the failing
 * cases are made by changing parts of it. The envelope cases pin the key of `SIGNING_KEY`, so the
 * release's own signature is accepted while one from a new key is not.
 */
import {sign} from "node:crypto";
import {describe, expect, test} from "vitest";
import {pinnedKeyOf} from "#scripts/release/interface-package.ts";
import {newSigningKey, release, SIGNING_KEY} from "../testing/releases.ts";
import {type InterfaceUpdateEnvelope, preparePinnedKeys, verifyEnvelope} from "./envelope.ts";
import {applicable, validateManifest, validatePath} from "./manifest.ts";
import {compareVersions, isVersion} from "./versions.ts";

const json = (value: unknown) => Buffer.from(JSON.stringify(value));
const {manifest, envelope: envelopeBytes} = release("1.1.0");

test("versions compare numerically, with a release above its betas", () => {
  const ascending = [
    "0.9.9",
    "0.10.0",
    "1.2.3-beta.0",
    "1.2.3-beta.9",
    "1.2.3-beta.10",
    "1.2.3",
    "1.2.4-beta.1",
  ];
  // Every pair is compared both ways and with itself: indexes 1 and 3 give sign(-2) = -1, so the
  // list's order is the expected result.
  for (const [i, a] of ascending.entries())
    for (const [j, b] of ascending.entries())
      expect(compareVersions(a, b), `${a} ${b}`).toBe(Math.sign(i - j));
  expect(compareVersions("01.2.3", "1.2.3")).toBe(0);
  // The last two strings fail on different limits: 2 ** 53 is one above the largest safe integer,
  // while 61 zeros make 65 characters, one over the maximum of 64.
  expect(
    ["1.2", "1.2.3-rc.1", "1.2.3\n", `1.2.${2 ** 53}`, `1.2.${"0".repeat(61)}`, 1].filter(isVersion),
  ).toEqual([]);
  expect(() => compareVersions("1.2.3", "v1")).toThrow("Invalid renderer version");
});

describe("envelopes", () => {
  const pinned = pinnedKeyOf(SIGNING_KEY);
  const keys = preparePinnedKeys([pinned]);
  const envelope: InterfaceUpdateEnvelope = JSON.parse(envelopeBytes.toString());
  const [trusted] = envelope.signatures;
  const [foreign] = JSON.parse(release("1.1.0", newSigningKey()).envelope.toString()).signatures;
  const payload = Buffer.from(envelope.payload, "base64");
  const signedWithPrefix = (prefix: string) => ({
    ...trusted,
    signature: sign(null, Buffer.concat([Buffer.from(prefix), payload]), SIGNING_KEY).toString("base64"),
  });

  test("one trusted signature suffices, in any position", () => {
    // The prefix is spelled out, so changing the manifest format's name, which would invalidate
    // existing signatures, fails here.
    const own = signedWithPrefix("lumora-renderer-manifest/1\n");
    for (const signatures of [
      [foreign, own],
      [own, foreign],
    ])
      expect(verifyEnvelope(json({...envelope, signatures}), keys)).toEqual({payload, keyId: pinned.id});
  });

  // Node would decode the three bad payloads: `QR==` gives the same byte as `QQ==`, and `-_-_` the
  // same bytes as `+/+/`. They fail because encoding the bytes again gives different text.
  test.each([
    ["an extra member", {note: 1}, "Invalid envelope"],
    ["another format", {format: "lumora-renderer-envelope/2"}, "Invalid envelope"],
    ["non-zero padding bits", {payload: "QR=="}, "Invalid envelope payload"],
    ["missing padding", {payload: "QQ"}, "Invalid envelope payload"],
    ["the URL-safe alphabet", {payload: "-_-_"}, "Invalid envelope payload"],
    ["five signatures", {signatures: Array(5).fill(trusted)}, "Invalid envelope signatures"],
    [
      "a malformed second signature",
      {signatures: [trusted, {...foreign, note: 1}]},
      "Invalid envelope signature",
    ],
    [
      "a foreign signature under our key id",
      {signatures: [{...foreign, keyId: pinned.id}]},
      "No trusted signature",
    ],
    ["no domain prefix", {signatures: [signedWithPrefix("")]}, "No trusted signature"],
    [
      "a changed payload",
      {payload: json({...manifest, version: "2.0.0"}).toString("base64")},
      "No trusted signature",
    ],
  ])("rejects %s", (_, changes, message) => {
    // An `Error` object makes `toThrow` compare the whole message; a string would match a part,
    // and "Invalid envelope" is also the start of longer messages.
    expect(() => verifyEnvelope(json({...envelope, ...changes}), keys)).toThrow(new Error(message));
  });

  test("rejects malformed pinned keys", () => {
    for (const list of [[{...pinned, id: foreign.keyId}], [pinned, pinned], [{...pinned, note: 1}]])
      expect(() => preparePinnedKeys(list)).toThrow(new Error("Invalid pinned key"));
    // The count is checked before the keys, so nine copies fail as a list and not as duplicates.
    expect(() => preparePinnedKeys(Array(9).fill(pinned))).toThrow("Invalid pinned key list");
  });
});

describe("manifests", () => {
  const [page] = manifest.files;
  // The first file is the `index.html` that a manifest needs, and the added files copy its valid
  // size and digest unless a row changes them.
  const withFiles = (...changes: object[]) => ({
    files: [page, ...changes.map(change => ({...page, ...change}))],
  });

  // Several rows sit just over a limit: 512 added files and the page make 513, and four files of 2
  // ** 24 bytes use up the total of 64 MiB before the page is counted.
  test.each([
    ["fields", {note: 1}],
    ["channel", {channel: "stable"}],
    ["version", {minShellVersion: "1.0"}],
    ["bridge", {bridge: 1.5}],
    ["publishedAt", {publishedAt: "2026-13-01T00:00:00Z"}],
    ["publishedAt", {publishedAt: "2026-02-30T00:00:00Z"}],
    ["publishedAt", {publishedAt: "2026-01-01T00:00:00.0000Z"}],
    ["archive", {archive: {...manifest.archive, url: "https://other.test"}}],
    ["archive name", {archive: {...manifest.archive, name: "Lumora-Renderer-1.0.9-0a1b2c3d.zip"}}],
    ["archive size", {archive: {...manifest.archive, size: 2 ** 26 + 1}}],
    ["file count", withFiles(...Array.from({length: 512}, (_, n) => ({path: `f${n}`})))],
    ["file fields", withFiles({path: "a", mode: 0o755})],
    ["file size", withFiles({path: "a", size: 0})],
    ["duplicate path", withFiles({path: "Index.html"})],
    ["index.html", {files: manifest.files.slice(1)}],
    ["total size", withFiles(...["a", "b", "c", "d"].map(path => ({path, size: 2 ** 24})))],
  ])("rejects a bad %s", (reason, changes) => {
    expect(() => validateManifest(json({...manifest, ...changes}))).toThrow(
      new Error(`Invalid renderer manifest: ${reason}`),
    );
  });

  test("a manifest from the future is rejected only at download", () => {
    // 25 hours is one more than the allowed lead of 24.
    const now = () => Date.parse(manifest.publishedAt) - 25 * 3_600_000;
    expect(() => validateManifest(json(manifest), {now})).toThrow("publishedAt");
    expect(validateManifest(json(manifest), {now, freshness: false})).toEqual(manifest);
  });

  test("paths stay inside the version's folder and off the reserved names", () => {
    const unsafe = [
      "",
      "/index.html",
      "../a",
      "a/../b",
      "a//b",
      "a/./b",
      "a\\b",
      ".env",
      "a b",
      "é",
      "a/b/c/d/e/f/g",
    ];
    // A segment may have 121 characters, so 122 is one too many.
    const reserved = ["avatars/a.png", "projects/x", "manifest.yml", "a".repeat(122)];
    expect([...unsafe, ...reserved].filter(validatePath)).toEqual([]);
    // The receipt's name is reserved only at the top level.
    expect(["Avatars/a.png", "assets/manifest.yml", "a/b/c/d/e/f_-.js"].every(validatePath)).toBe(true);
  });

  // The quarantined row also has a wrong bridge, which shows that quarantine is checked first.
  test.each([
    [null, {}],
    ["not-newer", {appVersion: "1.1.0"}],
    ["not-newer-than-accepted", {lastAccepted: "1.1.0"}],
    ["quarantined", {quarantined: {"1.1.0": {}}, bridge: 2}],
    ["bridge", {bridge: 2}],
    ["shell-too-old", {appVersion: "0.9.0"}],
    ["invalid-version", {appVersion: "dev"}],
  ])("the gate's reason is %s", (reason, options) => {
    expect(applicable(manifest, {appVersion: "1.0.0", ...options})).toEqual({ok: reason === null, reason});
  });

  test("the gate refuses another channel before anything else", () => {
    // The version `dev` would give `invalid-version` if the versions were compared first.
    expect(applicable({...manifest, channel: "stable"}, {appVersion: "dev"}).reason).toBe("channel");
  });
});
