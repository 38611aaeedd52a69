/*
 * Drives the collaboration server with Hocuspocus clients over WebSockets. One test follows two
 * members through refusal, joining, syncing, a server-side write, an expired token and a restart;
 * the other checks a server that stays silent. Both open clients through `connect`, which
 * registers their cleanup, and poll for results because syncing is asynchronous.
 */
import {HocuspocusProvider, HocuspocusProviderWebsocket} from "@hocuspocus/provider";
import {expect, onTestFinished, test} from "vitest";
import WebSocket from "ws";
import * as Y from "yjs";
import {rooms} from "../projects/rooms.ts";
import {startTestService} from "../testing/client.ts";
import {collaboration} from "./collaboration.ts";

test("syncs files and awareness between members and rejects everyone else", async () => {
  const {service, request} = await startTestService();
  const ada = service.signIn("ada@lumora.test", "Ada");
  const bo = service.signIn("bo@lumora.test", "Bo");
  const {room, inviteCode} = (await request("POST", "/rooms", ada.token, {name: "Duo", template: "blank"}))
    .body;
  const address = `${service.collaborationAddress()}?repositoryVersion=2`;

  const failures: string[] = [];
  // Bo's token is valid but he has not joined yet, so this covers the membership check alone.
  const stranger = connect(address, room.id, bo.token);
  stranger.on("authenticationFailed", () => failures.push("stranger"));
  // Ada is a member, so the missing `repositoryVersion` is the only ground for refusing her.
  const outdated = connect(service.collaborationAddress(), room.id, ada.token);
  outdated.on("authenticationFailed", () => failures.push("outdated"));
  // The refusals can arrive in either order, hence the sorting.
  await expect.poll(() => failures.toSorted()).toEqual(["outdated", "stranger"]);

  await request("POST", "/join", bo.token, {inviteCode});
  await request("POST", `/rooms/${room.id}/files`, ada.token, {path: "index.html", content: ""});
  expect(
    (await request("POST", `/rooms/${room.id}/files`, bo.token, {path: "index.html", content: ""})).status,
  ).toBe(409);
  expect(
    (await request("POST", `/rooms/${room.id}/files`, bo.token, {path: "../a", content: ""})).status,
  ).toBe(400);

  const first = connect(address, room.id, ada.token);
  const second = connect(address, room.id, bo.token);
  await expect.poll(() => first.synced && second.synced).toBe(true);
  // If the file had not synced, the optional call would skip the insert and the poll below would
  // time out.
  textOf(first)?.insert(0, "<h1>Hello</h1>");
  first.setAwarenessField("user", {id: ada.user.id});
  await expect.poll(() => textOf(second)?.toString()).toBe("<h1>Hello</h1>");
  await expect
    .poll(() => [...(second.awareness?.getStates().values() ?? [])])
    .toContainEqual({user: {id: ada.user.id}});

  // The text is looked up before the server writes. The later poll on this same object passes only
  // if the write edits the text in place; a replacement `Y.Text` would leave it unchanged.
  const text = textOf(second);
  for (const project of rooms(service.core).all())
    await collaboration(service.core).writeFile(project, "index.html", "<h1>Hello!</h1>");
  await expect.poll(() => text?.toString()).toBe("<h1>Hello!</h1>");

  // The listener is added before the token expires, so the close event cannot be missed.
  const closed = new Promise(resolve => second.on("close", resolve));
  service.expireToken(bo.token);
  await closed;

  await service.restart();
  // This client starts with an empty `Y.Doc`, so the text it shows must have come from the
  // restarted server.
  const later = connect(address, room.id, ada.token);
  await expect.poll(() => textOf(later)?.toString()).toBe("<h1>Hello!</h1>");
});

test("an unresponsive collaboration server accepts the socket but never authenticates it", async () => {
  const {service, request} = await startTestService();
  const {token} = service.signIn("ada@lumora.test", "Ada");
  const {room} = (await request("POST", "/rooms", token, {name: "Quiet", template: "blank"})).body;
  const address = `${service.collaborationAddress()}?repositoryVersion=2`;
  service.setCollaborationResponsive(false);
  const stalled = connect(address, room.id, token);
  // The server reads the flag while it accepts a socket. Waiting for "connected" keeps the switch
  // back on from reaching this connection too early.
  await expect.poll(() => stalled.configuration.websocketProvider.status).toBe("connected");
  service.setCollaborationResponsive(true);
  const working = connect(address, room.id, token);
  await expect.poll(() => working.isAuthenticated).toBe(true);
  // Turning responses back on does not revive a socket that was accepted while they were off.
  expect(stalled.isAuthenticated).toBe(false);
});

function textOf(provider: HocuspocusProvider) {
  const text = provider.document.getMap("files").get("index.html");
  return text instanceof Y.Text ? text : undefined;
}

/**
 * The socket is created apart from the provider, so the provider must be attached to it
 * explicitly, and cleanup has to destroy both.
 */
function connect(url: string, roomId: string, token: string) {
  const websocketProvider = new HocuspocusProviderWebsocket({url, WebSocketPolyfill: WebSocket});
  const provider = new HocuspocusProvider({
    websocketProvider,
    name: `room:${roomId}`,
    document: new Y.Doc(),
    token,
  });
  provider.attach();
  onTestFinished(() => {
    provider.destroy();
    websocketProvider.destroy();
  });
  return provider;
}
