import {OPEN_LINK, parseInvite, parseMagicLink} from "../links/deep-links.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import type {WindowRecord} from "../windows/records.ts";
import type {AccountWindows} from "./account-windows.ts";
import type {MagicLinkClient} from "./magic-link-client.ts";
import type {TokenVault} from "./token-vault.ts";

export interface LinkDeliveryOptions {
  /** The process's command-line arguments. */
  readonly startArguments: readonly string[];
  readonly isReady: () => boolean;
  readonly windows: Pick<AppWindows, "lead" | "show" | "isQuitting">;
  /** Restores the saved windows when none is open. */
  readonly restoreWindows: () => Promise<unknown>;
  readonly inviteVault: Pick<TokenVault, "get" | "set">;
  readonly magicLink: Pick<MagicLinkClient, "accept" | "metadata">;
  /** Routes a sign-in link to the account window that requested it. */
  readonly routeMagicLink: AccountWindows["routeMagicLink"];
}

export type LinkDelivery = ReturnType<typeof createLinkDelivery>;

/** Delivers `orbelle:` deep links to the lead window. */
export function createLinkDelivery({
  startArguments,
  isReady,
  windows,
  restoreWindows,
  inviteVault,
  magicLink,
  routeMagicLink,
}: LinkDeliveryOptions) {
  let pendingInvite = startArguments.map(parseInvite).find(code => code !== null) ?? null;
  let queuedMagicLinks = startArguments.filter(parseMagicLink);
  /** Start-up opens the windows itself; a second launch meanwhile must not open them twice. */
  let hasStarted = false;

  function focusLead(): WindowRecord | undefined {
    const lead = windows.lead();
    if (lead) windows.show(lead);
    else if (hasStarted && !windows.isQuitting())
      restoreWindows().catch(() => {
        // The next activation retries.
      });
    return lead;
  }

  function acceptMagicLink(url: string): void {
    const lead = focusLead();
    const accepted = magicLink.accept(url);
    lead?.contents.send("kivo:magic-link", accepted ? (magicLink.metadata()?.requestId ?? "") : "");
  }

  async function routeOrAccept(url: string): Promise<void> {
    if (!(await routeMagicLink(url).catch(() => false))) acceptMagicLink(url);
  }

  function deliverInvite(value: string): void {
    const code = parseInvite(value);
    if (!code) return;
    pendingInvite = code;
    if (isReady()) inviteVault.set(code);
    focusLead()?.contents.send("kivo:invite", code);
  }

  function deliverUrl(url: string): void {
    if (url === OPEN_LINK) focusLead();
    else if (!parseMagicLink(url)) deliverInvite(url);
    else if (isReady()) void routeOrAccept(url);
    else queuedMagicLinks.push(url);
  }

  return {
    focusLead,
    acceptMagicLink,
    deliverUrl,
    pendingInvite: () => pendingInvite,

    clearInvite(): void {
      pendingInvite = null;
      inviteVault.set(null);
    },

    /** Call once Electron is ready; `safeStorage` is unavailable before that. */
    syncInviteVault(): void {
      if (pendingInvite) inviteVault.set(pendingInvite);
      else pendingInvite = inviteVault.get();
    },

    /**
     * Call once the windows are open. Delivers the links queued during start-up; later links may restore
     * windows.
     */
    async deliverQueued(): Promise<void> {
      hasStarted = true;
      const links = queuedMagicLinks;
      queuedMagicLinks = [];
      for (const link of links) await routeOrAccept(link);
    },
  };
}
