export interface TokenPersistence {
  /** False if the token could only be kept in memory and will not survive a restart. */
  readonly persistent: boolean;
}

/** A requested sign-in link, without its secrets. */
export interface MagicLinkMetadata {
  readonly requestId: string;
  readonly email: string;
  readonly requestedAt: number;
  readonly expiresAt: string;
  readonly persistent: boolean;
  /** The link was opened; the sign-in can be completed. */
  readonly ready: boolean;
}

export interface MagicLinkExchangeResult {
  readonly status: string;
  readonly token?: string;
  /** As the service sent it. */
  readonly user?: unknown;
}

export type InvitationShareChannel = "whatsapp" | "telegram" | "email";
