import type {InvitationShareChannel} from "#shared/bridge/account.ts";
import type {BridgeHandlers} from "../bridge/channels.ts";
import {PRODUCT_NAME, type ShellConfiguration} from "../configuration.ts";
import {INVITATION_CODE} from "./deep-links.ts";

type Destination = (invitation: {readonly title: string; readonly link: string}) => string;

const DESTINATIONS: Readonly<Record<InvitationShareChannel, Destination>> = {
  whatsapp: ({title, link}) => `https://wa.me/?${new URLSearchParams({text: `${title}: ${link}`})}`,
  telegram: ({title, link}) => `https://t.me/share/url?${new URLSearchParams({url: link, text: title})}`,
  // Mail clients do not decode "+" as a space.
  email: ({title, link}) =>
    `mailto:?${new URLSearchParams({subject: title, body: `${title}: ${link}`})}`.replaceAll("+", "%20"),
};

const isChannel = (channel: unknown): channel is InvitationShareChannel =>
  typeof channel === "string" && Object.hasOwn(DESTINATIONS, channel);

/** Returns the URL that opens an application with the invitation prefilled. */
export function invitationShareDestination(
  serviceUrl: string,
  channel: unknown,
  code: unknown,
  publicWebOrigin?: ShellConfiguration["publicWebOrigin"],
): string {
  if (typeof code !== "string" || !INVITATION_CODE.test(code)) throw new Error("Invalid invitation");
  const service = URL.parse(serviceUrl);
  if (service?.protocol !== "https:" || service.username || service.password || /[?#]/.test(serviceUrl))
    throw new Error("Connect to the hosted studio to share invitations.");
  if (!isChannel(channel)) throw new Error("Unsupported invitation sharing app");
  const origin = service.origin === publicWebOrigin?.service ? publicWebOrigin.web : service.origin;
  return DESTINATIONS[channel]({
    title: `Join my ${code.startsWith("party_") ? "party" : "project"} on ${PRODUCT_NAME}`,
    link: `${origin}/join#invite=${encodeURIComponent(code)}`,
  });
}

export function registerInvitationSharing({
  bridge,
  configuration: {serverUrl, publicWebOrigin},
  openExternal,
}: {
  /** Must already reject untrusted senders. */
  readonly bridge: BridgeHandlers;
  readonly configuration: Pick<ShellConfiguration, "serverUrl" | "publicWebOrigin">;
  readonly openExternal: (url: string) => Promise<void>;
}): void {
  bridge.handle("kivo:invite:share", (_event, channel, code) =>
    openExternal(invitationShareDestination(serverUrl, channel, code, publicWebOrigin)),
  );
}
