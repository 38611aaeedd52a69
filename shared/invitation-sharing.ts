import type {InvitationShareChannel} from "./bridge/account.ts";

export const INVITATION_CODE = /^[A-Za-z0-9_.-]{20,256}$/;
export const ACCESS_CODE_PREFIX = "access_";
export const PARTY_CODE_PREFIX = "party_";

/** The code is in the fragment, which browsers never send to a server. */
export const joinLink = (origin: string, code: string): string =>
  `${origin}/join#invite=${encodeURIComponent(code)}`;

const DESTINATIONS: Readonly<Record<InvitationShareChannel, (title: string, link: string) => string>> = {
  whatsapp: (title, link) => `https://wa.me/?${new URLSearchParams({text: `${title}: ${link}`})}`,
  telegram: (title, link) => `https://t.me/share/url?${new URLSearchParams({url: link, text: title})}`,
  // Mail clients do not decode "+" as a space.
  email: (title, link) =>
    `mailto:?${new URLSearchParams({subject: title, body: `${title}: ${link}`})}`.replaceAll("+", "%20"),
};

export const isShareChannel = (channel: unknown): channel is InvitationShareChannel =>
  typeof channel === "string" && Object.hasOwn(DESTINATIONS, channel);

function shareTitle(code: string): string {
  if (code.startsWith(ACCESS_CODE_PREFIX)) return "You’re invited to Lumora";
  return `Join my ${code.startsWith(PARTY_CODE_PREFIX) ? "party" : "project"} on Lumora`;
}

/** Returns the URL that opens an application with the invitation link prefilled. */
export function invitationShareUrl(channel: string, link: string): string {
  if (!isShareChannel(channel))
    throw new Error("Choose WhatsApp, Telegram, or email to share this invitation.");
  const code = new URLSearchParams(new URL(link).hash.slice(1)).get("invite") ?? "";
  return DESTINATIONS[channel](shareTitle(code), link);
}
