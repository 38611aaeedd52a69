import {fieldOf} from "#shared/service/fields.ts";
import type {Member} from "#shared/service/records.ts";
import type {PresenceState} from "#src/lib/people/presence/presence-fields.ts";

/** By client id, as the peers published them. A state is replaced whenever it changes. */
export type AwarenessStates = ReadonlyMap<number, object>;

/** A peer can publish any number of states in a member's name. */
const MAX_WINDOWS = 8;

/**
 * Returns a function that selects the members' awareness states. Who a state belongs to comes from the member list,
 * never from what a peer says about itself. The entry of an unchanged state keeps its identity.
 */
export function createMemberPresence() {
  const entries = new WeakMap<object, PresenceState>();

  return (states: AwarenessStates, members: readonly Member[]): PresenceState[] => {
    const known = new Map<unknown, {readonly member: Member; windows: number}>(
      members.map(member => [member.id, {member, windows: 0}]),
    );
    const presence: PresenceState[] = [];
    for (const [clientId, state] of states) {
      const owner = known.get(fieldOf(fieldOf(state, "user"), "id"));
      if (!owner || ++owner.windows > MAX_WINDOWS) continue;
      const held = entries.get(state);
      const entry = held?.user === owner.member ? held : {...state, clientId, user: owner.member};
      entries.set(state, entry);
      presence.push(entry);
    }
    return presence;
  };
}
