import type {ChannelOptions} from "#shell/bridge/channels.ts";
import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import {createDictationManager, type DictationManagerOptions} from "./dictation-manager.ts";

export type DictationOptions = ChannelOptions & DictationManagerOptions;

/** The window registry calls `cancelSender` when a window closes, crashes or loads a new document. */
export function registerDictation({handlers, trusted, ...options}: DictationOptions) {
  const manager = createDictationManager(options);
  const {cancelAll, cancelSender, hasActiveWork} = manager;

  const {handle} = onlyTrusted(handlers, trusted);
  handle("kivo:dictation:status", () => manager.getDictationStatus());
  handle("kivo:dictation:start", ({sender}, request) => manager.startDictation(request, sender));
  handle("kivo:dictation:get", (_event, id) => manager.getDictation(id));
  handle("kivo:dictation:stop", (_event, id) => manager.stopDictation(id));
  handle("kivo:dictation:cancel", (_event, id) => manager.cancelDictation(id));

  return {cancelAll, cancelSender, hasActiveWork};
}
