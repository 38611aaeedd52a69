/*
 * Fills a new account with content to try the app on: a project with scripted sessions, knowledge
 * pages, an imported conversation and shared files, and a second project with a repository. The
 * scripted messages run on a clock that starts an hour ago and moves forward line by line across
 * the sessions. Agent messages also feed the usage records, and those with tools the knowledge
 * activity. The friend's account must exist first, because she joins the project and writes the
 * user messages.
 */
import {accounts, type User} from "../accounts/accounts.ts";
import {messages, type StoredMessage} from "../conversation/messages.ts";
import {sampleHistory} from "../conversation/sample-history.ts";
import {threads} from "../conversation/threads.ts";
import type {Core} from "../core.ts";
import {MODELS} from "../models/catalog.ts";
import {usage} from "../models/usage.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {collaboration} from "../workspace/collaboration.ts";
import {knowledgeActivity} from "../workspace/knowledge-activity.ts";
import {knowledgePages} from "../workspace/knowledge-pages.ts";
import {readExampleFiles} from "./example-files.ts";
import {POND_PAGES, seedKnowledge} from "./example-knowledge.ts";
import {createExampleRepository} from "./example-repository.ts";

const MINUTE_MS = 60_000;

/** A scripted message; `minutes` is the time since the previous one. */
type Line = readonly [
  speaker: "friend" | "agent",
  minutes: number,
  content: string,
  more?: Partial<StoredMessage>,
];

/** The last one is the most recent, so the project opens with it. */
const SESSIONS: readonly {readonly title: string; readonly lines: readonly Line[]}[] = [
  {
    title: "A page for the pond",
    lines: [
      ["friend", 0, "Could you start a small page about our duck pond?"],
      [
        "agent",
        2,
        [
          "Done. The page greets its visitors and has room for a list of sightings:",
          "",
          "```html",
          "<h1>The pond</h1>",
          "<p>Three ducks and one very loud frog.</p>",
          "```",
          "",
          "The colours are in `style.css`, so they are easy to change.",
        ].join("\n"),
        {
          tools: [
            {id: "look", name: "glob", title: "glob: **/*", status: "complete", output: "No files yet."},
            {
              id: "page",
              name: "write",
              title: "write: index.html",
              status: "complete",
              output: "Wrote index.html",
            },
            {
              id: "style",
              name: "write",
              title: "write: style.css",
              status: "complete",
              output: "Wrote style.css",
            },
          ],
        },
      ],
      ["friend", 1, "Lovely. I will count the frogs tonight."],
    ],
  },
  {
    title: "Have a look around",
    lines: [
      ["friend", 0, "Welcome! This project is yours to play with. Where do we begin?"],
      [
        "agent",
        1,
        [
          "Have a look around first:",
          "",
          "- **Sessions** are in the sidebar. Each is a conversation with its own agent.",
          "- **Browser** shows the project running, and lets you edit its code together.",
          "- **Knowledge** holds the notes and secrets that people and agents share.",
          "",
          "I am a scripted stand-in, so send `/landing` to watch a whole run, or anything else for my other commands.",
        ].join("\n"),
      ],
    ],
  },
];

/** Longer than its tail, so that scrolling up loads earlier pages. */
function addImportedSession(core: Core, room: Room, owner: User): void {
  // 24 * 60 minutes is one day, so this history ends well before the scripted sessions begin an
  // hour ago.
  const endsAt = core.now() - 24 * 60 * MINUTE_MS;
  const thread = threads(core).create(room, owner, "Polish the pond log");
  thread.source = {tool: "codex"};
  // The thread counts as created when its history ends, not at the time of seeding.
  thread.createdAt = new Date(endsAt).toISOString();
  const history = sampleHistory({threadId: thread.id, author: owner, count: 240, endsAt, imported: true});
  messages(core).importHistory(room, thread, history, 20);
}

/** Seeds a new account with two projects that have a second member: one with shared files, one with a repository. */
export async function createExampleProject(core: Core, owner: User): Promise<void> {
  const projects = rooms(core);
  const sessions = threads(core);
  const friend = accounts(core).userFor("mira@lumora.test", "Mira");
  // Creating the friend's account triggers this function too.
  if (owner === friend) return;
  const room = projects.create(owner, "Welcome to Lumora");
  projects.join(room, friend, "editor");
  createExampleRepository(core, owner, friend);
  // A new project may come with a session. The first script then takes it over instead of leaving
  // it beside the scripted ones.
  const [first] = sessions.list(room);
  const [model] = MODELS;

  // With the clock at -60 minutes, the first session's lines fall at -60, -58 and -57. The second
  // session goes on from there, with lines at -57 and -56, so nothing lies in the future and the
  // last session is the latest.
  let time = core.now() - 60 * MINUTE_MS;
  for (const [index, {title, lines}] of SESSIONS.entries()) {
    const thread =
      index === 0 && first
        ? Object.assign(first, {title, titlePending: false})
        : sessions.create(room, owner, title);
    thread.createdAt = new Date(time).toISOString();
    for (const [speaker, minutes, content, more] of lines) {
      // The agent starts when the previous line ended and finishes `minutes` later, so the answer
      // that takes 2 minutes is created at -60 and completed at -58. A friend's message has only
      // the later time.
      const before = new Date(time).toISOString();
      time += minutes * MINUTE_MS;
      const now = new Date(time).toISOString();
      const message = messages(core).add(room, {
        id: core.id("message"),
        threadId: thread.id,
        content,
        status: "complete",
        ...(speaker === "friend"
          ? {
              role: "user",
              createdAt: now,
              authorId: friend.id,
              authorName: friend.name,
              authorImage: friend.image,
            }
          : {
              role: "assistant",
              authorId: "assistant",
              authorName: model?.name,
              modelId: model?.id,
              executionMode: "preview",
              createdAt: before,
              completedAt: now,
            }),
        ...more,
      });
      // The friend's messages use no model, so only the agent's answers are recorded.
      if (message.role === "assistant") usage(core).record(room, {content: ""}, message);
    }
  }
  seedKnowledge(core, room, POND_PAGES);
  const pages = knowledgePages(core).list(room);
  // Needs the pages seeded above, and runs before the imported session is added, so the activity
  // belongs to the scripted messages. Of those lines, one has tools.
  for (const {id, tools} of messages(core).list(room)) {
    if (!tools) continue;
    knowledgeActivity(core).record(id, "list", pages, 1400);
    knowledgeActivity(core).record(id, "read", pages.slice(0, 1), 2900);
  }
  addImportedSession(core, room, owner);
  for (const [path, content] of readExampleFiles("pond"))
    await collaboration(core).writeFile(room, path, content);
  // Comes last, when the messages, pages and files are all in place.
  projects.notifyChanged(room);
}
