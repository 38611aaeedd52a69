/*
 * Checks the short phrase that describes a tool call, built from the tool's name and title, and
 * that building it stays fast for very long titles.
 */
import {expect, test} from "vitest";
import {toolActivityLabel} from "./tool-activity-label.ts";

// Details appear only where they read well: a path without an extension or with a long key-like
// name becomes "a file", and an unlisted command becomes "a command". With an empty name, the
// title's prefix decides. "constructor" must not hit an inherited object property.
test.each([
  ["Read", "Read: /home/u/app/docs/report.txt", "Reading report.txt"],
  ["Read", "Read: /tmp/", "Reading tmp"],
  ["Read", "Read: notes", "Reading a file"],
  ["Read", "Read: /keys/0123456789abcdef0.pem", "Reading a file"],
  ["", "Write: a.ts\nline two", "Writing a.ts"],
  ["", "View  picture.png", "Viewing picture.png"],
  ["view_image", "", "Viewing an image"],
  ["Bash", "Bash: cd web && FOO=1 git log -5", "Running git log"],
  ["Bash", "Bash: sudo apt install x", "Running a command"],
  ["Bash", "Bash: Run the unit tests", "Running the unit tests"],
  ["Bash", "Bash: make build", "Making build"],
  ["bash", "Run the tests.", "Running the tests"],
  ["bash", "Bash", "Running a command"],
  ["bash", "/usr/bin/node server.js", "Running node"],
  ["bash", "./Deploy now | git push", "Running a command"],
  ["exec", "ls -la", "Running a command"],
  ["bash", "login user@host", "Running login"],
  ["TodoWrite", "", "Updating the plan"],
  ["mcp__github__create_issue", "", "Using tools"],
  ["deploy_site", "", "Using deploy site"],
  ["ImageGen", "", "Using image gen"],
  ["a b c", "", "Using tools"],
  ["", "Custom: thing", "Using custom"],
  ["constructor", "", "Using constructor"],
  ["", "", "Using tools"],
])("%j with the title %j is %j", (name, title, label) => {
  expect(toolActivityLabel({name, title})).toBe(label);
});

test("takes linear time", () => {
  const start = process.threadCpuUsage();
  // Long runs of one separator are where a backtracking pattern would take quadratic time, which
  // 100_000 characters make plainly visible.
  for (const character of ["/", "."]) {
    const title = `${character.repeat(100_000)}x`;
    toolActivityLabel({name: "Read", title: `Read: ${title}`});
    toolActivityLabel({name: "Bash", title: `Bash: ${title}`});
  }
  // In microseconds, and independent of what else the machine does.
  expect(process.threadCpuUsage(start).user).toBeLessThan(1_000_000);
});
