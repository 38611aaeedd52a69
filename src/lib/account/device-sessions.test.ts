/*
 * Checks the labels of sessionLabel where its cases overlap: an Electron agent also names
 * Macintosh, an iPhone agent mentions Mac OS X, and the desktop flag outranks every agent listed.
 */
import {expect, test} from "vitest";
import {sessionLabel} from "./device-sessions.ts";

test.each([
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Electron/45.0.0", "Lumora desktop"],
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)", "Mac browser"],
  ["Mozilla/5.0 (Windows NT 10.0)", "Windows browser"],
  ["Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) Mobile/15E148", "Mobile browser"],
  ["", "Browser session"],
])("labels %j", (userAgent, label) => {
  expect(sessionLabel(userAgent, false)).toBe(label);
  expect(sessionLabel(userAgent, true)).toBe("Lumora desktop");
});
