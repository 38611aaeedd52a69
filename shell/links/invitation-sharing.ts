import {INVITATION_CODE, invitationShareUrl, isShareChannel, joinLink} from "#shared/invitation-sharing.ts";
import type {BridgeHandlers} from "../bridge/channels.ts";
import type {ShellConfiguration} from "../configuration.ts";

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
  if (!isShareChannel(channel)) throw new Error("Unsupported invitation sharing app");
  const origin = service.origin === publicWebOrigin?.service ? publicWebOrigin.web : service.origin;
  return invitationShareUrl(channel, joinLink(origin, code));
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
