/*
 * Checks the pure translations between local input and the remote page: pointer, keys, wheel,
 * addresses and hosts.
 */
import {expect, test} from "vitest";
import {isOffSite, keyPressEvent, mapFramePoint, normalizeAddress, scrollDistance} from "./remote-page.ts";

test("maps the pointer through the letterbox", () => {
  const map = (x: number, y: number, width = 1280) =>
    mapFramePoint(100 + x, 50 + y, {left: 100, top: 50, width: 800, height: 400}, {width, height: 800});
  // The scale is min(800/1280, 400/800) = 0.5, which leaves bands of 80 at the left and right. So
  // x is (400 - 80) / 0.5 = 640.
  expect(map(400, 200)).toEqual({x: 640, y: 400});
  // These land at -0.4 and 800.4, within the half-pixel tolerance, and are clamped to the edge.
  expect(map(79.8, 400.2)).toEqual({x: 0, y: 799});
  expect([map(70, 200), map(720.3, 200), map(400, 200, 0)]).toEqual([undefined, undefined, undefined]);
});

test("translates keys and the wheel, and keeps shortcuts local", () => {
  const press = (key: string, held = {}) =>
    keyPressEvent({key, shiftKey: false, ctrlKey: false, altKey: false, metaKey: false, ...held});
  expect(press("Enter")).toStrictEqual({type: "key", key: "Enter"});
  expect(press("Tab", {metaKey: true, shiftKey: true})).toMatchObject({modifiers: ["Shift", "Meta"]});
  expect(press("😀")).toEqual({type: "type", text: "😀"});
  expect([press("v", {ctrlKey: true}), press("F5")]).toEqual([undefined, undefined]);
  // One line counts as 40 pixels and one page as 800, so the last is -4960 before clamping.
  expect([0, 1, 2].map(deltaMode => scrollDistance({deltaY: -6.2, deltaMode}))).toEqual([-6, -248, -4000]);
});

test("opens only web addresses", () => {
  expect(normalizeAddress(" shop.example/cart ")).toBe("https://shop.example/cart");
  expect(normalizeAddress("http://shop.example:8080")).toBe("http://shop.example:8080");
  // "shop.example:8080" fails because the part before the colon reads as a scheme.
  for (const text of [
    "",
    "a b",
    "javascript:alert(1)",
    "file:///etc/passwd",
    "shop.example:8080",
    "a".repeat(2048),
  ])
    expect(normalizeAddress(text)).toBeUndefined();
});

test("warns about look-alike hosts in a sign-in", () => {
  // Case and a trailing dot are ignored, and "myshop.example" lacks the dot that marks a
  // subdomain.
  const hosts = ["", "id.shop.example", "SHOP.example.", "shop.example.evil.test", "myshop.example"];
  expect(hosts.filter(host => isOffSite({mode: "login", loginSite: "Shop.example"}, host))).toEqual(
    hosts.slice(3),
  );
  expect(isOffSite({mode: "handoff", loginSite: "shop.example"}, "other.example")).toBe(false);
});
