import {expect, test, vi} from "vitest";
import {page, userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import {fakeBridge} from "../testing/fake-bridge.ts";
import {LocalFileAccessControl} from "./local-file-access-control.tsx";

const NEW_SESSION = {roomId: "r", threadId: "t", createdAt: "2999-01-01T00:00:00.000Z", isOwn: true};

function fakeSharing() {
  const state = {allowed: false, transferred: 3, persistent: true};
  const get = vi.fn(async () => ({...state}));
  const set = vi.fn(async (_scope: unknown, allowed: boolean) => ({...Object.assign(state, {allowed})}));
  fakeBridge({getLocalFileSharing: get, setLocalFileSharing: set});
  return {get, set};
}

const trigger = (state: string) => page.getByRole("button", {name: `Local files ${state}`});
const checkbox = page.getByRole("checkbox", {name: "Allow local files for this session"});

test("turns a new session on once, and keeps it off after the user turned it off", async () => {
  const {get, set} = fakeSharing();
  const screen = await render(<LocalFileAccessControl {...NEW_SESSION} />);
  await trigger("allowed").click();
  await expect.element(page.getByText("3 files shared")).toBeVisible();
  await expect.element(checkbox).toHaveFocus();
  await userEvent.keyboard(" ");
  await expect.element(checkbox).not.toBeChecked();

  await screen.unmount();
  await render(<LocalFileAccessControl {...NEW_SESSION} />);
  await trigger("off").click();
  expect(set.mock.calls.map(([, allowed]) => allowed)).toEqual([true, false]);

  get.mockRejectedValue(new Error("Offline."));
  await expect.element(page.getByText("Access could not be checked. Last confirmed: off.")).toBeVisible();
  await expect.element(trigger("access unavailable").getByText("?")).toBeVisible();
});

test("reports a failed change only if the user made it", async () => {
  const {set} = fakeSharing();
  set.mockRejectedValue(new Error("Refused."));
  await render(<LocalFileAccessControl {...NEW_SESSION} />);
  await trigger("off").click();
  expect([set.mock.calls.length, page.getByRole("alert").query()]).toEqual([1, null]);
  await checkbox.click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Could not change access. Try again.");
});

test("never turns on a session that the member does not own", async () => {
  const {set} = fakeSharing();
  const screen = await render(<LocalFileAccessControl {...NEW_SESSION} isOwn={false} disabled />);
  await trigger("off").click();
  await expect.element(checkbox).toBeDisabled();

  // Any member can drive the agent of a session without an owner, so its default is off.
  await screen.rerender(<LocalFileAccessControl {...NEW_SESSION} isOwn={false} />);
  await expect.element(checkbox).toBeEnabled();
  expect(set).not.toHaveBeenCalled();
  await checkbox.click();
  await expect.element(trigger("allowed")).toBeVisible();
});

test("points a browser user to the desktop app", async () => {
  await render(<LocalFileAccessControl {...NEW_SESSION} />);
  await trigger("unavailable").click();
  await expect.element(page.getByText(/Open this session in the Lumora desktop app/)).toBeVisible();
});
