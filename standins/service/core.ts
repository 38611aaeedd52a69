import type {Server as SocketServer} from "socket.io";
import type {Promised} from "./http/promised-fields.ts";
import type {Router} from "./http/router.ts";
import type {UnpromisedFields} from "./http/unpromised-fields.ts";

/** The context shared by all modules: router, socket server, settings, clock and id generators. */
export interface Core {
  readonly routes: Router;
  readonly sockets: SocketServer;
  readonly settings: ServiceSettings;
  /** Milliseconds since the epoch. */
  now(): number;
  /** 43 base64url characters, the format of every secret and one-time code. */
  secret(): string;
  uuid(): string;
  /** A unique id prefixed with `kind`. */
  id(kind: string): string;
  /** The service's origin; valid once it has started. */
  address(): string;
  /** Applies the setting `unpromisedFields` to data that is about to be sent. */
  outgoing(value: unknown, promised: Promised): unknown;
}

export interface ServiceSettings {
  /** "invite-only" requires a signup invitation to create an account. */
  readonly signupMode: "open" | "invite-only";
  readonly emailDelivery: "local" | "email" | "unavailable";
  /** "preview" marks replies as produced by a local engine. */
  readonly agentMode: "preview" | "live";
  /** Whether accounts see the traces of runs. */
  readonly operator: boolean;
  /** Where the certificate and keys are generated on first use. */
  readonly keyFolder: string;
  /** Scales the agent's delays: 0 replies immediately, 1 is about as fast as a quick real model. */
  readonly agentPace: number;
  /** Whether accounts may request the two test identities. */
  readonly testAccounts: boolean;
  /** Where GitHub's repositories are stored. Without it, the service does not offer GitHub. */
  readonly githubFolder?: string;
  /** The default branch of new GitHub repositories. Default: "main". */
  readonly githubDefaultBranch?: string;
  /** Sends only what the protocol promises, as a service written by others may. Default: every field. */
  readonly unpromisedFields?: UnpromisedFields;
}

/**
 * A group of routes and socket events, instantiated lazily and once per service. Calling it returns the API
 * that it offers to other modules and to tests.
 */
export type ServiceModule<Api = unknown> = (core: Core) => Api;

export function defineModule<Api>(setUp: (core: Core) => Api): ServiceModule<Api> {
  const instances = new WeakMap<Core, {readonly api: Api}>();
  return core => {
    const existing = instances.get(core) ?? {api: setUp(core)};
    instances.set(core, existing);
    return existing.api;
  };
}
