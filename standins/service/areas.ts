import {accounts} from "./accounts.ts";
import type {Area} from "./core.ts";
import {invitations} from "./invitations.ts";
import {roomSocket} from "./room-socket.ts";
import {rooms} from "./rooms.ts";
import {signIn} from "./sign-in.ts";
import {signupInvitations} from "./signup-invitations.ts";
import {visibility} from "./visibility.ts";

/** Everything the service does. A new area is a file of its own and a line here. */
export const areas: readonly Area[] = [
  accounts,
  signIn,
  signupInvitations,
  rooms,
  invitations,
  visibility,
  roomSocket,
];
