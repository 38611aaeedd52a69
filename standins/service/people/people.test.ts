import {expect, test} from "vitest";
import {rooms} from "../projects/rooms.ts";
import {startTestService} from "../testing/client.ts";
import {friends} from "./friends.ts";

async function start() {
  const {service, request} = await startTestService();
  const person = (name: string) => {
    const {token, user} = service.signIn(`${name}@lumora.test`, name);
    return {
      user,
      get: (path: string) => request("GET", path, token),
      post: (path: string, body: object = {}) => request("POST", path, token, body),
    };
  };
  return {core: service.core, ada: person("ada"), mira: person("mira"), eve: person("eve")};
}

test("a party invitation admits one person, and does not outlive the friendship", async () => {
  const {ada, mira, eve} = await start();
  const {code} = (await ada.post("/party/invitations")).body;
  const statuses = [];
  for (const person of [ada, mira, mira, eve])
    statuses.push((await person.post("/party/invitations/accept", {code})).status);
  await ada.post(`/party/friends/${mira.user.id}/remove`);
  statuses.push((await mira.post("/party/invitations/accept", {code})).status);
  expect(statuses).toEqual([400, 200, 200, 410, 410]);
});

test("chat is limited to members and friends, and stores a repeated request once", async () => {
  const {core, ada, mira, eve} = await start();
  friends(core).connect(ada.user, mira.user);
  const body = {content: "Hello", requestId: crypto.randomUUID()};
  for (const _ of ["first", "retry"]) await ada.post(`/human-chat/friends/${mira.user.id}/messages`, body);

  const fromAda = `/human-chat/friends/${ada.user.id}/messages?limit=50`;
  expect((await mira.get(fromAda)).body).toMatchObject({messages: [body], hasMore: false});
  expect((await eve.get(fromAda)).status).toBe(404);
  const room = rooms(core).create(ada.user, "Tides");
  expect((await mira.post(`/human-chat/projects/${room.id}/messages`, body)).status).toBe(403);
});
