import axe from "axe-core";
import {useState} from "react";
import {expect, test, vi} from "vitest";
import {userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import "../styles/base.css";
import {Button, CountBadge, ErrorLine, Field, Notice, Switch, TextButton} from "./controls.tsx";

function SaveButton({onSave}: {onSave: () => void}) {
  const [busy, setBusy] = useState(false);
  const save = () => {
    onSave();
    setBusy(true);
  };
  return (
    <Button kind="primary" busy={busy && "Saving…"} onClick={save}>
      Save these settings
    </Button>
  );
}

test("a busy button shows its busy label, is disabled and keeps its size", async () => {
  const save = vi.fn();
  const screen = await render(<SaveButton onSave={save} />);
  await document.fonts.ready;
  const idleButton = screen.getByRole("button", {name: "Save these settings"});
  const width = idleButton.element().clientWidth;
  await idleButton.click();

  const busy = screen.getByRole("button", {name: "Saving…"});
  await expect.element(busy).toBeDisabled();
  expect(busy.element().clientWidth).toBe(width);
  expect(save).toHaveBeenCalledTimes(1);
});

function NameField() {
  const [name, setName] = useState("");
  return <Field label="Project name" optional maxLength={8} value={name} onValue={setName} />;
}

test("a field is focused by its label and shows a count near the limit", async () => {
  const screen = await render(<NameField />);
  await screen.getByText("Project name").click();
  await userEvent.keyboard("Aqua");
  await expect.element(screen.getByLabelText("Project name")).toHaveValue("Aqua");
  await expect.element(screen.getByText("4 / 8")).not.toBeInTheDocument();
  await userEvent.keyboard("rium");
  await expect.element(screen.getByText("8 / 8")).toBeVisible();
});

test("a switch toggles by its label and by Space", async () => {
  const change = vi.fn();
  const screen = await render(
    <Switch checked={false} onChange={change}>
      Show friend cursors
    </Switch>,
  );
  await screen.getByText("Show friend cursors").click();
  screen.getByRole("switch", {name: "Show friend cursors"}).element().focus();
  await userEvent.keyboard(" ");
  expect(change.mock.calls).toEqual([[true], [true]]);
});

test("an error has a retry button only when given onRetry", async () => {
  const retry = vi.fn();
  const screen = await render(
    <>
      <ErrorLine onRetry={retry}>The list could not be loaded.</ErrorLine>
      <ErrorLine>This name is taken.</ErrorLine>
    </>,
  );
  await expect.element(screen.getByRole("alert").getByText("This name is taken.")).toBeVisible();
  await screen.getByRole("button", {name: "Try again"}).click();
  expect(retry).toHaveBeenCalledOnce();
});

test("a count badge is hidden at zero and capped at 99+", async () => {
  const screen = await render(
    <>
      <CountBadge count={0} />
      <CountBadge count={120} />
    </>,
  );
  expect(screen.container.textContent).toBe("99+");
});

test("status colours meet WCAG AA contrast, also when hovered", async () => {
  const screen = await render(
    <>
      {(["info", "warning", "error"] as const).map(kind => (
        <Notice key={kind} kind={kind} action={<TextButton>Review</TextButton>} onDismiss={() => {}}>
          Edits are not synced. <span style={{color: "var(--notice-color)"}}>Details</span>
        </Notice>
      ))}
      <Button kind="danger">Delete project</Button>
    </>,
  );
  const button = screen.getByRole("button", {name: "Delete project"});
  await button.hover();
  await Promise.all(
    button
      .element()
      .getAnimations()
      .map(animation => animation.finished),
  );
  const {violations, passes} = await axe.run(screen.container);
  expect(violations).toEqual([]);
  expect(passes.map(rule => rule.id)).toContain("color-contrast");
});
