import {version} from "#package.json";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import {OTHER_WINDOW_EDITS} from "#shared/bridge/windows.ts";
import {isFiniteNumber} from "#shared/service/fields.ts";
import {clamp} from "#src/lib/clamp.ts";
import {errorText} from "#src/lib/service/api.ts";

/** The renderer's version, which can be updated independently of the application. */
export const INTERFACE_VERSION: string = version;

export const OLD_SHELL_UPDATE_TEXT =
  "Updating from here needs a newer Lumora. Use Lumora → Update status… instead.";
export const UPDATE_START_FAILED_TEXT = "The update could not start. Try again.";

const UPDATE_ACTION_LABELS = {"apply-interface": "Update now", "install-shell": "Restart to update"} as const;
const BUSY_LABEL = "Updating…";
const FAILED_LABEL = "Update failed · Try again";
const APPLIED_TITLE = "The interface update is applied and loads with the next reload.";

export type UpdateAction = keyof typeof UPDATE_ACTION_LABELS;

export interface VersionBadgeModel {
  readonly kind: "version" | "busy" | "action" | "failed";
  readonly label: string;
  readonly title: string;
  readonly action?: UpdateAction;
}

export interface VersionBadgeProgress {
  /** The action that the user started, while it is pending. */
  readonly pending?: UpdateAction | null;
  readonly error?: string | null;
}

export interface VersionBadgeBuild {
  readonly desktop: boolean;
  readonly version: string;
  /** Neither update state could be read from the shell. */
  readonly unavailable: boolean;
}

const asVersion = (text: string | null | undefined) =>
  text && /^\d+\.\d+\.\d+(?:-[\w.-]+)?$/.test(text) ? text : undefined;

const isBeta = (version: string) => version.includes("-beta.");

const percentText = (percent: number | undefined) =>
  `${Math.round(isFiniteNumber(percent) ? clamp(percent, 0, 100) : 0)}%`;

function busyTitle(
  pending: UpdateAction | null | undefined,
  shell: NativeUpdateState | null | undefined,
  page: InterfaceUpdateState | null | undefined,
): string {
  if (pending === "install-shell")
    return `Installing ${shell?.latestVersion ? `Lumora ${shell.latestVersion}` : "the Lumora update"}. Lumora restarts in a moment.`;
  if (pending === "apply-interface")
    return `Applying ${page?.latestVersion ? `interface ${page.latestVersion}` : "the interface update"}. Lumora reloads in a moment.`;
  return page?.message || APPLIED_TITLE;
}

function offeredAction(
  shell: NativeUpdateState | null | undefined,
  page: InterfaceUpdateState | null | undefined,
): {readonly action: UpdateAction; readonly title: string} | undefined {
  if (shell?.status === "ready") {
    const update = shell.latestVersion ? `Lumora ${shell.latestVersion}` : "A Lumora update";
    return {action: "install-shell", title: `${update} is downloaded. Restarts to install.`};
  }
  if (page?.status === "staged") {
    const update = page.latestVersion ? `Interface ${page.latestVersion}` : "An interface update";
    const title = `${update} is ready. Reloads Lumora and temporarily disconnects the desktop. Hosted runs continue.`;
    return {action: "apply-interface", title};
  }
  return undefined;
}

function versionTitle(
  running: string,
  installed: string | undefined,
  shell: NativeUpdateState | null | undefined,
  page: InterfaceUpdateState | null | undefined,
): string {
  if (page?.status === "downloading") {
    const update = page.latestVersion ? `interface ${page.latestVersion}` : "the interface update";
    return `Downloading ${update} · ${percentText(page.percent)}`;
  }
  if (shell?.status === "downloading") {
    const update = shell.latestVersion ? `Lumora ${shell.latestVersion}` : "the Lumora update";
    return `Downloading ${update} · ${percentText(shell.percent)}`;
  }
  if (page?.status === "error" && page.message) return page.message;
  if (shell?.status === "error" && shell.message) return shell.message;
  return installed && installed !== running
    ? `Interface ${running} · Lumora ${installed}`
    : `Lumora ${running}`;
}

/** The title bar's badge, shown only in beta versions. An application update takes priority over a renderer update. */
export function versionBadgeModel(
  shell: NativeUpdateState | null | undefined,
  page: InterfaceUpdateState | null | undefined,
  {pending, error}: VersionBadgeProgress,
  {desktop, version, unavailable}: VersionBadgeBuild,
): VersionBadgeModel | undefined {
  if (!desktop)
    return isBeta(version)
      ? {kind: "version", label: `v${version}`, title: `Web app version ${version}`}
      : undefined;

  const installed = asVersion(page?.appVersion) ?? asVersion(shell?.version);
  const running = asVersion(page?.version) ?? installed;
  if (running && !isBeta(running)) return undefined;
  if (pending || page?.status === "applied")
    return {kind: "busy", label: BUSY_LABEL, title: busyTitle(pending, shell, page)};

  const offered = offeredAction(shell, page);
  if (offered) {
    const {action} = offered;
    if (error && error !== OTHER_WINDOW_EDITS)
      return {kind: "failed", action, label: FAILED_LABEL, title: error};
    return {kind: "action", action, label: UPDATE_ACTION_LABELS[action], title: error || offered.title};
  }
  if (!running)
    return {
      kind: "version",
      label: "Beta",
      title: unavailable ? "Installed app version is unavailable" : "Reading installed app version",
    };
  return {kind: "version", label: `v${running}`, title: versionTitle(running, installed, shell, page)};
}

export function badgeClassName(kind: string): string {
  const states: Readonly<Record<string, string>> = {
    busy: " is-busy",
    action: " is-action",
    failed: " is-action is-failed",
  };
  return `beta-version-badge${Object.hasOwn(states, kind) ? states[kind] : ""}`;
}

/** Why an update did not start, using the shell's message if there is one. */
export function updateErrorText(error: unknown, fallback: string = UPDATE_START_FAILED_TEXT): string {
  return errorText(typeof error === "string" ? new Error(error) : error, fallback);
}
