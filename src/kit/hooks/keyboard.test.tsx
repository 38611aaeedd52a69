import {type ReactNode, useRef, useState} from "react";
import {expect, onTestFinished, test, vi} from "vitest";
import {page, userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import "#src/styles/base.css";
import {ConfirmDialog} from "../dialogs/confirm-dialog.tsx";
import {SidePanel, type SidePanelProps} from "../panes/side-panel.tsx";
import {AnchoredPopover} from "../pickers/anchored-popover.tsx";
import {useEscape} from "./use-escape.ts";
import {useRovingFocus} from "./use-roving-focus.ts";

function Panel({escapeFrom, children}: Pick<SidePanelProps, "escapeFrom" | "children">) {
  const ref = useRef<HTMLElement>(null);
  const [open, setOpen] = useState(true);
  if (!open) return null;
  return (
    <SidePanel
      ref={ref}
      label="Party"
      title="Your party"
      closeLabel="Close party"
      onClose={() => setOpen(false)}
      escapeFrom={escapeFrom}
      dock={{attribute: "data-test-panel", value: "open"}}
      style={{width: 300}}
    >
      {children}
    </SidePanel>
  );
}

function RemoveButton() {
  const [asking, setAsking] = useState(false);
  const close = () => setAsking(false);
  return (
    <>
      <button type="button" onClick={() => setAsking(true)}>
        Remove…
      </button>
      {asking && (
        <ConfirmDialog title="Remove Ada?" confirmLabel="Remove" onConfirm={close} onCancel={close}>
          Ada leaves your party.
        </ConfirmDialog>
      )}
    </>
  );
}

/** Registers after its children do, so only its layer keeps it last. */
function Screen({onEscape, children}: {onEscape: () => void; children: ReactNode}) {
  useEscape("screen", onEscape);
  return children;
}

test("each Escape closes only the innermost layer", async () => {
  const onEscape = vi.fn();
  const screen = await render(
    <Screen onEscape={onEscape}>
      <Panel escapeFrom="anywhere">
        <AnchoredPopover title="Options" label="Show options" trigger="…">
          <RemoveButton />
        </AnchoredPopover>
      </Panel>
    </Screen>,
  );
  await screen.getByLabelText("Show options").click();
  await screen.getByText("Remove…").click();
  const openLayers = () =>
    [".modal", ".picker", ".side-panel"].filter(layer => document.querySelector(layer));

  for (const remaining of [[".picker", ".side-panel"], [".side-panel"], []]) {
    // From the body, no element's own handler is involved.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    await userEvent.keyboard("{Escape}");
    await expect.poll(openLayers).toEqual(remaining);
  }
  expect(onEscape).not.toHaveBeenCalled();
  expect(document.documentElement).not.toHaveAttribute("data-test-panel");
  await userEvent.keyboard("{Escape}");
  expect(onEscape).toHaveBeenCalledOnce();
});

test("Escape skips a panel that declines it, and stops at a field that handles it", async () => {
  const onEscape = vi.fn();
  const screen = await render(
    <Screen onEscape={onEscape}>
      <Panel escapeFrom="inside">
        <input aria-label="Rename" onKeyDown={event => event.preventDefault()} />
      </Panel>
    </Screen>,
  );
  await userEvent.keyboard("{Escape}");
  await screen.getByLabelText("Rename").click();
  await userEvent.keyboard("{Escape}");
  expect(onEscape).toHaveBeenCalledOnce();
  expect(document.documentElement).toHaveAttribute("data-test-panel", "open");
});

test("a side panel becomes a modal dialog with a focus trap when the window gets narrow", async () => {
  const {innerWidth, innerHeight} = window;
  onTestFinished(() => page.viewport(innerWidth, innerHeight));
  const screen = await render(
    <>
      <Panel escapeFrom="inside">
        <input aria-label="Message" />
      </Panel>
      <button type="button">Outside</button>
    </>,
  );
  await expect.element(screen.getByRole("complementary", {name: "Party"})).toBeVisible();
  await page.viewport(480, 700);
  await expect.element(screen.getByRole("dialog", {name: "Party"})).toHaveFocus();
  await userEvent.tab({shift: true});
  await expect.element(screen.getByLabelText("Message")).toHaveFocus();
  await userEvent.tab();
  await expect.element(screen.getByLabelText("Close party")).toHaveFocus();
});

function Projects({names}: {names: string[]}) {
  const roving = useRovingFocus({ids: names, defaultId: "Beta", wrap: false});
  return (
    <div role="toolbar" onKeyDown={roving.onKeyDown}>
      {names.map(name => (
        <button key={name} type="button" {...roving.itemProps(name)}>
          {name}
        </button>
      ))}
    </div>
  );
}

test("a roving list keeps exactly one tab stop, also when the focused item is removed", async () => {
  const screen = await render(<Projects names={["Alpha", "Beta", "Gamma"]} />);
  const tabStops = () =>
    [...screen.container.querySelectorAll("[tabindex='0']")].map(item => item.textContent);
  await userEvent.tab();
  await expect.element(screen.getByText("Beta")).toHaveFocus();
  await userEvent.keyboard("{ArrowDown}{ArrowDown}");
  await expect.element(screen.getByText("Gamma")).toHaveFocus();
  expect(tabStops()).toEqual(["Gamma"]);
  await screen.rerender(<Projects names={["Alpha", "Beta"]} />);
  expect(tabStops()).toEqual(["Beta"]);
});
