import type {Socket} from "socket.io";
import {z} from "zod";
import {accounts, type User} from "../accounts/accounts.ts";
import type {Core} from "../core.ts";

const handshake = z.strictObject({token: z.string()});

export interface AccountSocket {
  readonly socket: Socket;
  readonly user: User;
  /** Emits the payload unless it equals the last one sent with this event. */
  readonly update: (event: string, payload: object) => void;
  /** Makes the next `update` of the event emit. */
  readonly invalidate: (event: string) => void;
}

/** What other users may see of an account. */
export const publicProfile = ({id, name, image}: User) => ({id, name, image});

/** A namespace whose sockets authenticate with an account token, and close when that token is revoked. */
export function accountNamespace(
  core: Core,
  name: string,
  refusal: string,
  onConnection: (client: AccountSocket) => void,
): ReadonlySet<AccountSocket> {
  const people = accounts(core);
  const clients = new Set<AccountSocket>();
  const namespace = core.sockets.of(name);
  const tokenOf = (socket: Socket) => handshake.safeParse(socket.handshake.auth).data?.token ?? "";

  namespace.use((socket, next) => next(people.byToken(tokenOf(socket)) ? undefined : new Error(refusal)));
  namespace.on("connection", socket => {
    const user = people.byToken(tokenOf(socket));
    if (!user) return void socket.disconnect();
    const lastSent = new Map<string, string>();
    const client: AccountSocket = {
      socket,
      user,
      update(event, payload) {
        const json = JSON.stringify(payload);
        if (lastSent.get(event) !== json) socket.emit(event, payload);
        lastSent.set(event, json);
      },
      invalidate: event => lastSent.delete(event),
    };
    clients.add(client);
    socket.on("disconnect", () => clients.delete(client));
    onConnection(client);
  });
  people.onTokenRevoked(token => {
    for (const {socket} of clients) if (tokenOf(socket) === token) socket.disconnect();
  });
  return clients;
}
