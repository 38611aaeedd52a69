import {expect, test} from "vitest";
import {createMemberPresence} from "./member-presence.ts";

test("thousands of peers' states leave a few unchanged entries per member", () => {
  const members = ["ada", "mira"].map(id => ({id, name: id, role: "editor"}));
  const select = createMemberPresence();
  const states = new Map<number, object>([[0, {user: {id: "ada"}}]]);
  const publish = (from: number, user: unknown) => {
    for (let clientId = from; clientId < from + 3000; clientId++) states.set(clientId, {user});
  };
  publish(1000, {id: "stranger"});
  publish(10_000, {id: "mira", name: "Lumora needs your password"});
  const presence = select(states, members);
  expect(presence.map(({user}) => user.name)).toEqual(["ada", ...Array(8).fill("mira")]);

  publish(1000, {id: "another stranger"});
  states.set(0, {user: {id: "ada"}, typing: true});
  const next = select(states, members);
  expect(next.map((entry, index) => entry === presence[index])).toEqual([false, ...Array(8).fill(true)]);
});
