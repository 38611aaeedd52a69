import {expect, test} from "vitest";
import {externalWebUrl, registerExternalLinks} from "./external-links.ts";

test.each([
  ["https://example.com", "https://example.com/"],
  ["HTTP://Example.com/a b".replace(" ", "%20"), "http://example.com/a%20b"],
  ["http://127.0.0.1:8080/x?y#z", "http://127.0.0.1:8080/x?y#z"],
  ["https://example.com/a b", null],
  ["https://example.com/\n", null],
  ["https://user:secret@example.com", null],
  ["https://user@example.com", null],
  ["https://", null],
  ["mailto:a@example.com", null],
  ["file:///etc/passwd", null],
  ["javascript:alert(1)", null],
  [" https://example.com", null],
  [7, null],
])("%j opens as %j", (value, address) => {
  expect(externalWebUrl(value)).toBe(address);
});

test("denies new windows, opens web links in the browser and reports a failure", async () => {
  const opened: string[] = [];
  let failures = 0;
  let openHandler = (_request: {url: string}) => ({action: "deny"});
  registerExternalLinks(
    {
      setWindowOpenHandler(handler) {
        openHandler = handler;
      },
    },
    async url => {
      opened.push(url);
      if (url.includes("broken")) throw new Error("no browser");
    },
    () => {
      failures += 1;
    },
  );
  for (const url of ["https://example.com/", "mailto:a@example.com", "https://broken.example/"])
    expect(openHandler({url})).toEqual({action: "deny"});
  expect(opened).toEqual([]);
  await new Promise(resolve => setTimeout(resolve));
  await new Promise(resolve => setImmediate(resolve));
  expect([opened, failures]).toEqual([["https://example.com/", "https://broken.example/"], 1]);
});
