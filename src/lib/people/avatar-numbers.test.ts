import {expect, it} from "vitest";
import {avatarImagePath, avatarNumberFor, avatarNumberForId, avatarNumberFromPath} from "./avatar-numbers.ts";

it("derives the same picture from an id on every device", () => {
  expect(avatarNumberForId("abc")).toBe(5588);
  expect(avatarNumberForId("é")).toBe(7517);
});

it("uses a chosen picture only when its path is in the set", () => {
  expect(avatarNumberFor("abc", "avatars/tobbles/42.webp")).toBe(42);
  expect(avatarNumberFromPath("avatars/tobbles/10000.webp")).toBe(10_000);
  for (const other of [
    ...["0", "007", "10001", "1.5", "-1"].map(number => `avatars/tobbles/${number}.webp`),
    "./avatars/tobbles/42.webp",
    "/avatars/tobbles/42.webp",
    "avatars/tobbles/42.png",
    "avatars/tobbles/42.webp\n",
    "",
    undefined,
    42,
  ])
    expect(avatarNumberFor("abc", other)).toBe(5588);
});

it("has no picture outside the set", () => {
  expect(avatarImagePath(10_000)).toBe("avatars/tobbles/10000.webp");
  for (const number of [0, 10_001, 1.5, Number.NaN])
    expect(() => avatarImagePath(number)).toThrow(new RangeError("Choose a tobble from 1 to 10,000."));
});
