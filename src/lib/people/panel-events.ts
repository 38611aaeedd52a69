import {createStore} from "../state/store.ts";
import type {HumanChatChannelRef} from "./chat/chat-records.ts";

export const PANEL_OPEN_EVENT = "orbelle:panel-open";
export const OPEN_HUMAN_CHAT_EVENT = "orbelle:open-human-chat";
/** Bubbles from the dock when a toggle in it is clicked, so that the Studio can close its mobile sidebar. */
export const OPEN_COLLABORATION_EVENT = "lumora:open-collaboration";

/** The Studio's "People and chats" region, while it is mounted. The panels portal their toggles into it. */
export const collaborationDock = createStore<HTMLElement | null>(null);

/** The two side panels are mutually exclusive: each closes when the other announces itself. */
export function announcePanelOpen(panel: "party" | "human-chat"): void {
  window.dispatchEvent(new CustomEvent(PANEL_OPEN_EVENT, {detail: panel}));
}

export function openHumanChat(channel: HumanChatChannelRef): void {
  window.dispatchEvent(new CustomEvent(OPEN_HUMAN_CHAT_EVENT, {detail: channel}));
}
