import type {ChannelOptions} from "#shell/bridge/channels.ts";
import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";
import {createDictationManager, type DictationManagerOptions} from "./dictation-manager.ts";

export type DictationOptions = ChannelOptions & DictationManagerOptions;

export interface DictationRegistration {
  readonly cancelAll: () => Promise<void>;
  /** The window registry calls this when a window closes, crashes or loads a new document. */
  readonly cancelSender: (sender: WindowPage) => Promise<void>;
  readonly hasActiveWork: () => boolean;
}

export function registerDictation({handlers, trusted, ...options}: DictationOptions): DictationRegistration {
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
