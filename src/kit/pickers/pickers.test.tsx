import {useRef, useState} from "react";
import {expect, test} from "vitest";
import {userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import "#src/styles/base.css";
import {fakeViewport} from "#src/testing/viewport.ts";
import {Modal} from "../dialogs/modal.tsx";
import {AnchoredPicker} from "./anchored-picker.tsx";
import {AnchoredPopover} from "./anchored-popover.tsx";
import {Menu} from "./menu.tsx";

interface PickerButtonProps {
  name: string;
  height?: number;
  children?: React.ReactNode;
}

/** A button with its picker. */
function PickerButton({name, height = 0, children}: PickerButtonProps) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  return (
    <>
      <button ref={anchor} type="button" onClick={() => setOpen(!open)}>
        Open {name}
      </button>
      <AnchoredPicker open={open} onClose={() => setOpen(false)} anchor={anchor} label={name} width={300}>
        <button type="button">First of {name}</button>
        {children}
        <div style={{height}} />
        <button type="button">Last of {name}</button>
      </AnchoredPicker>
    </>
  );
}

test.each<[string, React.CSSProperties, number]>([
  ["the top left corner", {top: 0, left: 0}, 200],
  ["the top right corner", {top: 0, right: 0}, 200],
  ["the bottom left corner", {bottom: 0, left: 0}, 200],
  ["the bottom right corner", {bottom: 0, right: 0}, 200],
  ["the middle, with far more than fits", {top: "50%", left: "50%"}, 5000],
  ["a partly off-screen position", {top: -20, left: -30}, 200],
])("a picker opened from %s is fully visible beside its anchor", async (_, place, height) => {
  const screen = await render(
    <div style={{position: "fixed", ...place}}>
      <PickerButton name="models" height={height} />
    </div>,
  );
  const control = screen.getByRole("button", {name: "Open models"});
  await control.click();
  const panel = screen.getByRole("dialog", {name: "models"});
  await expect.element(panel).toBeVisible();
  await Promise.all(
    panel
      .element()
      .getAnimations()
      .map(animation => animation.finished),
  );
  const box = panel.element().getBoundingClientRect();
  expect(box.left).toBeGreaterThanOrEqual(12);
  expect(box.top).toBeGreaterThanOrEqual(12);
  expect(box.right).toBeLessThanOrEqual(innerWidth - 12);
  expect(box.bottom).toBeLessThanOrEqual(innerHeight - 12);
  const controlBox = control.element().getBoundingClientRect();
  expect(box.bottom <= controlBox.top || box.top >= controlBox.bottom).toBe(true);
});

test("focus enters a picker, and returns to or past the anchor when it closes", async () => {
  const screen = await render(
    <>
      <PickerButton name="models" />
      <button type="button">Send</button>
    </>,
  );
  const open = screen.getByRole("button", {name: "Open models"});
  const dialog = screen.getByRole("dialog");

  await open.click();
  await expect.element(screen.getByText("First of models")).toHaveFocus();
  await userEvent.keyboard("{Tab}{Tab}");
  await expect.element(screen.getByText("Send")).toHaveFocus();
  await expect.element(dialog).not.toBeInTheDocument();

  await open.click();
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}");
  await expect.element(open).toHaveFocus();
  await expect.element(dialog).not.toBeInTheDocument();

  await open.click();
  await userEvent.keyboard("{Escape}");
  await expect.element(open).toHaveFocus();
  await expect.element(dialog).not.toBeInTheDocument();

  await open.click();
  await screen.getByText("Send").click();
  await expect.element(screen.getByText("Send")).toHaveFocus();
  await expect.element(dialog).not.toBeInTheDocument();
});

test("a nested picker replaces its parent until it closes", async () => {
  const screen = await render(
    <div style={{position: "fixed", bottom: 0, right: 100}}>
      <PickerButton name="settings">
        <PickerButton name="effort" />
      </PickerButton>
    </div>,
  );
  await screen.getByText("Open settings").click();
  const settings = screen.getByRole("dialog", {name: "settings", includeHidden: true});
  const outer = settings.element();
  await screen.getByText("Open effort").click();
  const inner = screen.getByRole("dialog", {name: "effort"});
  await expect.element(inner).toBeVisible();
  await expect.element(settings).toHaveAttribute("inert");
  expect(getComputedStyle(outer).visibility).toBe("hidden");
  expect(inner.element().getBoundingClientRect().right).toBe(outer.getBoundingClientRect().right);

  await userEvent.keyboard("{Escape}");
  await expect.element(inner).not.toBeInTheDocument();
  await expect.element(screen.getByText("Open effort")).toHaveFocus();
  await expect.element(settings).not.toHaveAttribute("inert");

  await screen.getByText("Open effort").click();
  document.body.dispatchEvent(new PointerEvent("pointerdown", {bubbles: true}));
  await expect.element(inner).not.toBeInTheDocument();
  expect(outer.isConnected).toBe(false);
});

