/**
 * Parses and orders versions made of three numbers and an optional beta number. Versions stay
 * strings outside and are parsed again for each comparison. The comparing functions throw on an
 * invalid version where `isVersion` returns false, so callers must check first or catch.
 */
export const VERSION_PATTERN = /^(\d+)\.(\d+)\.(\d+)(?:-beta\.(\d+))?$/;
const MAX_LENGTH = 64;

interface Version {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  /** Null for a release. */
  readonly beta: number | null;
}

function tryParse(text: unknown): Version | undefined {
  const match = typeof text === "string" && text.length <= MAX_LENGTH && VERSION_PATTERN.exec(text);
  if (!match) return undefined;
  const [, major, minor, patch, beta] = match;
  const version = {
    major: Number(major),
    minor: Number(minor),
    patch: Number(patch),
    beta: beta === undefined ? null : Number(beta),
  };
  // Larger numbers would lose digits and could compare as equal; a release's null beta passes as
  // 0.
  return Object.values(version).every(part => Number.isSafeInteger(part ?? 0)) ? version : undefined;
}

function parseVersion(text: string): Version {
  const version = tryParse(text);
  if (!version) throw new Error("Invalid renderer version");
  return version;
}

/** Accepts `1.2.3` and `1.2.3-beta.4`. */
export const isVersion = (text: unknown): text is string => tryParse(text) !== undefined;

/** Returns 1, 0 or -1; a release is greater than its betas. Throws if either version is invalid. */
export function compareVersions(a: string, b: string): number {
  const left = parseVersion(a);
  const right = parseVersion(b);
  // A release ranks above any safe beta number, and two releases still subtract to 0, which
  // infinity would not allow.
  const rank = ({beta}: Version) => beta ?? Number.MAX_VALUE;
  // A zero difference falls through to the next part.
  return Math.sign(
    left.major - right.major ||
      left.minor - right.minor ||
      left.patch - right.patch ||
      rank(left) - rank(right),
  );
}

export const isNewer = (version: string, than: string) => compareVersions(version, than) > 0;

/** The highest of the versions that are set. */
export const highestVersion = (first: string, ...others: readonly (string | null)[]): string =>
  others.reduce<string>((highest, other) => (other && isNewer(other, highest) ? other : highest), first);
