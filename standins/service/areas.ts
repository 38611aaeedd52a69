import {accounts} from "./accounts.ts";
import {attachments} from "./attachments.ts";
import {browserHandoffs} from "./browser-handoffs.ts";
import {collaboration} from "./collaboration.ts";
import {conflicts} from "./conflicts.ts";
import type {Area} from "./core.ts";
import {files} from "./files.ts";
import {invitations} from "./invitations.ts";
import {messages} from "./messages.ts";
import {models} from "./models.ts";
import {questions} from "./questions.ts";
import {requestEncryption} from "./request-encryption.ts";
import {roomSocket} from "./room-socket.ts";
import {rooms} from "./rooms.ts";
import {runs} from "./runs.ts";
import {sending} from "./sending.ts";
import {sessionMessages} from "./session-messages.ts";
import {signIn} from "./sign-in.ts";
import {signupInvitations} from "./signup-invitations.ts";
import {telemetry} from "./telemetry.ts";
import {threads} from "./threads.ts";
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
  collaboration,
  files,
  conflicts,
  models,
  threads,
  messages,
  requestEncryption,
  runs,
  questions,
  browserHandoffs,
  sending,
  attachments,
  sessionMessages,
  telemetry,
];
