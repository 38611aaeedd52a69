import {createStore} from "#src/lib/state/store.ts";
import type {HumanChatChannelRef} from "../chat/chat-records.ts";
import {DemoPlayerSimulation} from "./demo-simulation.ts";

const ID_PREFIX = "__tobble_demo__";

/** The window's simulation. It is mutable: call `notifyDemoPlayers` after changing it. */
export const demoPlayers = new DemoPlayerSimulation();

export const demoPlayersVersion = createStore(0);
export const notifyDemoPlayers = (): void => demoPlayersVersion.update(version => version + 1);

/** A player's id as a person and as a chat channel. */
export const demoPlayerId = (id: number): string => `${ID_PREFIX}${id}`;

export const isDemoChannel = (channel: HumanChatChannelRef | null): boolean =>
  channel?.kind === "friend" && channel.id.startsWith(ID_PREFIX);
