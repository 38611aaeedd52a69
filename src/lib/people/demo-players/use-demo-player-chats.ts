import {useState} from "react";
import type {AccountSession} from "#shared/service/records.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  emptyChatChannelState,
  type HumanChatChannel,
  type HumanChatChannelRef,
  type HumanChatMessage,
} from "../chat/chat-records.ts";
import {pageAttended} from "../chat/page-attention.ts";
import type {Person} from "../person.ts";
import {
  demoPlayerId,
  demoPlayers,
  demoPlayersVersion,
  isDemoChannel,
  notifyDemoPlayers,
} from "./demo-players.ts";

const playerOf = (channel: HumanChatChannelRef | null) =>
  demoPlayers.players.find(({id}) => isDemoChannel(channel) && demoPlayerId(id) === channel?.id);

function messagesWith(playerId: number | undefined, user: Person): HumanChatMessage[] {
  return demoPlayers.messages
    .filter(line => line.playerId === playerId)
    .map(line => ({
      id: `demo-message-${line.id}`,
      requestId: `demo-message-${line.id}`,
      sequence: line.id,
      author: line.own ? user : {id: demoPlayerId(line.playerId), name: line.name},
      content: line.content,
      createdAt: line.createdAt,
    }));
}

function send(channel: HumanChatChannelRef, text: string): void {
  const player = playerOf(channel);
  if (!player) return;
  demoPlayers.receive(text, performance.now(), player.id);
  notifyDemoPlayers();
}

/** Presents the demo players as friend channels. */
export function useDemoPlayerChats(
  {user}: AccountSession,
  active: HumanChatChannelRef | null,
  readEligible: boolean,
) {
  useStore(demoPlayersVersion);
  const isReading = useStore(pageAttended, attended => attended && readEligible);
  const [readMarks, setReadMarks] = useState<ReadonlyMap<number, number>>(new Map());

  const player = playerOf(active);
  const messages = messagesWith(player?.id, user);
  const last = messages.at(-1)?.sequence ?? 0;
  if (player && isReading && last > (readMarks.get(player.id) ?? 0))
    setReadMarks(new Map(readMarks).set(player.id, last));

  const channels = demoPlayers.players.map(({id, name}): HumanChatChannel => {
    const lines = messagesWith(id, user);
    const lastReadSequence = readMarks.get(id) ?? 0;
    return {
      kind: "friend",
      id: demoPlayerId(id),
      name,
      lastReadSequence,
      lastMessage: lines.at(-1),
      unread: lines.filter(({sequence, author}) => sequence > lastReadSequence && author.id !== user.id)
        .length,
    };
  });

  return {
    owns: isDemoChannel,
    active: isDemoChannel(active),
    channels,
    conversation: {...emptyChatChannelState(), messages, loaded: true},
    typing: player?.phase === "typing" ? [player.name] : [],
    send,
  };
}
