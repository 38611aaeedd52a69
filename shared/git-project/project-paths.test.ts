import {expect, test} from "vitest";
import {pathRegistry, validateGitProjectPath} from "./project-paths.ts";

test("accepts portable paths to ordinary files", () => {
  const accepted = [
    "docs/guide.md",
    "console",
    "git~",
    "gitx~1",
    "con1",
    "credentialsfile",
    "id_rsa.pub",
    ".gitignore",
    ".gitattributes",
    "sch\u00f6n \u{1F600}.txt",
    `${"a/".repeat(31)}a`,
    `${"\u00e9".repeat(127)}a`,
    ["a", "b", "c", "d"].map(letter => letter.repeat(255)).join("/"),
  ];
  for (const path of accepted) expect(validateGitProjectPath(path)).toBe(path);
});

test("rejects other paths with the specific reason", () => {
  const refusals = {
    "The project contains an unsupported file path.": [
      undefined,
      7,
      "",
      "/a",
      "a/",
      "docs//guide.md",
      "docs/./guide.md",
      "../guide.md",
      "a\\b",
      "c:a",
      "tab\t",
      "del\x7f",
      "zero\u200dwidth",
      "right\u202eleft",
      "\ufeffmark",
      "lone\ud800",
      "full.",
      "space ",
      "CON",
      "con.txt",
      "a/Lpt9.log",
      "GIT~1",
      "\u00e9".repeat(128),
      `${"a/".repeat(512)}a`,
    ],
    "Project file paths exceed the supported depth.": [`${"a/".repeat(32)}a`],
    "Private configuration and credential files cannot be imported.": [
      ".ENV.local",
      "Credentials.json",
      "secret",
      "server.KEY",
      ".DS_Store",
      "deploy/.git/config",
      ".gitmodules",
      "id_rsa",
    ],
  };
  for (const [message, paths] of Object.entries(refusals))
    for (const path of paths) expect(() => validateGitProjectPath(path), String(path)).toThrow(message);
});

test("rejects paths that would collide on some file system", () => {
  const conflicts = [
    ["a", "a"],
    ["a", "a/b"],
    ["a/b", "a"],
    ["A.txt", "a.txt"],
    ["Src/a", "src/b"],
    ["caf\u00e9", "cafe\u0301"],
  ];
  for (const [first = "", second = ""] of conflicts) {
    const register = pathRegistry();
    register("a.b/c");
    register(first);
    expect(() => register(second), second).toThrow("Project file paths conflict on supported filesystems.");
  }
  const register = pathRegistry();
  for (const path of ["a/b", "a/c", "a.b", "b/a"]) register(path);
});
