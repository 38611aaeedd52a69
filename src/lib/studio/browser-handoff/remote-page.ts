/** Translates local input into events for the remote page. */

import {
  HANDOFF_KEYS,
  HANDOFF_MODIFIERS,
  type HandoffInputEvent,
  isWebAddress,
  MAX_SCROLL_PX,
} from "#shared/service/handoff-requests.ts";
import {clamp} from "#src/lib/clamp.ts";
import type {BrowserHandoff} from "./handoff-responses.ts";

interface Size {
  readonly width: number;
  readonly height: number;
}

export interface PagePoint {
  readonly x: number;
  readonly y: number;
}

/** The page pixel under the pointer, for a frame letterboxed into `box`. Undefined in the bands beside it. */
export function mapFramePoint(
  clientX: number,
  clientY: number,
  box: Size & {readonly left: number; readonly top: number},
  {width, height}: Size,
): PagePoint | undefined {
  if (![box.width, box.height, width, height].every(size => size > 0)) return undefined;
  const scale = Math.min(box.width / width, box.height / height);
  const x = (clientX - box.left - (box.width - width * scale) / 2) / scale;
  const y = (clientY - box.top - (box.height - height * scale) / 2) / scale;
  if (x < -0.5 || y < -0.5 || x > width + 0.5 || y > height + 0.5) return undefined;
  const toPixel = (value: number, size: number) => clamp(Math.round(value), 0, size - 1);
  return {x: toPixel(x, width), y: toPixel(y, height)};
}

/** By `deltaMode`: pixels, lines, pages. */
const WHEEL_UNITS_PX = [1, 40, 800];

export function scrollDistance({deltaY, deltaMode}: Pick<WheelEvent, "deltaY" | "deltaMode">): number {
  const pixels = Math.round(deltaY * (WHEEL_UNITS_PX[deltaMode] ?? 1));
  return clamp(pixels, -MAX_SCROLL_PX, MAX_SCROLL_PX);
}

type KeyPress = Pick<KeyboardEvent, "key" | "shiftKey" | "ctrlKey" | "altKey" | "metaKey">;

/** Undefined for keys that stay local, such as shortcuts. */
export function keyPressEvent(press: KeyPress): HandoffInputEvent | undefined {
  const key = HANDOFF_KEYS.find(name => name === press.key);
  if (key) {
    const held = {Shift: press.shiftKey, Control: press.ctrlKey, Alt: press.altKey, Meta: press.metaKey};
    const modifiers = HANDOFF_MODIFIERS.filter(name => held[name]);
    return modifiers.length > 0 ? {type: "key", key, modifiers} : {type: "key", key};
  }
  const isCharacter = [...press.key].length === 1 && !press.ctrlKey && !press.metaKey;
  return isCharacter ? {type: "type", text: press.key} : undefined;
}

/** Adds "https://" when there is no scheme. Undefined unless the result is an http(s) address. */
export function normalizeAddress(input: string): string | undefined {
  const text = input.trim();
  if (!/^\S+$/.test(text)) return undefined;
  const address = /^[a-z][a-z0-9+.-]*:/i.test(text) ? text : `https://${text}`;
  return isWebAddress(address) ? address : undefined;
}

/** A sign-in's page is neither on the expected site nor on one of its subdomains. */
export function isOffSite(
  {mode, loginSite}: Pick<BrowserHandoff, "mode" | "loginSite">,
  pageHost: string,
): boolean {
  const host = pageHost.toLowerCase().replace(/\.$/, "");
  const site = loginSite.toLowerCase();
  return mode === "login" && host !== "" && site !== "" && host !== site && !host.endsWith(`.${site}`);
}
