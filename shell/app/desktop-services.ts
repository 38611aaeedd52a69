import type {LocalFileScope, LocalFileSharingState} from "#shared/bridge/device.ts";
import type {GetOwner} from "../account/account-transition.ts";
import type {ChannelOptions} from "../bridge/channels.ts";
import type {WindowPage} from "../windows/platform-window.ts";

/**
 * Placeholders for the features that are not implemented yet. An implemented feature owns its types, is imported
 * directly by its file in `features/`, and removes its entry here; the last one deletes this file.
 */
export interface DesktopServices {
  readonly dictation?: DictationServices;

  readonly localFiles?: LocalFileServices;
}

export interface DictationServices {
  registerDictation(options: ChannelOptions & {readonly getOwner: GetOwner}): {
    cancelAll(): Promise<unknown>;
    cancelSender(page: WindowPage): Promise<unknown>;
  };
}

export interface LocalFileSharing {
  get(scope: unknown): Promise<LocalFileSharingState>;
  set(scope: unknown, allowed: unknown): Promise<LocalFileSharingState>;
  /** Ends every live grant; the remembered choices stay. */
  invalidate(): void;
  /** Ends the live grant of one session. */
  release(scope: LocalFileScope): void;
}

export interface LocalFileServices {
  createLocalFileSharing(options: {
    readonly serviceUrl: string;
    readonly getAccount: () => {readonly id: string; readonly token: string} | null;
    readonly preferencesFile: string;
  }): LocalFileSharing;
}
