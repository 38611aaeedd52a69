import type {Server as SocketServer} from "socket.io";
import type {Router} from "./http/router.ts";

/** What every area of the service builds on: its routes, its sockets, and the world outside. */
export interface Core {
  readonly routes: Router;
  readonly sockets: SocketServer;
  readonly settings: ServiceSettings;
  /** Milliseconds since the epoch. */
  now(): number;
  /** 43 characters of base64url: the form of every secret and one-time code. */
  secret(): string;
  uuid(): string;
  /** A short unique id that starts with the name of its kind. */
  id(kind: string): string;
  /** The service's own origin, once it has started. */
  address(): string;
}

export interface ServiceSettings {
  /** "invite-only" lets new members in by a friend's invitation alone. */
  readonly signupMode: "open" | "invite-only";
  readonly emailDelivery: "local" | "email" | "unavailable";
  /** "preview" says that replies come from a local engine, which is the truth here. */
  readonly agentMode: "preview" | "live";
  /** Whether accounts see the traces of runs. */
  readonly operator: boolean;
  /** Holds the certificate and the keys, made when they are first needed. */
  readonly keyFolder: string;
  /** 0 lets the agent answer at once; 1 lets it take about as long as a quick real one. */
  readonly agentPace: number;
  /** Whether accounts may ask for the two test identities. */
  readonly testAccounts: boolean;
}

/**
 * An area of the service: it adds its routes and socket events when it is first asked for, and answers what
 * other areas and tests may do with it. Each service has its own.
 */
export type Area<Operations = unknown> = (core: Core) => Operations;

export function defineArea<Operations>(open: (core: Core) => Operations): Area<Operations> {
  const opened = new WeakMap<Core, {readonly operations: Operations}>();
  return core => {
    const held = opened.get(core) ?? {operations: open(core)};
    opened.set(core, held);
    return held.operations;
  };
}
