import type {Message, Room} from "#shared/service/records.ts";
import {renderInStudio} from "#src/studio/testing/render-in-studio.tsx";
import {ConversationPane} from "../conversation-pane.tsx";

/** Renders the conversation pane. `show` plays the service by replacing the room's messages. */
export async function renderConversation(messages: readonly Message[], room: Partial<Room> = {}) {
  const rendered = await renderInStudio(<ConversationPane />, {room: {messages, ...room}});
  const show = (next: readonly Message[]) =>
    rendered.connection.setRoom(current => ({...current, messages: next}));
  return {...rendered, show};
}
