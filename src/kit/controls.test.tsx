import {useState} from "react";
import {expect, test, vi} from "vitest";
import {userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import "../styles/base.css";
import {Button, CountBadge, ErrorLine, Field, Switch} from "./controls.tsx";

// Page tests render what the user sees and act on it by role and name, in a real browser: sizes, focus and
// styles are real. `expect.element` waits until the page gets there.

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

test("a busy button says what it does, cannot be pressed again and keeps its size", async () => {
  const save = vi.fn();
  const screen = await render(<SaveButton onSave={save} />);
  await document.fonts.ready;
  const resting = screen.getByRole("button", {name: "Save these settings"});
  const width = resting.element().clientWidth;
  await resting.click();

  const busy = screen.getByRole("button", {name: "Saving…"});
  await expect.element(busy).toBeDisabled();
  expect(busy.element().clientWidth).toBe(width);
  expect(save).toHaveBeenCalledTimes(1);
});

function NameField() {
  const [name, setName] = useState("");
  return <Field label="Project name" optional maxLength={8} value={name} onValue={setName} />;
}

test("a field answers to its label, and its count appears near the limit", async () => {
  const screen = await render(<NameField />);
  await screen.getByText("Project name").click();
  await userEvent.keyboard("Aqua");
  await expect.element(screen.getByLabelText("Project name")).toHaveValue("Aqua");
  await expect.element(screen.getByText("4 / 8")).not.toBeInTheDocument();
  await userEvent.keyboard("rium");
  await expect.element(screen.getByText("8 / 8")).toBeVisible();
});

test("a switch is turned by its text and by the space bar", async () => {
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

test("an error offers to try again only where that helps", async () => {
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

test("a count shows only when something waits, and stays short", async () => {
  const screen = await render(
    <>
      <CountBadge count={0} />
      <CountBadge count={120} />
    </>,
  );
  expect(screen.container.textContent).toBe("99+");
});
