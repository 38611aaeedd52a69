/*
 * Runs the desktop side of signing in with an e-mailed link. `begin` creates a random verifier and
 * sends its hash, `accept` stores the code or token from the opened link, and `exchange` presents
 * that secret together with the verifier to get the account token. The methods share one pending
 * request, held in memory and, where encryption is available, in a file, so a link can be opened
 * after a restart. `requesting` and `exchanging` stop `begin` and `cancel` from replacing the
 * request during a call.
 */
import {createHash, randomBytes} from "node:crypto";
import * as z from "zod/mini";
import type {MagicLinkExchangeResult, MagicLinkMetadata} from "#shared/bridge/account.ts";
import {fieldOf, isNonArrayObject, matches, textOf} from "#shared/service/fields.ts";
import {lenientString, timestamp} from "#shared/service/lenient.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {MAGIC_LINK_VALUE, parseMagicLink} from "../links/deep-links.ts";
import {INTERFACE_ORIGIN} from "../windows/interface/interface-scheme.ts";
import {createTokenVault, type TokenVault, type TokenVaultOptions} from "./token-vault.ts";

/**
 * `filename` is left out because the client sets its own, which keeps the pending request out of
 * the vault's default file.
 */
export interface MagicLinkClientOptions extends Omit<TokenVaultOptions, "filename"> {
  readonly accountVault: Pick<TokenVault, "set">;
  readonly fetch?: typeof fetch;
  readonly now?: () => number;
}

export type MagicLinkClient = ReturnType<typeof createMagicLinkClient>;

const MAX_EMAIL_LENGTH = 254;
/**
 * Checks the rough shape only: one `@`, no white space, and a dot inside the part after it.
 * `ada@example` fails for want of that dot.
 */
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const SIGNUP_INVITATION = /^access_[a-f0-9]{8}(?:-[a-f0-9]{4}){3}-[a-f0-9]{12}\.[A-Za-z0-9_-]{43}$/;
const REQUEST_TIMEOUT_MS = 20_000;
const BUSY = "Please wait for the current sign-in request.";
const UNREACHABLE = "Could not reach the sign-in service. Check your connection and try again.";
const FAILED = "Sign-in could not be completed. Request another link.";

const isValue = (value: unknown): value is string => matches(value, MAGIC_LINK_VALUE);
const linkValue = z.custom<string>(isValue);

/**
 * A request loaded from the vault must pass this, so a damaged record counts as no request. The
 * refinement forbids holding both a code and a token, because `redeem` chooses the operation by
 * which one is present.
 */
const requestSchema = z
  .object({
    requestId: linkValue,
    verifier: linkValue,
    email: z.string().check(z.maxLength(MAX_EMAIL_LENGTH)),
    requestedAt: z.number(),
    expiresAt: z.string(),
    code: z.optional(linkValue),
    token: z.optional(linkValue),
  })
  .check(z.refine(({code, token}) => code === undefined || token === undefined));

/** A sign-in that is still pending has neither a token nor a user. */
const exchangeSchema = z.object({
  status: z.string(),
  token: lenientString,
  user: z.optional(z.unknown()),
});

/** The pending sign-in request. Its verifier is sent to the service only, never to a renderer. */
type MagicLinkRequest = Readonly<z.infer<typeof requestSchema>>;

