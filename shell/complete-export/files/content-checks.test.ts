import {expect, test} from "vitest";
import {credentialContent, headFindings, keepBytes} from "./content-checks.ts";

test("registry settings are credentials only if they contain a literal secret", () => {
  const cases: [string, boolean][] = [
    ["//registry.example/:_authToken=abc123", true],
    ["registry=x\r\n  _password = 'c2VjcmV0'  ", true],
    ["npmRegistries:\n  'x': {npmAuthIdent: \"a:b\"}", true],
    ['"_auth": "YTpi"', true],
    [`//registry.example/:_authToken=\${NPM_TOKEN}`, false],
    [`npmAuthToken: "\${NPM_TOKEN}"`, false],
    [`//registry.example/:_authToken=\${NPM_TOKEN}x`, true],
    ["_authToken=", false],
    ["_auth=''", false],
    ["# _authToken=abc", false],
    ["; _authToken=abc", false],
    ["my_authToken=abc", false],
    ["_authTokens=abc", false],
  ];
  for (const [text, expected] of cases)
    expect(credentialContent("a/.npmrc", text.length, Buffer.from(text)), text).toBe(expected);
  const account = '{"type" : "service_account", "private_key": "x"}';
  const isCredential = (path: string, text: string) =>
    credentialContent(path, text.length, Buffer.from(text));
  expect(isCredential("keys/PROD.JSON", account)).toBe(true);
  expect(isCredential("prod.json", account.padEnd(65_536))).toBe(true);
  expect(isCredential("prod.json", account.padEnd(65_537))).toBe(false);
  expect(isCredential("prod.json", '{"type":"service_account"}')).toBe(false);
  expect(isCredential("prod.txt", account)).toBe(false);
  expect(isCredential(".yarnrc.yml", "npmAuthToken: abc")).toBe(true);
  expect(isCredential("x.npmrc", "_authToken=abc")).toBe(false);
});

test("detects Git LFS by pointers and attributes", () => {
  const lfs = (path: string, text: string, mode: "100644" | "120000" = "100644") => {
    const bytes = Buffer.from(text);
    return headFindings(path, mode, bytes.length, bytes.subarray(0, keepBytes(path, bytes.length))).lfs;
  };
  const pointer = "version https://git-lfs.github.com/spec/v1\n";
  expect(lfs("a", pointer.padEnd(1024))).toBe(true);
  expect(lfs("a", pointer.replace("\n", "\r\n"))).toBe(true);
  expect(lfs("a", pointer.padEnd(1025))).toBe(false);
  expect(lfs("a", pointer.trimEnd())).toBe(false);
  expect(lfs("a", pointer, "120000")).toBe(false);

  const attributes = "\n*.bin filter=lfs diff=lfs\n";
  expect(lfs("a/.gitattributes", attributes.padStart(1024 * 1024))).toBe(true);
  expect(lfs("a/.gitattributes", attributes.padStart(1024 * 1024 + 1))).toBe(false);
  expect(lfs("a/.gitattributes", "*.bin filter=lfsx -filter=lfs\n")).toBe(false);
  expect(lfs("a/gitattributes", attributes)).toBe(false);
});
