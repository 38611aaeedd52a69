import type {HumanChatChannel, HumanChatMessage} from "../chat/chat-records.ts";

export function testChatMessage(
  sequence: number,
  overrides: Partial<HumanChatMessage> = {},
): HumanChatMessage {
  return {
    id: `message-${sequence}`,
    sequence,
    requestId: `request-${sequence}`,
    author: {id: "mira", name: "Mira"},
    content: `Note ${sequence}`,
    createdAt: sequence,
    ...overrides,
  };
}

export function testChannel(overrides: Partial<HumanChatChannel> = {}): HumanChatChannel {
  return {kind: "friend", id: "mira", name: "Mira", lastReadSequence: 0, unread: 0, ...overrides};
}
