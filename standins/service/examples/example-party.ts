/*
 * Sets up the demo friend for the account it is called with. Mira's own call builds a visible
 * project with a conversation and files and then stops. Any other call connects the two accounts
 * and has Mira post to them.
 */
import {accounts, type User} from "../accounts/accounts.ts";
import {messages} from "../conversation/messages.ts";
import {sampleHistory} from "../conversation/sample-history.ts";
import {threads} from "../conversation/threads.ts";
import type {Core} from "../core.ts";
import {friends} from "../people/friends.ts";
import {humanChat} from "../people/human-chat.ts";
import {rooms} from "../projects/rooms.ts";
import {collaboration} from "../workspace/collaboration.ts";
import {readExampleFiles} from "./example-files.ts";

/** Makes Mira a new account's friend, with a project to watch and a few unread messages. */
export async function createExampleParty(core: Core, user: User): Promise<void> {
  const projects = rooms(core);
  const mira = accounts(core).userFor("mira@lumora.test", "Mira");

  // Mira's own account is created like any other, once.
  if (user === mira) {
    const room = projects.create(mira, "Pond log");
    room.visible = true;
    const [thread] = threads(core).list(room);
    // Messages need a thread to belong to, so a project without one stays without history.
    if (thread)
      for (const message of sampleHistory({threadId: thread.id, author: mira, count: 8, endsAt: core.now()}))
        messages(core).add(room, message);
    for (const [path, content] of readExampleFiles("pond"))
      await collaboration(core).writeFile(room, path, content);
    return;
  }

  const {post} = humanChat(core);
  friends(core).connect(user, mira);
  post(mira, {kind: "friend", id: user.id}, "Hi! You can watch my pond log from Your party.");
  // Picks the first project that has both as members. Without one, the greeting in the friend chat
  // is the only message.
  const shared = projects.all().find(({members}) => members.has(user.id) && members.has(mira.id));
  if (shared)
    post(mira, {kind: "project", id: shared.id}, "This chat is just for us. The agents never see it.");
}
