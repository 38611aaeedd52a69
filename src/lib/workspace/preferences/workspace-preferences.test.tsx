import {expect, test} from "vitest";
import {renderSignedIn, signIn} from "#src/testing/render-signed-in.tsx";
import {captureReadingPosition} from "./reading-positions.ts";
import {
  readWorkspacePreferences,
  saveReadingPosition,
  saveWorkspacePreferences,
} from "./workspace-preferences.ts";

const KEY = 'lumora:preferences:v1:["ada","workspace","r"]';
const read = () => readWorkspacePreferences("ada", "r");
const at = (offset: unknown) => ({following: false, anchorMessageId: "m", offset});

test("drops invalid fields one by one, and merges patches into the stored record", () => {
  signIn();
  const readingPositions = {far: at(1e9), unknown: at("x"), anchorless: {following: false}};
  const stored = {sidebar: false, pane: "files", filePath: "x".repeat(1025), threadId: "t".repeat(257)};
  localStorage.setItem(KEY, JSON.stringify({...stored, projectOpen: "yes", readingPositions}));
  saveWorkspacePreferences("ada", "r", {mobilePane: "work"});
  expect(read()).toEqual({
    sidebar: false,
    mobilePane: "work",
    readingPositions: {far: at(100_000), unknown: at(0)},
  });
});

test.each(["{", "null", "[1]", '"text"', '{"readingPositions":[{"following":true}]}'])(
  "reads %s as empty",
  text => {
    signIn();
    localStorage.setItem(KEY, text);
    expect(read()).toEqual({});
  },
);

test("keeps the reading positions of the 30 most recently saved sessions", () => {
  signIn();
  const ids = Array.from({length: 40}, (_, index) => `t${index}`);
  const readingPositions = Object.fromEntries(ids.map(id => [id, {following: true}]));
  localStorage.setItem(KEY, JSON.stringify({readingPositions}));
  saveReadingPosition("ada", "r", "t10", {following: true});
  saveReadingPosition("ada", "r", "new", {following: true});
  expect(Object.keys(read().readingPositions ?? {})).toEqual([...ids.slice(12), "t10", "new"]);
});

test("anchors to the first visible message from 90 px above the end", async () => {
  const screen = await renderSignedIn(
    <div data-testid="scroller" style={{height: 100, overflow: "auto"}}>
      {["a", "b", "c", "d"].map(id => (
        <div key={id} data-message-id={id} style={{height: 100}} />
      ))}
    </div>,
  );
  const scroller = screen.getByTestId("scroller").element();
  const capture = (scrollTop: number) => {
    scroller.scrollTop = scrollTop;
    return captureReadingPosition(scroller, scroller.children);
  };
  expect(capture(211)).toEqual({following: true});
  expect(capture(210)).toEqual({following: false, anchorMessageId: "c", offset: -10});
  expect(capture(99)).toEqual({following: false, anchorMessageId: "b", offset: 1});
});
