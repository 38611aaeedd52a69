/*
 * Connects the renderer's account and sign-in requests to the vault, the windows and the queue of
 * account changes. A change enters through `windows`, which is given the transition as a callback;
 * the result of the vault update or link exchange travels back as the IPC answer. If any part of
 * that chain rejects, the caller gets the error and `onAccountChanged` is not called.
 */
import type {BridgeHandlers} from "../bridge/channels.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import type {Account} from "./account.ts";

export interface AccountHandlersOptions {
  /** Must already reject untrusted senders. */
  readonly bridge: BridgeHandlers;
  readonly windows: Pick<
    AppWindows,
    "prepareAccountChange" | "cancelAccountChange" | "changeAccount" | "expire"
  >;
  readonly account: Pick<Account, "vault" | "transition" | "magicLink">;
  /** Called after every sign-in and sign-out. */
  readonly onAccountChanged: () => void;
}

const MAX_EXPIRED_TOKEN_LENGTH = 16_384;

/**
 * IPC handlers for the account and sign-in. Every change follows the same sequence: prepare the other
 * windows, stop the account's desktop work, update the vault, close the other windows.
 */
export function registerAccountHandlers({
  bridge,
  windows,
  account: {vault, transition, magicLink},
  onAccountChanged,
}: AccountHandlersOptions): void {
  // Reads the vault, not the transition's `getOwner`, so the stored token is returned even while a
  // change is pending.
  bridge.handle("kivo:account:get", () => vault.get());

  bridge.handle("kivo:account:set", async ({sender}, token) => {
    // While a change is pending, the vault may still hold the outgoing token. If B is queued over
    // A, setting A again has to queue behind B, or B would win.
    if (!transition.hasPending() && token === vault.get()) {
      windows.cancelAccountChange(sender);
      // Stores the same token again because the caller expects the persistence result.
      const persistence = vault.set(token);
      onAccountChanged();
      return persistence;
    }
    const persistence = await windows.changeAccount(sender, () => transition.change(() => vault.set(token)));
    onAccountChanged();
    return persistence;
  });

  bridge.handle("kivo:account:prepare-change", async ({sender}) => {
    return (await windows.prepareAccountChange(sender)) || {ok: false};
  });
  bridge.handle("kivo:account:cancel-change", ({sender}) => windows.cancelAccountChange(sender));

  bridge.handle("kivo:account:expire", ({sender}, token) => {
    // The token comes from the renderer, so its type and size are checked at run time before it is
    // compared.
    if (typeof token !== "string" || !token || token.length > MAX_EXPIRED_TOKEN_LENGTH) return false;
    // Receives the getter, not a token read now, so the comparison can use the value current at
    // that moment.
    return windows.expire(sender, token, {
      current: vault.get,
      clear: async () => {
        await transition.change(() => vault.set(null));
        onAccountChanged();
      },
    });
  });

  bridge.handle("kivo:magic:request", (_event, email, invitationCode) =>
    magicLink.begin(email, invitationCode),
  );
  bridge.handle("kivo:magic:pending", () => magicLink.metadata());
  bridge.handle("kivo:magic:exchange", async ({sender}) => {
    // `exchange` is passed without its object, so it must not rely on `this`.
    const result = await windows.changeAccount(sender, () => transition.change(magicLink.exchange));
    onAccountChanged();
    return result;
  });
  bridge.handle("kivo:magic:cancel", () => magicLink.cancel());
}
