import {expect, test} from "vitest";
import {redactSecrets} from "#shared/project-history.ts";
import {HARMLESS_TEXT} from "./harmless-text.ts";
import {SECRET_CONTEXTS} from "./secret-contexts.ts";
import {measureSurvival} from "./survival.ts";

test.each(Object.entries(SECRET_CONTEXTS))(
  "fewer than 2 % of fresh secrets survive: %s",
  (_name, context) => {
    const {samples, survivors} = measureSurvival(context, 1, 3);
    expect(survivors.length / samples).toBeLessThan(0.02);
  },
);

test("prose about logins, tokens and passwords stays readable", () => {
  const paragraphs = HARMLESS_TEXT.prose?.() ?? [];
  expect(paragraphs.map(redactSecrets)).toEqual(paragraphs);
});
