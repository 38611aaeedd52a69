import {createStore, type ReadableStore} from "./store.ts";

const TOAST_MS = 6000;

export interface Toast {
  /** When it was raised, in epoch milliseconds. */
  readonly id: number;
  readonly text: string;
}

const store = createStore<Toast | null>(null);
let timer: ReturnType<typeof setTimeout> | undefined;

/** The toast on screen. The root screen renders it. */
export const currentToast: ReadableStore<Toast | null> = store;

/** Shows a notice above every screen for six seconds, replacing the previous one. */
export function showToast(text: string): void {
  clearTimeout(timer);
  timer = setTimeout(dismissToast, TOAST_MS);
  store.set({id: Date.now(), text});
}

export function dismissToast(): void {
  clearTimeout(timer);
  store.set(null);
}
