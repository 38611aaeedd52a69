import type {AppWindows} from "../windows/app-windows.ts";
import {type AccountTransitionOptions, createDesktopAccountTransition} from "./account-transition.ts";
import type {TestAccountSession} from "./development-account-client.ts";
import {createMagicLinkClient} from "./magic-link-client.ts";
import {createTokenVault, type TokenVaultOptions} from "./token-vault.ts";

export interface AccountOptions {
  readonly safeStorage: TokenVaultOptions["safeStorage"];
  readonly userData: string;
  readonly serviceUrl: string;
  readonly cleanup: AccountTransitionOptions["cleanup"];
}

export type Account = ReturnType<typeof openAccount>;

/** Creates this process's token vaults, sign-in client and account transition. */
export function openAccount({safeStorage, userData: directory, serviceUrl, cleanup}: AccountOptions) {
  const vaultOptions = {safeStorage, directory, serviceUrl};
  const vault = createTokenVault(vaultOptions);
  const magicLink = createMagicLinkClient({...vaultOptions, accountVault: vault});
  const transition = createDesktopAccountTransition({getOwner: vault.get, cleanup});

  return {
    vault,
    magicLink,
    transition,
    /** Stores a pending invitation, since the user may have to sign in first. */
    inviteVault: createTokenVault({...vaultOptions, filename: "pending-invite.enc"}),

    /** Signs in as a test account. The lead window stays open and reloads. */
    async applyTestSession(
      windows: Pick<AppWindows, "changeAccount" | "lead" | "reloadAll">,
      {token}: TestAccountSession,
    ): Promise<void> {
      const change = async () => {
        await magicLink.cancel();
        vault.set(token);
      };
      await windows.changeAccount(windows.lead()?.contents, () => transition.change(change));
      const lead = windows.lead();
      if (lead) windows.reloadAll({allowUnload: false, only: [lead]});
    },
  };
}
