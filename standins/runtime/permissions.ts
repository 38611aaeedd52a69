/*
 * Keeps the handlers that the shell sets on its default session and turns their answers into
 * permission settings of the browser. Without handlers, everything is granted. `apply` goes
 * through the whole table at once, so a request handler set afterwards counts only from the next
 * `apply`.
 */
import type {Session, WebContents} from "electron";
import type {Browser} from "./devtools.ts";
import {playing} from "./playing.ts";

type RequestHandler = NonNullable<Parameters<Session["setPermissionRequestHandler"]>[0]>;
type CheckHandler = NonNullable<Parameters<Session["setPermissionCheckHandler"]>[0]>;
type Permission = Parameters<RequestHandler>[1];

/** What pages may ask for, by the runtime's names and by the browser's. */
const PERMISSIONS: readonly (readonly [Permission, string])[] = [
  ["clipboard-read", "clipboard-read"],
  ["clipboard-sanitized-write", "clipboard-write"],
  ["geolocation", "geolocation"],
  ["idle-detection", "idle-detection"],
  ["media", "camera"],
  ["media", "microphone"],
  ["midi", "midi"],
  ["notifications", "notifications"],
  ["window-management", "window-management"],
];

/** The shell's word on what pages may do. The browser wants it before a page asks, so the handlers are asked then. */
export function createPermissions() {
  let mayRequest: RequestHandler = (_contents, _permission, answer) => answer(true);
  let isGranted: CheckHandler = () => true;

  return {
    defaultSession: playing<Session>("session.defaultSession", {
      setPermissionRequestHandler: handler => {
        // Passing null leaves the earlier handler in place.
        if (handler) mayRequest = handler;
      },
      setPermissionCheckHandler: handler => {
        if (handler) isGranted = handler;
      },
    }),
    // `media` stands in the table twice, so the request handler is asked once for the camera and
    // once for the microphone.
    apply: (browser: Browser, contents: WebContents) => {
      const details = {isMainFrame: true, requestingUrl: ""};
      for (const [permission, name] of PERMISSIONS)
        mayRequest(
          contents,
          permission,
          answer => {
            // Both handlers must agree; the check handler is not asked after a refusal.
            const granted = answer && isGranted(contents, permission, "", details);
            browser.tell("Browser.setPermission", {
              permission: {name},
              setting: granted ? "granted" : "denied",
            });
          },
          details,
        );
    },
  };
}
