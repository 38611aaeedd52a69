import type {AccountWindows} from "../account/account-windows.ts";
import type {MagicLinkClient} from "../account/magic-link-client.ts";
import type {TokenVault} from "../account/token-vault.ts";
import type {AppWindows} from "../windows/app-windows.ts";
import type {WindowRecord} from "../windows/records.ts";
import {OPEN_LINK, parseInvite, parseMagicLink} from "./deep-links.ts";

export interface LinkDeliveryOptions {
  /** The arguments that the program was started with. */
  readonly startArguments: readonly string[];
  readonly isReady: () => boolean;
  readonly windows: Pick<AppWindows, "lead" | "show" | "isQuitting">;
  /** Brings the recorded windows back when there is none. */
  readonly restoreWindows: () => Promise<unknown>;
  readonly inviteVault: Pick<TokenVault, "get" | "set">;
  readonly magicLink: Pick<MagicLinkClient, "accept" | "metadata">;
  /** Finds the account window whose sign-in request a link answers. */
  readonly routeMagicLink: AccountWindows["routeMagicLink"];
}

export type LinkDelivery = ReturnType<typeof createLinkDelivery>;

/** Takes the `orbelle:` links that reach the program and hands them to the window that leads. */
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
  /** The start itself opens the windows; a second click on the program's icon meanwhile must not open them twice. */
  let hasStarted = false;

  function focusLead(): WindowRecord | undefined {
    const lead = windows.lead();
    if (lead) windows.show(lead);
    else if (hasStarted && !windows.isQuitting())
      restoreWindows().catch(() => {
        // The next activation tries again.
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

    /** The encrypted store answers only once the runtime is ready. */
    settleInvite(): void {
      if (pendingInvite) inviteVault.set(pendingInvite);
      else pendingInvite = inviteVault.get();
    },

    /** The windows stand: hands over what came with the start, and from now on opens windows for what comes. */
    async deliverQueued(): Promise<void> {
      hasStarted = true;
      const links = queuedMagicLinks;
      queuedMagicLinks = [];
      for (const link of links) await routeOrAccept(link);
    },
  };
}
