import {isSecretName, SENSITIVE_DIRECTORIES} from "#shared/paths/secret-names.ts";

const BINARY_NAME =
  /\.(?:png|jpg|jpeg|gif|webp|ico|avif|pdf|zip|gz|tar|7z|woff|woff2|ttf|mp3|mp4|mov|sqlite|db|wasm|exe|dylib)$/i;

/** Whether a path that Git lists leads to one place below the checkout's top, on every system. */
export function isReviewable(path: string): boolean {
  return !/[\\\0]/.test(path) && path.split("/").every(part => part !== "" && part !== "." && part !== "..");
}

/** Whether a review leaves a file's contents unread because of its name. */
export function isUnread(path: string): boolean {
  return (
    BINARY_NAME.test(path) ||
    path
      .toLowerCase()
      .split("/")
      .some(name => SENSITIVE_DIRECTORIES.has(name) || isSecretName(name))
  );
}
