/**
 * What the protocol promises of each JSON response and socket event. A client that needs any other field works with
 * this stand-in only. A route or event that is not listed is promised as a whole.
 */

/** Sent unchanged. */
const KEPT: "kept" = "kept";
/** Always sent, but as a number or as a string. */
const ANY_TYPE: "any type" = "any type";

/** A field's own promise, that of each entry of a list, or those of an object's fields. */
export type Promised = "kept" | "any type" | readonly [Promised] | PromisedFields;
interface PromisedFields {
  readonly [field: string]: Promised;
}

const id = ANY_TYPE;
const named: PromisedFields = {id, name: KEPT};
const user: PromisedFields = {...named, emailVerified: KEPT};
/** Sent back with every edit, exactly as it was received. */
export const REPOSITORY_REFERENCE: PromisedFields = {
  kind: KEPT,
  repositoryId: id,
  revision: ANY_TYPE,
  workingCommit: KEPT,
  bundleSha256: KEPT,
};
const message: PromisedFields = {
  id,
  threadId: id,
  authorId: id,
  role: KEPT,
  status: KEPT,
  content: KEPT,
  origin: {tool: KEPT},
};
/** The order of a run's output is validated strictly. */
const order: PromisedFields = {runId: id, generation: KEPT, incarnation: KEPT, sequence: KEPT};
const progress: PromisedFields = {runProgress: order, roomRevision: KEPT};
const thread: PromisedFields = {
  id,
  title: KEPT,
  ownerId: id,
  imported: {messageCount: ANY_TYPE, generation: ANY_TYPE},
};
const activeRun: PromisedFields = {messageId: id, threadId: id};
const importedMessage: PromisedFields = {
  ...message,
  authorName: KEPT,
  createdAt: KEPT,
  origin: KEPT,
  tools: KEPT,
  agents: KEPT,
};
const room: PromisedFields = {
  ...named,
  revision: ANY_TYPE,
  threads: [thread],
  messages: [message],
  activeRuns: [activeRun],
  projectRepository: REPOSITORY_REFERENCE,
};
const member: PromisedFields = {id, role: KEPT};
const session: PromisedFields = {room, member, token: KEPT};
const openedPage: PromisedFields = {
  id,
  title: KEPT,
  body: KEPT,
  parentId: KEPT,
  archived: KEPT,
  revision: KEPT,
};
const chatMessage: PromisedFields = {id, sequence: ANY_TYPE, requestId: KEPT, author: {id}, content: KEPT};
const chatChannel: PromisedFields = {kind: KEPT, id};
const ownProject: PromisedFields = {id, activeRuns: ANY_TYPE, waitingQuestions: ANY_TYPE};
const question: PromisedFields = {
  id,
  status: KEPT,
  questions: [{id, prompt: KEPT, allowFreeText: KEPT, options: [{id, label: KEPT}]}],
};

/** By method and path; ":" stands for one segment. */
const RESPONSES: Readonly<Record<string, Promised>> = {
  "GET /auth/get-session": {user},
  "GET /auth/list-sessions": [{id, token: KEPT}],
  "GET /account/config": {},
  "GET /access/config": {},
  "GET /access/invitations": {invitations: [{id, code: KEPT}]},
  "POST /access/invitations": {id, code: KEPT},
  "POST /account/magic-link/request": {requestId: KEPT, expiresAt: KEPT},
  "POST /account/magic-link/exchange": {status: KEPT, token: KEPT, user},
  "GET /browser-sign-ins": {signIns: [{id, site: KEPT}]},
  "GET /health": {},
  "GET /invitations/:": {roomName: KEPT},
  "GET /rooms": {rooms: [named]},
  "POST /rooms": session,
  "POST /join": session,
  "POST /rooms/:/open": session,
  "GET /rooms/:/repository": {
    preparing: KEPT,
    reference: REPOSITORY_REFERENCE,
    files: [{path: KEPT, mode: KEPT}],
  },
  "GET /rooms/:/memory/pages": {pages: [{id, title: KEPT, parentId: KEPT}], nextCursor: KEPT},
  "GET /rooms/:/memory/pages/:": openedPage,
  "GET /rooms/:/memory/pages/:/history": {pages: [{revision: KEPT}], nextCursor: KEPT},
  "POST /rooms/:/memory/writes": openedPage,
  "GET /rooms/:/secrets": {secrets: [{name: KEPT}]},
  "GET /rooms/:/cloud-workspace": {enabled: KEPT, workspace: {id, revision: ANY_TYPE, state: KEPT}},
  "POST /rooms/:/messages": message,
  "POST /rooms/:/steer": message,
  "POST /rooms/:/messages/:/reactions": {room},
  "POST /rooms/:/attachments": {id},
  "POST /rooms/:/threads": thread,
  "GET /rooms/:/threads/:/messages": {messages: [importedMessage], hasMore: KEPT},
  "GET /rooms/:/run-streams": {enabled: KEPT, streams: [{runId: id, capability: KEPT, expiresAt: KEPT}]},
  "GET /rooms/:/threads/:/questions": {questions: [question]},
  "POST /rooms/:/threads/:/questions/:/answer": {question},
  "GET /rooms/:/threads/:/context": {
    capability: {available: KEPT, nativeSessionId: KEPT, sessionRevision: KEPT},
    maintenance: KEPT,
  },
  "GET /models": {models: [{id: KEPT, supportsTools: KEPT}]},
  "GET /party/projects/:/visibility": {visible: KEPT},
  "POST /party/invitations": {id, code: KEPT},
  "POST /party/invitations/preview": {person: {id}},
  "POST /party/offers/:/accept": session,
  "GET /human-chat/:/:/messages": {messages: [chatMessage], hasMore: KEPT},
  "POST /human-chat/:/:/messages": {message: chatMessage},
  "POST /human-chat/:/:/read": {},
};

const EVENTS: Readonly<Record<string, Promised>> = {
  snapshot: room,
  presence: [member],
  "message:update": {...message, ...progress},
  "message:stream": {...activeRun, offset: KEPT, text: KEPT, runProgress: order},
  "message:activity": {...activeRun, label: KEPT, at: KEPT},
  "message:stage": {...activeRun, stage: KEPT, at: KEPT},
  "party:state": {
    friends: [{...named, online: KEPT}],
    projects: [named],
    invitations: [{id}],
    offers: [{id, project: named}],
    visibleProjectIds: [id],
    ownProjects: [ownProject],
  },
  "party:watch": {...named, threads: [{id, title: KEPT}], messages: [message], files: KEPT},
  "human-chat:state": {channels: [{...chatChannel, name: KEPT, lastReadSequence: ANY_TYPE}]},
  "human-chat:message": {channel: chatChannel, message: chatMessage},
};

/** A frame of a run's stream. */
export const RUN_FRAME: Promised = {
  message,
  order,
  roomRevision: KEPT,
  append: KEPT,
  toolsUnchanged: KEPT,
  activeRun,
};

export const promisedEvent = (name: string): Promised => EVENTS[name] ?? KEPT;

const patterns = Object.entries(RESPONSES).map(
  ([route, promised]) =>
    [new RegExp(`^${route.replace(" ", " /api").replaceAll(":", "[^/]+")}$`), promised] as const,
);

export const promisedResponse = (method: string, pathname: string): Promised =>
  patterns.find(([pattern]) => pattern.test(`${method} ${pathname}`))?.[1] ?? KEPT;
