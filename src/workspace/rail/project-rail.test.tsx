import {expect, test, vi} from "vitest";
import {page, userEvent} from "vitest/browser";
import type {ProjectRailEntry} from "#src/lib/workspace/rail/rail-entries.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import ProjectRail from "./project-rail.tsx";

const entry = (name: string, changes: Partial<ProjectRailEntry> = {}): ProjectRailEntry => ({
  id: name.toLowerCase(),
  name,
  mark: null,
  current: false,
  loading: false,
  highlighted: false,
  elsewhere: false,
  ...changes,
});

const item = (name: string) => page.getByRole("button", {name: new RegExp(`^${name}`)});
const menuItems = () =>
  page
    .getByRole("menuitem")
    .elements()
    .map(element => element.textContent);

async function renderRail() {
  const actions = {
    onSelect: vi.fn(),
    onRemove: vi.fn(),
    onMove: vi.fn(),
    onSwitcher: vi.fn(),
    onOpenInWindow: vi.fn(),
  };
  const items = [
    entry("Pond", {current: true}),
    entry("Reef", {mark: "needs-you", shortcut: "⌘2", elsewhere: true}),
    entry("Tide"),
  ];
  await renderSignedIn(
    <div style={{display: "grid", width: 56, height: 300}}>
      <ProjectRail items={items} autoFocusCurrent {...actions} />
    </div>,
  );
  return actions;
}

test("the keyboard moves without wrapping, shows tooltips and selects", async () => {
  const {onSelect, onOpenInWindow, onSwitcher} = await renderRail();
  await userEvent.keyboard("{ArrowUp}{ArrowDown}");
  await expect.element(item("Reef, Needs you, ⌘2, open in another window")).toHaveFocus();
  await expect.element(page.getByText("Needs you, open in another window")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByText("Needs you, open in another window")).not.toBeInTheDocument();

  await userEvent.keyboard("{Meta>}{Enter}{/Meta}{Enter}{End}{ArrowDown}{Enter}");
  expect(onOpenInWindow.mock.calls).toEqual([["reef"]]);
  expect(onSelect.mock.calls).toEqual([["reef", true]]);
  expect(onSwitcher).toHaveBeenCalledOnce();
});

test("the item menu offers what applies, and removing focuses the current project", async () => {
  const {onRemove, onMove} = await renderRail();
  await userEvent.keyboard("{Shift>}{F10}{/Shift}");
  expect(menuItems()).toEqual(["Move up", "Move down"]);
  await userEvent.keyboard("{Enter}");
  expect(onMove.mock.calls).toEqual([["pond", 1]]);

  await item("Reef").click({button: "right"});
  expect(menuItems()).toEqual(["Show window", "Move up", "Move down"]);
  await userEvent.tab();
  await expect.element(item("Reef")).toHaveFocus();
  await item("Tide").click({button: "right"});
  await page.getByRole("menuitem", {name: "Remove from rail"}).click();
  expect(onRemove.mock.calls).toEqual([["tide"]]);
  await expect.element(item("Pond")).toHaveFocus();
});

test("dragging reorders without selecting, and dropping in place changes nothing", async () => {
  const {onMove, onSelect} = await renderRail();
  await userEvent.dragAndDrop(item("Pond"), item("Tide"), {targetPosition: {x: 20, y: 35}});
  await userEvent.dragAndDrop(item("Reef"), item("Reef"), {targetPosition: {x: 20, y: 35}});
  expect(onMove.mock.calls).toEqual([["pond", 2]]);
  await item("Tide").click();
  expect(onSelect.mock.calls).toEqual([["tide", false]]);
});
