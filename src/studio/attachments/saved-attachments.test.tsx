import {expect, test, vi} from "vitest";
import {userEvent} from "vitest/browser";
import {render} from "vitest-browser-react";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {SavedAttachments} from "./saved-attachments.tsx";

const GIF = Uint8Array.from(atob("R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=="), c =>
  c.charCodeAt(0),
);

function renderFiles(routes: FakeRoutes) {
  fakeService(routes);
  const files = Object.entries({one: "image/gif", drawing: "image/svg+xml", two: "IMAGE/GIF"});
  const attachments = files.map(([id, mimeType]) => ({id, name: id, size: 2048, mimeType}));
  return renderSignedIn(<SavedAttachments attachments={attachments} projectId="r" token="token" />);
}

test("the preview pages through the images, retries a failed load, and returns the focus", async () => {
  const routes: FakeRoutes = {"GET /rooms/r/attachments/two": new Response(GIF)};
  const screen = await renderFiles(routes);
  const opener = screen.getByRole("button", {name: "Preview two"});
  await opener.click();
  const dialog = screen.getByRole("dialog", {name: "Image preview"});
  await expect.element(dialog.getByRole("img", {name: "two"})).toBeVisible();
  expect(screen.container.inert).toBe(true);

  await userEvent.keyboard("{ArrowRight}");
  await expect.element(dialog.getByText("1 of 2")).toBeVisible();
  await expect.element(dialog.getByText("Couldn’t load this image. Try again.")).toBeVisible();
  await expect.element(dialog.getByRole("button", {name: "Download"})).toBeDisabled();
  routes["GET /rooms/r/attachments/one"] = new Response(GIF);
  await dialog.getByRole("button", {name: "Try again"}).click();
  await expect.element(dialog.getByRole("img", {name: "one"})).toBeVisible();
  await dialog.getByRole("button", {name: "Previous image"}).click();
  await expect.element(dialog.getByText("2 of 2")).toBeVisible();

  await userEvent.keyboard("{Escape}");
  await expect.element(opener).toHaveFocus();
});

test("a dialog that opens during the preview is shown above it", async () => {
  const screen = await renderFiles({"GET /rooms/r/attachments/two": new Response(GIF)});
  await screen.getByRole("button", {name: "Preview two"}).click();
  const onClose = vi.fn();
  await render(
    <Modal title="Search" onClose={onClose}>
      Results
    </Modal>,
  );
  await screen.getByRole("dialog", {name: "Search"}).getByRole("button").click();
  expect(onClose).toHaveBeenCalled();
});

test("an SVG is offered as a download only, and a failed download says why", async () => {
  const screen = await renderFiles({"GET /rooms/r/attachments/drawing": 500});
  await screen.getByRole("button", {name: "Download drawing"}).click();
  await expect.element(screen.getByRole("alert")).toHaveTextContent("Download failed (500). Try again.");
});
