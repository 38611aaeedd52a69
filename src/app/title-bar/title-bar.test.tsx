import axe from "axe-core";
import {expect, test, vi} from "vitest";
import {render} from "vitest-browser-react";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import type {AccountWindowState} from "#shared/bridge/windows.ts";
import "#src/styles/base.css";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {DeveloperWindowControls} from "./developer-window-controls.tsx";
import {VersionBadge} from "./version-badge.tsx";

/** A fake bridge that each test fills in. Hoisted because the renderer reads it at import time. */
const shell = vi.hoisted(() => {
  const bridge: {-readonly [Member in keyof ShellBridge]: ShellBridge[Member]} = {};
  Object.assign(window, {orbelle: bridge});
  return bridge;
});

const installed: NativeUpdateState = {
  status: "current",
  version: "0.2.0-beta.9",
  channel: "beta",
  message: "",
};
const shown: InterfaceUpdateState = {
  status: "current",
  version: "0.2.0-beta.10",
  appVersion: "0.2.0-beta.9",
  message: "",
};

test("the version badge tracks both updaters and applies a ready update", async () => {
  let push: (state: NativeUpdateState) => void = () => undefined;
  let install = Promise.withResolvers<boolean>();
  Object.assign(shell, {
    getUpdateState: async () => installed,
    getRendererUpdateState: async () => shown,
    onUpdateState: (listener: typeof push) => {
      push = listener;
      return () => undefined;
    },
    installUpdate: vi.fn(() => install.promise),
  });
  const screen = await render(<VersionBadge />);
  await expect
    .element(screen.getByText("v0.2.0-beta.10"))
    .toHaveAttribute("title", "Interface 0.2.0-beta.10 · Lumora 0.2.0-beta.9");

  push({...installed, status: "ready", latestVersion: "0.2.0-beta.11"});
  await screen.getByRole("button", {name: "Restart to update"}).click();
  await expect.element(screen.getByText("Updating…")).toBeDisabled();
  install.reject(new Error("Error invoking remote method 'kivo:updates:install': Error: The disk is full."));
  await expect.element(screen.getByText("The disk is full.")).toBeVisible();

  install = Promise.withResolvers();
  await screen.getByRole("button", {name: "Update failed · Try again"}).click();
  install.resolve(false);
  await expect.element(screen.getByRole("button", {name: "Restart to update"})).toBeVisible();
  expect(shell.installUpdate).toHaveBeenCalledTimes(2);
});

const primary: AccountWindowState = {
  windowId: "main",
  isPrimaryWindow: true,
  developmentMode: false,
  canUseTestAccounts: false,
};

test("window options open one window per click and enable test accounts only when available", async () => {
  let push: (state: AccountWindowState) => void = () => undefined;
  const read = Promise.withResolvers<AccountWindowState>();
  const created = Promise.withResolvers<{windowId: string}>();
  Object.assign(shell, {
    getAccountWindowState: () => read.promise,
    onAccountWindowState: (listener: typeof push) => {
      push = listener;
      return () => undefined;
    },
    createAccountWindow: vi.fn(() => created.promise),
    setWindowDevelopmentMode: async () => primary,
  });
  const screen = await render(<DeveloperWindowControls />);
  const trigger = screen.getByRole("button", {name: "Window options"});
  await trigger.click();
  await expect.element(screen.getByRole("button", {name: "New window"})).toHaveFocus();

  push({...primary, developmentMode: true});
  read.resolve(primary);
  await expect.element(screen.getByRole("button", {name: "Test Tobble 1"})).toBeDisabled();
  await expect.element(screen.getByText("Update the app to use test accounts.")).toBeVisible();
  const {violations} = await axe.run(screen.container, {runOnly: ["label-content-name-mismatch"]});
  expect(violations).toEqual([]);

  await screen.getByRole("button", {name: "New window"}).click();
  await expect.element(screen.getByRole("button", {name: "New window"})).toBeDisabled();
  created.resolve({windowId: "second"});
  await expect.element(screen.getByRole("dialog")).not.toBeInTheDocument();
  expect(shell.createAccountWindow).toHaveBeenCalledOnce();
});

test("window options show a load error and can retry", async () => {
  let attempts = 0;
  Object.assign(shell, {
    onAccountWindowState: () => () => undefined,
    getAccountWindowState: async () => (attempts++ ? primary : null),
  });
  const screen = await render(<DeveloperWindowControls />);
  await screen.getByRole("button", {name: "Window options"}).click();
  await expect.element(screen.getByText("Window controls are unavailable. Try again.")).toBeVisible();
  await screen.getByRole("button", {name: "Try again"}).click();
  await expect.element(screen.getByRole("checkbox", {name: "Enable dev mode"})).toBeEnabled();
  await expect.element(screen.getByRole("alert")).not.toBeInTheDocument();
});
