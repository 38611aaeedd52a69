import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {latestSocket} from "../testing/fake-sockets.ts";
import {acquirePartyConnection} from "./party-connection.ts";
import {EMPTY_PARTY_STATE} from "./party-records.ts";
import {closeCurrentPartyConnection, DISCONNECTED_PARTY_STATE} from "./party-slot.ts";

vi.mock("socket.io-client", () => import("../testing/fake-sockets.ts"));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  closeCurrentPartyConnection();
  vi.useRealTimers();
});

test("shares one socket and closes it a tick after the last release", () => {
  const rail = acquirePartyConnection("token");
  const socket = latestSocket("/party");
  const panel = acquirePartyConnection("token");
  rail.release();
  rail.release();
  vi.runAllTimers();
  expect(socket.active).toBe(true);

  panel.release();
  const remounted = acquirePartyConnection("token");
  vi.runAllTimers();
  expect(latestSocket("/party")).toBe(socket);
  expect(socket.active).toBe(true);

  remounted.release();
  vi.runAllTimers();
  expect(socket.active).toBe(false);
});

test("another token closes the socket at once and leaves the old lease inert", () => {
  const old = acquirePartyConnection("old");
  const socket = latestSocket("/party");
  const onState = vi.fn();
  socket.receive("party:state", {});
  old.connection.subscribeState(onState);

  acquirePartyConnection("new");
  old.connection.emit("party:watch", {projectId: "p"});
  old.connection.reconnect();
  old.release();
  vi.runAllTimers();
  expect(onState.mock.calls).toEqual([[DISCONNECTED_PARTY_STATE]]);
  expect(socket).toMatchObject({active: false, sent: []});
  expect(latestSocket("/party").active).toBe(true);
});

test("is connected only between a state and the next outage", () => {
  const {connection} = acquirePartyConnection("token");
  const socket = latestSocket("/party");
  const changes: boolean[] = [];
  connection.subscribeState(({connected}) => changes.push(connected));

  for (const event of ["connect", "party:state", "party:state", "party:unavailable"])
    socket.receive(event, {});
  expect(connection.socketConnected()).toBe(true);
  socket.receive("disconnect");
  expect(changes).toEqual([true, true, false]);
});

test("reads missing lists as empty, and drops entries without an id and payloads that are not objects", () => {
  const {connection} = acquirePartyConnection("token");
  const socket = latestSocket("/party");
  socket.receive("party:state", {
    friends: [null, {name: "Nobody"}, {id: "mira", project: 7}],
    offers: "none",
  });
  socket.receive("party:state", null);
  expect(connection.snapshot().state).toEqual({
    ...EMPTY_PARTY_STATE,
    friends: [{id: "mira", name: "", online: false}],
  });
});
