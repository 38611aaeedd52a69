/*
 * Puts the app's permission policy into effect in Chromium. The app installs its handlers on the
 * default session; `apply` then asks them about each listed permission and sends the answers to
 * the browser. A handler installed later has no effect there until `apply` runs again.
 */
import type {Session, WebContents} from "electron";
import type {Browser} from "../chromium/devtools.ts";
import {fakeApi} from "../fake-api.ts";

type RequestHandler = NonNullable<Parameters<Session["setPermissionRequestHandler"]>[0]>;
type CheckHandler = NonNullable<Parameters<Session["setPermissionCheckHandler"]>[0]>;
type Permission = Parameters<RequestHandler>[1];

/** Pairs of Electron's and Chromium's names for each permission. */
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

/** Permission handlers. CDP needs permissions set in advance, so the handlers are called when a page is created. */
export function createPermissions() {
  // Both defaults allow everything, so an app that installs no handlers has all the listed
  // permissions granted.
  let requestHandler: RequestHandler = (_contents, _permission, callback) => callback(true);
  let checkHandler: CheckHandler = () => true;

  return {
    defaultSession: fakeApi<Session>("session.defaultSession", {
      setPermissionRequestHandler: handler => {
        if (handler) requestHandler = handler;
      },
      setPermissionCheckHandler: handler => {
        if (handler) checkHandler = handler;
      },
    }),
    apply: (browser: Browser, contents: WebContents) => {
      const details = {isMainFrame: true, requestingUrl: ""};
      // "media" comes up twice, for camera and microphone, with identical arguments, so the
      // handler is called once for each.
      for (const [permission, name] of PERMISSIONS)
        requestHandler(
          contents,
          permission,
          allowed => {
            // Both handlers must agree, and the check handler is asked only if the request was
            // allowed. The setting is sent when the callback runs, so a handler may answer later;
            // until it does, nothing is sent for that permission.
            const granted = allowed && checkHandler(contents, permission, "", details);
            browser.notify("Browser.setPermission", {
              permission: {name},
              setting: granted ? "granted" : "denied",
            });
          },
          details,
        );
    },
  };
}
