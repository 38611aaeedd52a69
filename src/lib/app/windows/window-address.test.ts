import {expect, test} from "vitest";
import {
  knowledgeProjectFromUrl,
  lobbyRequested,
  projectFromUrl,
  removeKnowledgeLink,
  syncWindowUrl,
  type WindowAddress,
  windowTitle,
} from "./window-address.ts";

/** A fake window with a replaceable URL. */
function openAt(address: string) {
  const location = {href: address};
  const replaced: string[] = [];
  const page: WindowAddress = {
    location,
    history: {
      state: {kept: true},
      replaceState(state, _title, url) {
        expect(state).toEqual({kept: true});
        location.href = String(url);
        replaced.push(location.href);
      },
    },
  };
  return {page, replaced};
}

test("the URL names the open project or the project list", () => {
  const {page, replaced} = openAt("kivoapp://app/index.html?lobby=1&knowledgePage=p#f");
  expect([projectFromUrl(page), lobbyRequested(page)]).toEqual([null, true]);
  syncWindowUrl("a", page, true);
  syncWindowUrl("a", page, true);
  expect([projectFromUrl(page), lobbyRequested(page), replaced.length]).toEqual(["a", false, 1]);
  syncWindowUrl("not/an id", page, true);
  removeKnowledgeLink(page);
  expect(replaced.slice(1)).toEqual([
    "kivoapp://app/index.html?knowledgePage=p&lobby=1#f",
    "kivoapp://app/index.html?lobby=1#f",
  ]);
  syncWindowUrl("b", page, false);
  expect(replaced).toHaveLength(3);
});

test("a knowledge link applies only when the URL names no project", () => {
  const knowledge = (query: string) => knowledgeProjectFromUrl(openAt(`https://lumora.test/${query}`).page);
  expect(
    ["?knowledgeProject=a", "?knowledgeProject=a/b", "?knowledgeProject=a&project=b", ""].map(knowledge),
  ).toEqual(["a", null, null, null]);
});

test("the title names the project, and the account when there are several", () => {
  expect(windowTitle(null)).toBe("Lumora");
  expect(windowTitle("  ", " Ada ")).toBe("Untitled project — Ada");
  expect(windowTitle(" Studio ", " ")).toBe("Studio");
});
