import type {ConnectError} from "#shared/bridge/tobble.ts";
import {CredentialsUnavailableError} from "#shell/github/brokers/broker-error.ts";
import {CANCELLED, describeGithubError} from "#shell/github/error-copy.ts";
import type {TobbleRunResult} from "../runner.ts";
import {firstLine, LONG_LINE_LENGTH, listedFiles, oneLine} from "./tool-output.ts";

const BUSY_MESSAGE = "Lumora is already connecting this folder. Try again in a minute.";
const TRY_AGAIN = "That did not work. Try again.";

const retryable = (code: string, message: string): ConnectError => ({code, message, retryable: true});
const permanent = (code: string, message: string): ConnectError => ({code, message, retryable: false});

export const INVALID_REQUEST = permanent("INVALID_REQUEST", "Choose a project to connect.");
export const NOT_CONNECTED = permanent("NOT_CONNECTED", "This folder is not connected to that project.");
export const BUSY = retryable("BUSY", BUSY_MESSAGE);
export const INTERNAL = retryable("INTERNAL", TRY_AGAIN);

export function checkoutFailure(error: unknown): ConnectError {
  const message = error instanceof Error ? oneLine(error.message) : "";
  return permanent("CHECKOUT", message || "Choose a project from the local project list.");
}

/** Describes an error thrown before the CLI ran. */
export function preparationFailure(error: unknown): ConnectError {
  if (error instanceof CredentialsUnavailableError)
    return retryable(
      "GITHUB_LOCAL_CREDENTIALS",
      "Local Git credentials are unavailable. Quit and reopen Lumora, then choose Connect again.",
    );
  return describeGithubError(error) ?? INTERNAL;
}

/** Describes a run of `tobble connect` that did not succeed. */
export function connectFailure({
  cancelled,
  spawnError,
  timedOut,
  code,
  stderr,
}: TobbleRunResult): ConnectError {
  if (cancelled) return CANCELLED;
  if (spawnError)
    return retryable(
      "UNAVAILABLE",
      "Lumora could not start its tobble command. Quit and reopen Lumora, then try again.",
    );
  if (timedOut) return retryable("TIMEOUT", "Connecting took too long. Try again.");
  switch (code) {
    case 6:
      return retryable("GITHUB_REFUSED", firstLine(stderr) || TRY_AGAIN);
    case 7:
      return accessFailure(stderr);
    case 8:
      return refusal(stderr);
    case 9:
      return permanent("NOT_CONNECTED", firstLine(stderr) || TRY_AGAIN);
    default:
      return INTERNAL;
  }
}

function accessFailure(stderr: string): ConnectError {
  if (/^tobble: GitHub sign-in needed/m.test(stderr))
    return permanent(
      "SIGN_IN",
      "GitHub sign-in needed. Sign in to GitHub for Git on this Mac, then choose Connect again.",
    );
  if (/^tobble: GitHub refused access to this repository/m.test(stderr))
    return permanent("DENIED", "GitHub refused access to this repository.");
  return retryable(
    "UNREACHABLE",
    "Can't reach GitHub, or your GitHub sign-in has expired. Your work is safe locally.",
  );
}

function refusal(stderr: string): ConnectError {
  if (/already connected to project/i.test(stderr))
    return permanent(
      "REFUSED",
      "This folder is already connected to another Lumora project. Run tobble disconnect in this folder, then choose Connect again.",
    );
  if (/look like credentials/i.test(stderr)) {
    const files = listedFiles(stderr);
    const list = files.length > 0 ? ` (${files.join(", ")})` : "";
    const message = `Credential files are in your unpushed commits${list}: remove them from those commits, then choose Connect again.`;
    return permanent("REFUSED", oneLine(message, LONG_LINE_LENGTH));
  }
  if (/Another tobble connect is already running/i.test(stderr)) return retryable("REFUSED", BUSY_MESSAGE);
  if (/(?:lock|config) file is busy/i.test(stderr))
    return retryable("REFUSED", "Git is busy in this folder. Try again in a minute.");
  return permanent("REFUSED", firstLine(stderr) || TRY_AGAIN);
}
