import {z} from "zod";
import {accounts, type User} from "../accounts/accounts.ts";
import {questions} from "../agent/questions.ts";
import {messages} from "../conversation/messages.ts";
import {runs} from "../conversation/runs.ts";
import {threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {repositories} from "../workspace/repositories.ts";
import {type AccountSocket, accountNamespace, publicProfile} from "./account-sockets.ts";
import {friends} from "./friends.ts";

/** Streamed text and file edits raise no room event, so watched projects are sampled. */
const WATCH_INTERVAL_MS = 250;

const projectRequest = z.strictObject({projectId: z.string().nullable()});

const isOwner = (user: User, room: Room) => room.members.get(user.id)?.role === "owner";

/** The `/party` socket: friends' presence, run activity, and read-only views of shared projects. */
export const party = defineModule(core => {
  const people = accounts(core);
  const projects = rooms(core);
  const circle = friends(core);
  const agentRuns = runs(core);
  const lastRuns = new WeakMap<Room, {lastRunEndedAt?: string; lastRunOutcome: string}>();
  /** The ids of the project that each client has open, and of the one it is watching. */
  const requested = {
    "party:presence": new WeakMap<AccountSocket, string | null>(),
    "party:watch": new WeakMap<AccountSocket, string | null>(),
  };

  const sharedBy = (owner: User) => projects.all().filter(room => room.visible && isOwner(owner, room));
  const watchableBy = (user: User) =>
    circle.friendsOf(user).flatMap(owner => sharedBy(owner).map(room => ({room, owner})));

  function presenceOf(friend: User) {
    const own = [...clients].filter(client => client.user === friend);
    const openIds = own.map(client => requested["party:presence"].get(client));
    const room = sharedBy(friend).find(({id}) => openIds.includes(id));
    return {
      ...publicProfile(friend),
      online: own.length > 0,
      project: room && {id: room.id, name: room.name},
    };
  }

  function stateOf(user: User) {
    const waiting = questions(core)
      .waitingRuns()
      .filter(run => run.prompt.authorId === user.id);
    return {
      friends: circle.friendsOf(user).map(presenceOf),
      projects: watchableBy(user).map(({room, owner}) => ({
        id: room.id,
        name: room.name,
        owner: publicProfile(owner),
        activeRuns: agentRuns.live(room).length,
      })),
      invitations: circle.invitationsOf(user),
      offers: circle
        .offersTo(user)
        .map(({id, room, from}) => ({id, project: {id: room.id, name: room.name}, from: {name: from.name}})),
      visibleProjectIds: sharedBy(user).map(({id}) => id),
      ownProjects: projects
        .all()
        .filter(room => room.members.has(user.id))
        .map(room => ({
          id: room.id,
          activeRuns: agentRuns.live(room).length,
          waitingQuestions: waiting.filter(run => run.room === room).length,
          ...lastRuns.get(room),
        })),
    };
  }

  async function updateWatch(client: AccountSocket): Promise<void> {
    const watchId = requested["party:watch"].get(client);
    if (!watchId) return;
    const watched = watchableBy(client.user).find(({room}) => room.id === watchId);
    if (!watched) {
      requested["party:watch"].delete(client);
      client.socket.emit("party:watch-revoked", {error: "This project is no longer shared with your party."});
      return;
    }
    const {room, owner} = watched;
    const files = await repositories(core).readTexts(room);
    if (requested["party:watch"].get(client) !== watchId) return;
    client.update("party:watch", {
      id: room.id,
      name: room.name,
      owner: publicProfile(owner),
      threads: threads(core)
        .list(room)
        .map(({id, title}) => ({id, title})),
      messages: messages(core)
        .list(room)
        .map(({id, threadId, role, authorName, status, content, agents, tools}) => ({
          id,
          threadId,
          role,
          authorName,
          status,
          content,
          agents,
          tools,
        })),
      files,
      activeRuns: agentRuns.live(room).map(run => run.active),
    });
  }

  function refresh(): void {
    for (const client of clients) {
      client.update("party:state", stateOf(client.user));
      void updateWatch(client);
    }
  }

  const clients = accountNamespace(core, "/party", "Sign in to see your party.", client => {
    const {socket} = client;
    const timer = setInterval(() => void updateWatch(client), WATCH_INTERVAL_MS).unref();
    for (const [event, projectIds] of Object.entries(requested))
      socket.on(event, payload => {
        const {data} = projectRequest.safeParse(payload);
        if (!data) return void socket.emit("party:error", {error: "This party request is not valid."});
        projectIds.set(client, data.projectId);
        client.invalidate(event);
        refresh();
      });
    socket.on("disconnect", () => {
      clearInterval(timer);
      refresh();
    });
    refresh();
  });

  core.routes.post("/party/invitations/accept", async ctx => {
    const user = people.authenticate(ctx);
    await circle.acceptInvitation(ctx, user);
    return stateOf(user);
  });

  agentRuns.onSettled(({room, reply}) =>
    lastRuns.set(room, {lastRunEndedAt: reply.completedAt, lastRunOutcome: reply.status}),
  );
  const {onChanged, onJoined, onRemoved} = projects;
  for (const subscribe of [
    onChanged,
    onJoined,
    onRemoved,
    circle.onChanged,
    people.onUserChanged,
    questions(core).onAsked,
  ])
    subscribe(refresh);

  return {
    /** The number of the user's open sockets. */
    connectionCount: (user: User) => [...clients].filter(client => client.user === user).length,
  };
});