function DialogInPicker() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Compare
      </button>
      {open && (
        <Modal title="Compare models" onClose={() => setOpen(false)}>
          <input aria-label="Filter" />
        </Modal>
      )}
    </>
  );
}

test("a dialog opened from a picker handles its own keys and leaves the picker open", async () => {
  const screen = await render(
    <PickerButton name="models">
      <DialogInPicker />
    </PickerButton>,
  );
  await screen.getByText("Open models").click();
  await screen.getByText("Compare").click();
  await expect.element(screen.getByLabelText("Filter")).toHaveFocus();
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByRole("button", {name: "Close dialog"})).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  await expect.element(screen.getByRole("dialog", {name: "Compare models"})).not.toBeInTheDocument();
  await expect.element(screen.getByText("Compare")).toHaveFocus();
  await expect.element(screen.getByRole("dialog", {name: "models"})).toBeVisible();
});

test("a picker follows changes of the visual viewport", async () => {
  const viewport = fakeViewport();
  const screen = await render(
    <div style={{position: "fixed", top: 300, left: 500}}>
      <PickerButton name="models" height={150} />
    </div>,
  );
  await screen.getByText("Open models").click();
  const panel = screen.getByRole("dialog").element();
  viewport.change({offsetTop: 260, height: 300, offsetLeft: 400, width: 280});
  const box = panel.getBoundingClientRect();
  expect([box.left, box.width]).toEqual([412, 256]);
  expect(box.top).toBeGreaterThanOrEqual(272);
  expect(box.bottom).toBeLessThanOrEqual(548);
});

test("a popover closes when its scope key changes", async () => {
  const popover = (scope: string) => (
    <AnchoredPopover title="Session usage" label="Usage" trigger="12k" scopeKey={scope}>
      <button type="button" disabled data-popover-autofocus>
        Compact
      </button>
      <button type="button" data-popover-autofocus>
        Details
      </button>
    </AnchoredPopover>
  );
  const screen = await render(popover("one"));
  const button = screen.getByRole("button", {name: "Usage"});
  await button.click();
  await expect.element(screen.getByText("Details")).toHaveFocus();
  await screen.rerender(popover("two"));
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  await expect.element(button).toHaveFocus();

  await button.click();
  await screen.getByRole("button", {name: "Close session usage"}).click();
  await expect.element(button).toHaveFocus();
});

test("a menu is one tab stop and restores the focus before running an item", async () => {
  const focusWhenChosen: (Element | null)[] = [];
  const note = () => focusWhenChosen.push(document.activeElement);
  const items = [
    {label: "Project files", checked: true, onSelect: note},
    {label: "New file", disabled: true, onSelect: note},
    {label: "Project settings", onSelect: note},
  ];
  const screen = await render(
    <>
      <Menu label="Project menu" menuLabel="Project actions" items={items}>
        ⋯
      </Menu>
      <button type="button">Next</button>
    </>,
  );
  const button = screen.getByRole("button", {name: "Project menu"});
  button.element().focus();
  await userEvent.keyboard("{ArrowUp}");
  await expect.element(screen.getByRole("menuitem", {name: "Project settings"})).toHaveFocus();
  await userEvent.keyboard("{ArrowDown}");
  await expect.element(screen.getByRole("menuitemcheckbox", {name: "Project files"})).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  expect(focusWhenChosen).toEqual([button.element()]);

  await userEvent.keyboard("{ArrowDown}");
  const escapedKeys: string[] = [];
  const listening = new AbortController();
  window.addEventListener("keydown", event => escapedKeys.push(event.key), {signal: listening.signal});
  await userEvent.keyboard("x{Control>}k{/Control}");
  listening.abort();
  expect(escapedKeys).toEqual(["Control", "k"]);

  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("Next")).toHaveFocus();
  await expect.element(screen.getByRole("menu")).not.toBeInTheDocument();
});
