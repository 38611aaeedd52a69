/** Builders for service records. The defaults fit together: Ada owns room "r" and its thread "t". */
import type {
  AccountSession,
  AccountUser,
  Member,
  Message,
  ModelInfo,
  Room,
  RunProgress,
  SessionBundle,
  SessionMessage,
  Thread,
  ToolCall,
} from "#shared/service/records.ts";

const CREATED_AT = "2026-01-01T12:00:00.000Z";

export const ADA: AccountUser = {id: "ada", name: "Ada", email: "ada@lumora.test", emailVerified: true};
export const ADA_ACCOUNT: AccountSession = {user: ADA, token: "token-of-ada"};

export function testMember(overrides: Partial<Member> = {}): Member {
  return {id: ADA.id, name: ADA.name, role: "owner", ...overrides};
}

export function testThread(overrides: Partial<Thread> = {}): Thread {
  return {id: "t", title: "Session", ownerId: ADA.id, createdAt: CREATED_AT, ...overrides};
}

/** An empty reply that is still streaming. */
export function testMessage(overrides: Partial<Message> = {}): Message {
  return {
    id: "m",
    threadId: "t",
    role: "assistant",
    content: "",
    createdAt: CREATED_AT,
    status: "streaming",
    ...overrides,
  };
}

/** A message that Ada has sent. */
export function testUserMessage(overrides: Partial<Message> = {}): Message {
  return testMessage({
    id: "u",
    role: "user",
    status: "complete",
    content: "Hello",
    authorId: ADA.id,
    authorName: ADA.name,
    ...overrides,
  });
}

/** A message from another session that waits for Ada's approval. */
export function testSessionMessage(overrides: Partial<SessionMessage> = {}): SessionMessage {
  return {
    id: "s",
    sourceThreadId: "other",
    targetThreadId: "t",
    recipientId: ADA.id,
    kind: "member",
    authorName: "Grace",
    content: "Hello",
    status: "pending",
    ...overrides,
  };
}

export function testToolCall(overrides: Partial<ToolCall> = {}): ToolCall {
  return {id: "call", name: "bash", title: "bash: ls", status: "complete", ...overrides};
}

export function testModel(overrides: Partial<ModelInfo> = {}): ModelInfo {
  return {
    id: "acme/one",
    name: "Acme: One",
    provider: "Acme",
    capability: "agent",
    supportsTools: true,
    ...overrides,
  };
}

/** A room without threads or messages. */
export function testRoom(overrides: Partial<Room> = {}): Room {
  return {
    id: "r",
    name: "Room",
    revision: 1,
    threads: [],
    messages: [],
    activeRuns: [],
    models: [],
    agentMode: "live",
    conflicts: [],
    repositoryConflicts: [],
    sessionMessages: [],
    ...overrides,
  };
}

export function testSession(overrides: Partial<SessionBundle> = {}): SessionBundle {
  return {room: testRoom(), member: testMember(), token: ADA_ACCOUNT.token, inviteCode: "code", ...overrides};
}

/** The response to opening an empty project. */
export const openedProject = (id: string, name: string): SessionBundle =>
  testSession({room: testRoom({id, name})});

export function testOrder(sequence: number, overrides: Partial<RunProgress> = {}): RunProgress {
  return {runId: "m", generation: "g1", incarnation: "i1", sequence, ...overrides};
}
