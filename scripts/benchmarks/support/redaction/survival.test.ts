import {expect, test} from "vitest";
import {SECRET_CONTEXTS} from "./secret-contexts.ts";
import {measureSurvival} from "./survival.ts";

test.each(Object.entries(SECRET_CONTEXTS))(
  "fewer than 2 % of fresh secrets survive: %s",
  (_name, context) => {
    const {samples, survivors} = measureSurvival(context, 1, 3);
    expect(survivors.length / samples).toBeLessThan(0.02);
  },
);
