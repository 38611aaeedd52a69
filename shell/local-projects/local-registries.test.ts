import {expect, test} from "vitest";
import {claudeCandidates, codexCandidates} from "./local-registries.ts";

test("parses Codex's current and legacy registry formats", () => {
  const data = {
    "local-projects": {
      a: {rootPaths: ["/a", "relative", "/b\n", 7, "/b"], updatedAt: 5},
      b: {rootPaths: "/c"},
      c: null,
      d: {rootPaths: ["/d"], updatedAt: "5"},
    },
    "electron-saved-workspace-roots": ["/old", {}],
  };
  expect(codexCandidates(data)).toEqual({
    supported: true,
    candidates: [
      {path: "/a", source: "codex", lastUsedAt: 5},
      {path: "/b", source: "codex", lastUsedAt: 5},
      {path: "/d", source: "codex", lastUsedAt: null},
      {path: "/old", source: "codex", lastUsedAt: null},
    ],
  });
  expect(codexCandidates({"local-projects": [{rootPaths: ["/a"]}]}).candidates).toHaveLength(1);
  expect(codexCandidates({"local-projects": {}})).toEqual({supported: true, candidates: []});
  for (const unknown of [null, [], "x", {}, {"local-projects": "/a"}, {"electron-saved-workspace-roots": {}}])
    expect(codexCandidates(unknown)).toEqual({supported: false, candidates: []});
});

test("parses Claude Code's project keys as folders", () => {
  expect(claudeCandidates({projects: {"/b": null, relative: {}, "/a": {}}})).toEqual({
    supported: true,
    candidates: ["/b", "/a"].map(path => ({path, source: "claude-code", lastUsedAt: null})),
  });
  for (const unknown of [null, {}, {projects: ["/a"]}, {projects: null}])
    expect(claudeCandidates(unknown)).toEqual({supported: false, candidates: []});
});
