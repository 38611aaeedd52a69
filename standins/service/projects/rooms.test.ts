import {io} from "socket.io-client";
import {expect, onTestFinished, test} from "vitest";
import {startTestService} from "../testing/client.ts";
import {rooms} from "./rooms.ts";

test("enforces room access and broadcasts changes to connected members", async () => {
  const {service, request} = await startTestService();
  const ada = service.signIn("ada@lumora.test", "Ada");
  const bo = service.signIn("bo@lumora.test", "Bo");
  const created = await request("POST", "/rooms", ada.token, {name: "Saturday", template: "blank"});
  const {room, inviteCode, token} = created.body;
  expect(token).toBe(ada.token);
  expect(created.body.member).toMatchObject({id: ada.user.id, role: "owner", name: "Ada"});

  const open = (who?: {token: string}) => request("POST", `/rooms/${room.id}/open`, who?.token, {});
  expect([(await open(ada)).status, (await open(bo)).status, (await open()).status]).toEqual([200, 403, 401]);
  expect((await request("POST", "/rooms/none/open", ada.token, {})).status).toBe(404);

  const events: [string, unknown][] = [];
  const socket = connect(service.address(), room.id, ada.token);
  socket.onAny((name, payload) => events.push([name, payload]));
  await expect.poll(() => events.map(([name]) => name)).toEqual(["snapshot", "presence"]);

  expect((await request("GET", `/invitations/${inviteCode}`)).body).toEqual({
    roomName: "Saturday",
    hostName: "Ada",
  });
  expect((await request("POST", "/join", bo.token, {inviteCode})).body.member.role).toBe("editor");
  expect((await request("PATCH", `/rooms/${room.id}`, bo.token, {name: "Mine"})).status).toBe(403);
  expect((await request("PATCH", `/rooms/${room.id}`, ada.token, {name: "Sunday"})).status).toBe(200);
  await expect
    .poll(() => events.at(-1))
    .toMatchObject(["snapshot", {name: "Sunday", revision: room.revision + 1}]);
  expect((await request("GET", "/rooms", bo.token)).body.rooms).toMatchObject([
    {name: "Sunday", role: "editor"},
  ]);

  const refused = (roomId: string, who: string) =>
    new Promise<string>(resolve =>
      connect(service.address(), roomId, who).once("connect_error", error => resolve(error.message)),
    );
  expect(await refused(room.id, "nobody")).toBe("Sign in to open this project.");
  const other = connect(service.address(), room.id, bo.token);
  await expect.poll(() => other.connected).toBe(true);
  const dropped = new Promise(resolve => other.once("disconnect", resolve));
  const stored = rooms(service.core).accessFor(ada.user, room.id).room;
  rooms(service.core).remove(stored, bo.user.id);
  expect(await dropped).toBe("io server disconnect");
  expect(await refused(room.id, bo.token)).toBe("You do not have access to this project.");
  await expect.poll(() => events.at(-1)).toMatchObject(["presence", [{id: ada.user.id}]]);

  await service.restart();
  await expect.poll(() => socket.connected).toBe(true);
});

test("CORS allows only the renderer's origins", async () => {
  const {service} = await startTestService();
  const preflight = (origin: string) =>
    fetch(`${service.address()}/api/rooms`, {method: "OPTIONS", headers: {Origin: origin}});
  const allowed = await preflight("kivoapp://app");
  expect(allowed.status).toBe(204);
  expect(allowed.headers.get("access-control-allow-origin")).toBe("kivoapp://app");
  expect((await preflight("https://elsewhere.test")).status).toBe(403);
});

function connect(address: string, roomId: string, token: string) {
  const socket = io(address, {
    auth: {roomId, token, repositoryVersion: 2},
    forceNew: true,
    reconnectionDelay: 20,
  });
  onTestFinished(() => void socket.disconnect());
  return socket;
}
