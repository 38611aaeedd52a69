/** Replaces the Socket.IO client: `vi.mock("socket.io-client", () => import(".../fake-sockets.ts"))`. */

type Listener = (payload: unknown) => void;

export class FakeSocket {
  connected = false;
  /** False after `disconnect()`, until `connect()`. */
  active = true;
  readonly io = {on: () => undefined};
  readonly sent: (readonly [event: string, payload: unknown])[] = [];
  private listeners: (readonly [string, Listener])[] = [];

  on(event: string, listener: Listener): void {
    this.listeners.push([event, listener]);
  }

  removeAllListeners(): void {
    this.listeners = [];
  }

  emit(event: string, payload: unknown): void {
    this.sent.push([event, payload]);
  }

  connect(): this {
    this.active = true;
    return this;
  }

  disconnect(): this {
    this.active = false;
    if (this.connected) this.receive("disconnect");
    return this;
  }

  /** Delivers an event from the service or the transport. */
  receive(event: string, payload?: unknown): void {
    if (event === "connect" || event === "disconnect") this.connected = event === "connect";
    for (const [name, listener] of this.listeners) if (name === event) listener(payload);
  }
}

const latest = new Map<string, FakeSocket>();

export function io(url: string): FakeSocket {
  const socket = new FakeSocket();
  latest.set(new URL(url).pathname, socket);
  return socket;
}

export function latestSocket(namespace: "/party" | "/human-chat"): FakeSocket {
  const socket = latest.get(namespace);
  if (!socket) throw new Error(`No socket was opened on ${namespace}.`);
  return socket;
}
