import {expect, test} from "vitest";
import {resolveServiceUrls, sameOrigin, withRepositoryVersion} from "./addresses.ts";

const shell = {serverUrl: "https://shell.test/", collaborationUrl: "wss://shell.test/edit/"};

test.each([
  [
    "a secure page",
    ["https://lumora.test:8443/join/a?b#c"],
    "https://lumora.test:8443",
    "wss://lumora.test:8443/collaboration",
  ],
  ["a plain page", ["http://127.0.0.1:3001/"], "http://127.0.0.1:3001", "ws://127.0.0.1:3001/collaboration"],
  ["the desktop's own scheme", ["kivoapp://app/index.html"], "http://localhost:3001", "ws://localhost:1234"],
  [
    "a build with defaults",
    ["https://page.test/", undefined, "https://build.test/", "wss://build.test/c"],
    "https://build.test",
    "wss://build.test/c",
  ],
  [
    "the shell's configuration",
    ["kivoapp://app/", shell, "https://build.test", "wss://build.test"],
    "https://shell.test",
    "wss://shell.test/edit/",
  ],
] as const)("the service of %s", (_, [page, offered, server, collaboration], serverUrl, collaborationUrl) => {
  expect(resolveServiceUrls(page, offered, server, collaboration)).toEqual({serverUrl, collaborationUrl});
});

test("compares origins and appends the repository version", () => {
  expect(withRepositoryVersion("wss://lumora.test/collaboration?a=1")).toBe(
    "wss://lumora.test/collaboration?a=1&repositoryVersion=2",
  );
  expect(sameOrigin("https://lumora.test/a", "https://lumora.test:443/b?c")).toBe(true);
  expect(sameOrigin("https://lumora.test", "http://lumora.test")).toBe(false);
  expect(sameOrigin("http://lumora.test:1", "http://lumora.test:2")).toBe(false);
  expect(sameOrigin("lumora.test", "lumora.test")).toBe(false);
});
