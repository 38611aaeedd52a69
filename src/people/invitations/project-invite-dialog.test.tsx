import jsQR from "jsqr";
import {expect, test, vi} from "vitest";
import {page} from "vitest/browser";
import {fakeBridge} from "#src/testing/fake-bridge.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {ProjectInviteDialog} from "./project-invite-dialog.tsx";

vi.hoisted(() =>
  Object.defineProperty(window, "orbelle", {value: {serverUrl: "https://lumora.test"}, configurable: true}),
);

const renderDialog = (code: string) => renderSignedIn(<ProjectInviteDialog code={code} onClose={vi.fn()} />);

test.each([20, 256])("the QR code of a %i-character code decodes to the link", async length => {
  const code = "aB3_".repeat(length / 4);
  await renderDialog(code);
  const image = page.getByAltText("QR code for this project invitation");
  await expect.element(image).toBeVisible();
  const bitmap = await createImageBitmap(
    await (await fetch(image.element().getAttribute("src") ?? "")).blob(),
  );
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext("2d");
  context?.drawImage(bitmap, 0, 0);
  const pixels = context?.getImageData(0, 0, 384, 384).data ?? new Uint8ClampedArray();
  expect(jsQR(pixels, 384, 384)?.data).toBe(`https://lumora.test/join#invite=${code}`);
});

test("explains an outdated shell and a failed copy", async () => {
  fakeBridge({copyText: () => Promise.reject(new Error("Denied"))});
  await renderDialog("a".repeat(20));
  await page.getByRole("button", {name: "Telegram"}).click();
  await expect.element(page.getByRole("alert")).toMatchTextContent(/Update Lumora to share directly/);
  await page.getByRole("button", {name: "Copy invitation link"}).click();
  await expect.element(page.getByRole("alert")).toMatchTextContent(/Could not copy automatically/);
});

test("offers only the bare code when no link can be built", async () => {
  await renderDialog("short");
  await expect.element(page.getByRole("alert")).toMatchTextContent(/This invitation is unavailable/);
  await expect.element(page.getByRole("button", {name: "Email"})).toBeDisabled();
  await expect.element(page.getByRole("button", {name: "Copy invite code"})).toBeEnabled();
});
