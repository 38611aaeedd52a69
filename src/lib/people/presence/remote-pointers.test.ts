import {expect, test} from "vitest";
import {pointerLabelPlacement, visibleRemotePointers} from "./remote-pointers.ts";

const NOW = 10_000;

test.each([
  ["just before it expires", "chat", {at: NOW - 7999}, true],
  ["stale", "chat", {at: NOW - 8000}, false],
  ["in another pane", "chat", {pane: "code"}, false],
  ["in another session", "chat", {threadId: "other"}, false],
  ["on another file", "code", {filePath: "other"}, false],
  [
    "over the preview, whatever the file and session",
    "preview",
    {threadId: "other", filePath: "other"},
    true,
  ],
  ["with a text coordinate", "chat", {x: "0.5"}, false],
  ["with an infinite time", "chat", {at: Number.POSITIVE_INFINITY}, false],
] as const)("a pointer %s", (_, pane, changes, isShown) => {
  const view = {pane, threadId: "t", filePath: "a.ts"};
  const pointer = {...view, x: 0.5, y: 0.5, at: NOW, ...changes};
  const presence = ["ada", "mira"].map(id => ({user: {id, name: id}, pointer}));
  const shown = visibleRemotePointers({...view, presence, memberId: "ada", hidden: false}, NOW);
  expect(shown.map(({user}) => user.id)).toEqual(isShown ? ["mira"] : []);
});

test.each([
  [0.71, 0.81, 1000, {flipX: true, flipY: true, offsetX: -24, offsetY: -26, labelWidth: 180}],
  [0.5, 0.5, 300, {flipX: false, flipY: false, labelWidth: 124}],
  [0.6, 0.6, 100, {flipX: true, flipY: true, labelWidth: 44}],
  [0.7, 0.8, 0, {flipX: false, flipY: false, labelWidth: 180}],
  [-3, 4, 500, {x: 0, y: 1}],
])("places the label of (%d, %d) in a layer of %d px", (x, y, size, placement) => {
  expect(pointerLabelPlacement(x, y, size, size)).toMatchObject(placement);
});
