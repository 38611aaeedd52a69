import type {Account} from "../account/account.ts";
import type {AccountWindows} from "../account/account-windows.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import type {BridgeHandlers} from "./channels.ts";

export interface AccountHandlersOptions {
  /** Answers pages of our own only. */
  readonly bridge: BridgeHandlers;
  readonly windows: Pick<
    AppWindows,
    "prepareAccountChange" | "cancelAccountChange" | "changeAccount" | "expire"
  >;
  readonly account: Pick<Account, "vault" | "transition" | "magicLink">;
  /** Tells every window what the account now allows. */
  readonly refreshOwnerState: AccountWindows["refreshOwnerState"];
}

const LONGEST_EXPIRED_TOKEN = 16_384;

/**
 * The account and its sign-in. Every change takes the same road: the other windows wind down, the desktop work of
 * the account stops, the vault changes, the other windows close.
 */
export function registerAccountHandlers({
  bridge,
  windows,
  account: {vault, transition, magicLink},
  refreshOwnerState,
}: AccountHandlersOptions): void {
  bridge.handle("kivo:account:get", () => vault.get());

  bridge.handle("kivo:account:set", async ({sender}, token) => {
    if (!transition.hasPending() && token === vault.get()) {
      windows.cancelAccountChange(sender);
      const persistence = vault.set(token);
      refreshOwnerState();
      return persistence;
    }
    const persistence = await windows.changeAccount(sender, () => transition.change(() => vault.set(token)));
    refreshOwnerState();
    return persistence;
  });

  bridge.handle("kivo:account:prepare-change", async ({sender}) => {
    return (await windows.prepareAccountChange(sender)) || {ok: false};
  });
  bridge.handle("kivo:account:cancel-change", ({sender}) => windows.cancelAccountChange(sender));

  bridge.handle("kivo:account:expire", ({sender}, token) => {
    if (typeof token !== "string" || !token || token.length > LONGEST_EXPIRED_TOKEN) return false;
    return windows.expire(sender, token, {
      current: vault.get,
      clear: async () => {
        await transition.change(() => vault.set(null));
        refreshOwnerState();
      },
    });
  });

  bridge.handle("kivo:magic:request", (_event, email, invitationCode) =>
    magicLink.begin(email, invitationCode),
  );
  bridge.handle("kivo:magic:pending", () => magicLink.metadata());
  bridge.handle("kivo:magic:exchange", async ({sender}) => {
    const result = await windows.changeAccount(sender, () => transition.change(magicLink.exchange));
    refreshOwnerState();
    return result;
  });
  bridge.handle("kivo:magic:cancel", () => magicLink.cancel());
}
