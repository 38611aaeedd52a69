import {afterEach, expect, test, vi} from "vitest";
import {enableErrorReports, reportUnexpected} from "./unexpected-errors.ts";

const write = vi.spyOn(console, "error").mockImplementation(() => {});
afterEach(() => write.mockReset());

test("a development run gets one redacted line with the causes, but not what a child process printed", () => {
  const printed = Object.assign(new Error("Git failed."), {stderr: "fatal: remote said no"});
  const error = new TypeError("Could not copy\nthe project.", {
    cause: new Error("GET https://ada:hunter2-secret@service.test failed", {cause: printed}),
  });
  reportUnexpected("Project copy", error);
  expect(write).not.toHaveBeenCalled();

  enableErrorReports();
  reportUnexpected("Project copy", error);
  const [line] = write.mock.lastCall ?? [];
  expect(line).toMatch(
    /^Project copy: TypeError: Could not copy the project\. at .+, caused by Error: GET https:.+@service\.test failed at .+, caused by Error: Git failed\. at [^\n]+$/,
  );
  expect(line).not.toMatch(/hunter2|remote said no/);

  const cycle = new Error("again");
  cycle.cause = cycle;
  reportUnexpected("Project copy", cycle);
  reportUnexpected("Project copy", "text");
  expect(write).toHaveBeenLastCalledWith("Project copy: text");
});
