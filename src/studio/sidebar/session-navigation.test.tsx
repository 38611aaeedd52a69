import {expect, test} from "vitest";
import {userEvent} from "vitest/browser";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {testThread} from "#src/testing/records.ts";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {SessionNavigation} from "./session-navigation.tsx";

const ARCHIVED = {archivedAt: "2026-02-01T00:00:00Z"};

async function renderList(routes: FakeRoutes) {
  fakeService(routes);
  const threads = [testThread({id: "a", title: "Alpha"}), testThread({id: "b", title: "Beta"})];
  const {screen, connection} = await renderInStudio(<SessionNavigation archiveDock={null} />, {
    room: {threads},
  });
  const button = (name: string) => screen.getByRole("button", {name, exact: true});
  const press = (name: string) => {
    button(name).element().focus();
    return userEvent.keyboard("{Enter}");
  };
  return {screen, connection, button, press};
}

test("archives optimistically, and moves the focus to a neighbour or else to the archived group", async () => {
  const response = Promise.withResolvers<object>();
  const {screen, button, press} = await renderList({
    "PATCH /rooms/r/threads/a": () => response.promise,
    "PATCH /rooms/r/threads/b": ARCHIVED,
  });
  await press("Archive Alpha");
  await expect.element(button("Beta")).toHaveFocus();
  await press("Archive Beta");
  await expect.element(button("Archived sessions")).toHaveFocus();
  await expect.element(screen.getByText("No active sessions. Start a new session above.")).toBeVisible();

  await press("Archived sessions");
  await expect.element(button("Restore Beta")).toBeEnabled();
  await expect.element(button("Restore Alpha")).toBeDisabled();
  response.resolve(ARCHIVED);
  await expect.element(button("Restore Alpha")).toBeEnabled();
  await expect.element(screen.getByText("Session archived.")).toBeInTheDocument();
});

test("a failure returns the session to its place and offers a retry, but not while disconnected", async () => {
  const routes: FakeRoutes = {"PATCH /rooms/r/threads/a": 500};
  const {screen, connection, button, press} = await renderList(routes);
  await press("Archive Alpha");
  await expect.element(screen.getByText("Couldn’t archive this session.")).toBeVisible();

  connection.status.patch({connected: false});
  await expect.element(button("Try again")).toBeDisabled();
  await expect
    .element(button("Archive Alpha"))
    .toHaveAttribute("title", "Reconnect to change archived sessions");

  routes["PATCH /rooms/r/threads/a"] = ARCHIVED;
  connection.status.patch({connected: true});
  await button("Try again").click();
  await expect.element(screen.getByText("Session archived.")).toBeInTheDocument();
  await expect.element(screen.getByRole("alert")).not.toBeInTheDocument();
  await expect.element(button("Alpha")).not.toBeInTheDocument();
});

test("a double click on Archive spares the session that takes the place of the archived one", async () => {
  const {button} = await renderList({"PATCH /rooms/r/threads/a": ARCHIVED});
  const archive = button("Archive Alpha").element();
  const {x, y} = archive.getBoundingClientRect();
  const pressed = () => document.elementFromPoint(x + 5, y + 5)?.closest("button")?.ariaLabel;
  expect(pressed()).toBe("Archive Alpha");
  archive.dispatchEvent(new MouseEvent("click", {bubbles: true}));
  expect(pressed()).toBeUndefined();
  await expect.poll(pressed).toBe("Archive Beta");
});