/** Signs in with an e-mailed link that only this installation can exchange for an account token. */
export function createMagicLinkClient({
  accountVault,
  fetch: send = fetch,
  now = Date.now,
  ...vaultOptions
}: MagicLinkClientOptions) {
  const {serviceUrl, platform = process.platform} = vaultOptions;
  const vault = createTokenVault({...vaultOptions, filename: "magic-link-request.enc"});
  // Null means either that there is no request or that none has been loaded yet, so `pending`
  // looks in the vault again.
  let request: MagicLinkRequest | null = null;
  // The result of the last save. True is right for a request loaded after a restart, since it came
  // from the file.
  let persistent = true;
  let requesting = false;
  // Holds the promise and not just a flag, so that a second `exchange` can return the same result.
  let exchanging: Promise<MagicLinkExchangeResult> | null = null;

  // An expiry equal to the current time counts as expired. So does an unreadable date, because a
  // comparison with NaN is false and the negation turns that into true.
  const expired = ({expiresAt}: MagicLinkRequest) => !(Date.parse(expiresAt) > now());

  function stored(): MagicLinkRequest | null {
    const text = Buffer.from(vault.get() ?? "", "base64url").toString("utf8");
    const {data} = requestSchema.safeParse(tryParseJson(text));
    return data && !expired(data) ? data : null;
  }

  function pending(): MagicLinkRequest | null {
    // Expiry is checked on loading only. A request that runs out in memory stays, which lets
    // `exchange` say that the link has expired.
    request ??= stored();
    return request;
  }

  function keep(value: MagicLinkRequest | null): void {
    request = value;
    ({persistent} = vault.set(value && Buffer.from(JSON.stringify(value)).toString("base64url")));
  }

  // A network failure and a timeout before the response arrives give the same error. A successful
  // reply that is not a JSON object becomes `{}`, so callers must check each field they need.
  async function call(operation: string, body: object): Promise<Readonly<Record<string, unknown>>> {
    const response = await send(`${serviceUrl}/api/account/magic-link/${operation}`, {
      method: "POST",
      headers: {
        "Content-Type": "application/json",
        Origin: INTERFACE_ORIGIN,
        "User-Agent": `LumoraDesktop (${platform}; ${process.arch})`,
      },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    }).catch(() => {
      throw new Error(UNREACHABLE);
    });
    // Read before the status is checked, because a failed response may give its reason in the
    // body.
    const json: unknown = await response.json().catch(() => undefined);
    if (response.ok) return isNonArrayObject(json) ? json : {};
    throw new Error((textOf(json, "error") ?? textOf(json, "message")) || FAILED);
  }

  /** Strips the secrets, so that the result is safe to send to a renderer. */
  function describe({code, token, verifier: _, ...open}: MagicLinkRequest): MagicLinkMetadata {
    return {...open, persistent, ready: Boolean(code ?? token)};
  }

  // Closes the request only if the answer is complete, has a token and names a user with a
  // verified address. Any other well-formed answer is returned with the request kept, so
  // `exchange` can be called again.
  async function redeem({requestId, verifier, code, token}: MagicLinkRequest) {
    const result = token
      ? await call("redeem", {requestId, verifier, token})
      : await call("exchange", {requestId, verifier, code});
    const {data} = exchangeSchema.safeParse(result);
    if (!data) throw new Error(FAILED);
    if (data.status === "complete" && data.token && fieldOf(data.user, "emailVerified") === true) {
      // The token is saved before the request is dropped, so the request is still held if saving
      // throws.
      accountVault.set(data.token);
      keep(null);
    }
    return data;
  }

  return {
    metadata(): MagicLinkMetadata | null {
      const current = pending();
      return current && describe(current);
    },

    async begin(email: unknown, invitationCode?: unknown): Promise<MagicLinkMetadata> {
      // No await lies between this check and setting `requesting`, so two quick calls cannot both
      // pass.
      if (requesting || exchanging) throw new Error(BUSY);
      if (typeof email !== "string" || email.length > MAX_EMAIL_LENGTH || !EMAIL.test(email))
        throw new Error("Enter a valid email address.");
      const invited = invitationCode !== undefined && invitationCode !== null;
      if (invited && !(typeof invitationCode === "string" && SIGNUP_INVITATION.test(invitationCode)))
        throw new Error("Open a complete Lumora signup invitation.");
      requesting = true;
      try {
        // 32 bytes give 43 base64url characters. Just the challenge leaves now; the verifier
        // follows with a later call, when the service can hash it and compare.
        const verifier = randomBytes(32).toString("base64url");
        const challenge = createHash("sha256").update(verifier).digest("base64url");
        const {requestId, expiresAt} = await call("request", {
          email,
          challenge,
          handoff: "desktop",
          ...(invited && {invitationCode}),
        });
        const expiry = timestamp.safeParse(expiresAt).data;
        // Throwing before `keep` leaves an earlier pending request as it was.
        if (!isValue(requestId) || expiry === undefined || Number.isNaN(Date.parse(expiry)))
          throw new Error("The sign-in server returned an invalid request.");
        // Must be read before `keep` replaces it, since cancelling the old request needs its
        // verifier.
        const previous = pending();
        const started = {requestId, verifier, email, requestedAt: now(), expiresAt: expiry};
        keep(started);
        // The new request is valid even if cancelling the old one fails.
        if (previous) void withdraw(previous);
        return describe(started);
      } finally {
        requesting = false;
      }
    },

    /** Accepts a link for the pending request. Repeating the same link is allowed; a different secret is not. */
    accept(url: string): boolean {
      const link = parseMagicLink(url);
      const current = pending();
      if (!link || !current || link.requestId !== current.requestId || expired(current)) return false;
      // With one code held, a link with another code differs, and so does a link with a token,
      // whose `code` is undefined.
      if (current.code && current.code !== link.code) return false;
      if (current.token && current.token !== link.token) return false;
      keep({...current, ...link});
      return true;
    },

    async exchange(): Promise<MagicLinkExchangeResult> {
      if (exchanging) return exchanging;
      const current = pending();
      // While `begin` is waiting, the held request may be about to be replaced, so it is not
      // exchanged.
      if (requesting || !current || !(current.code ?? current.token)) return {status: "pending"};
      if (expired(current)) throw new Error("This sign-in link has expired. Request a new link.");
      // Reset after a failure too; otherwise later calls would keep getting the same rejected
      // promise.
      exchanging = redeem(current).finally(() => {
        exchanging = null;
      });
      return exchanging;
    },

    async cancel(): Promise<void> {
      if (requesting || exchanging) throw new Error(BUSY);
      const current = pending();
      // Cleared before the network call, so the sign-in is gone locally whatever the service
      // answers.
      keep(null);
      if (current) await withdraw(current);
    },
  };

  // Does not reject when the call fails, which is why `begin` can start it without awaiting it.
  async function withdraw({requestId, verifier}: MagicLinkRequest): Promise<void> {
    await call("cancel", {requestId, verifier}).catch(() => {
      // The service expires the request anyway.
    });
  }
}
