import {checkSync} from "recheck";
import {afterEach, expect, test, vi} from "vitest";
import {SECRET_CONTEXTS} from "#scripts/benchmarks/support/redaction/secret-contexts.ts";
import {createRandom} from "#scripts/fuzz/support/random.ts";
import {redactSecrets} from "./redact-secrets.ts";

// The JavaScript build needs neither Java nor a native program.
vi.stubEnv("RECHECK_SYNC_BACKEND", "pure");
afterEach(() => vi.restoreAllMocks());

/** Repeats a group, or anything without a limit. No other pattern can take exponential or quadratic time. */
const MAY_BE_SLOW = /\)\{\d*,|[^(\\[|][*+]/;

/** Limited by steps instead of time, so that the result does not depend on the load of the machine. */
const QUICK_SEARCH = {
  checker: "fuzz",
  timeout: null,
  seedingTimeout: null,
  incubationTimeout: null,
  attackTimeout: null,
  randomSeed: 1,
  recallLimit: -1,
  maxIteration: 1,
  incubationLimit: 5_000,
  attackLimit: 1_000_000,
  maxInitialGenerationSize: 30,
  maxGenerationSize: 10,
  seedingLimit: 200,
  maxAttackStringSize: 20_000,
} as const;

test("no pattern of the rules takes exponential or quadratic time", () => {
  const exec = vi.spyOn(RegExp.prototype, "exec");
  const random = createRandom(1);
  for (const {kinds, samples} of Object.values(SECRET_CONTEXTS))
    for (const sample of samples) {
      const secret = random.pick(Object.values(kinds))(random);
      redactSecrets(JSON.stringify(sample(secret)));
    }
  const used = new Map(
    exec.mock.contexts
      .filter(pattern => pattern instanceof RegExp)
      .map(pattern => [String(pattern), pattern]),
  );
  exec.mockRestore();

  const patterns = [...used.values()].filter(({source}) => MAY_BE_SLOW.test(source));
  expect(patterns.length).toBeGreaterThan(10);
  const unsafe = patterns.filter(
    ({source, flags}) => checkSync(source, flags, QUICK_SEARCH).status !== "safe",
  );
  expect(unsafe).toEqual([]);
});
