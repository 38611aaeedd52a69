/*
 * Fills a room with example knowledge pages and two secrets. The page lists are replayed from top
 * to bottom as a series of saves, in which entries with the same title build up one page. Each
 * step looks up the pages saved before it, so the order of the lists decides both the text and the
 * hierarchy.
 */
import type {Core} from "../core.ts";
import type {Room} from "../projects/rooms.ts";
import {knowledgePages, type PageAuthor} from "../workspace/knowledge-pages.ts";
import {secrets} from "../workspace/secrets.ts";

const HOUR_MS = 3_600_000;

const MIRA: PageAuthor = {name: "Mira", kind: "person"};
const AGENT: PageAuthor = {name: "Mira’s agent", kind: "agent", harnessId: "opencode"};
const EXTERNAL: PageAuthor = {name: "Mira", kind: "external", tool: "codex"};

/** A revision. Its text is appended to that of the previous revision with the same title. */
interface Entry {
  readonly title: string;
  /**
   * The title of the parent page, which must come earlier in the list. A parent that is not found
   * leaves the page at the top level.
   */
  readonly parent?: string;
  readonly author: PageAuthor;
  readonly text: readonly string[];
  readonly summary?: string;
  readonly archived?: boolean;
}

/**
 * The three "Overview" entries become successive revisions of one page, each with its own author.
 * "Decisions" precedes its two child pages.
 */
export const POND_PAGES: readonly Entry[] = [
  {
    title: "Overview",
    author: MIRA,
    text: ["A one-page site where the neighbours of Willow Lane count the wildlife on **our pond**."],
  },
  {
    title: "Overview",
    author: AGENT,
    summary: "Described the files",
    text: [
      "## Files",
      "",
      "| File | Holds |",
      "| --- | --- |",
      "| `index.html` | The page |",
      "| `style.css` | Colours and the ducks |",
      "| `sightings.js` | The list and its counters |",
    ],
  },
  {
    title: "Overview",
    author: MIRA,
    summary: "Added next steps",
    text: [
      "## Next",
      "",
      "- [x] Count sightings",
      "- [ ] Keep the counts overnight",
      "- [ ] A map of the pond",
      "",
      "> Send `/remember` and a note in any session, and the agent saves it here.",
    ],
  },
  {title: "Decisions", author: MIRA, text: ["One child page per decision: what we chose, and why."]},
  {
    title: "No build step",
    parent: "Decisions",
    author: AGENT,
    text: [
      "The site is plain HTML, CSS and JavaScript, so that any neighbour can edit it and see the result.",
    ],
  },
  {
    title: "Ducks are drawn in CSS",
    parent: "Decisions",
    author: EXTERNAL,
    text: [
      "Images were slow on the signal by the pond. One variable colours every duck:",
      "",
      "```css",
      "--duck: #ffd84d;",
      "```",
    ],
  },
  {
    title: "Counting rules",
    author: MIRA,
    text: [
      "1. Count an animal once a day.",
      "2. A frog that is only heard still counts.",
      "3. Never feed bread to the ducks.",
    ],
  },
  {title: "Spring open day", author: MIRA, archived: true, text: ["Forty visitors, and no heron."]},
];

export const API_PAGES: readonly Entry[] = [
  {
    title: "Architecture",
    author: AGENT,
    text: [
      "One Node process without dependencies. `src/server.js` handles HTTP, and `src/tally.js` holds the rules.",
    ],
  },
  {
    title: "Architecture",
    author: EXTERNAL,
    summary: "Noted the time zone",
    text: ["## Days", "", "Counts start again at midnight **UTC**, not local time. The test pins this."],
  },
  {title: "Runbooks", author: MIRA, text: ["What to do when something breaks, one child page each."]},
  {
    title: "Restore a backup",
    parent: "Runbooks",
    author: MIRA,
    text: [
      "Stop the server first, then:",
      "",
      "```sh",
      "gunzip -c data/backups/latest.csv.gz > data/sightings.csv",
      "```",
    ],
  },
];

/** Seeds pages, saved a few hours apart, and secrets. */
export function seedKnowledge(core: Core, room: Room, entries: readonly Entry[]): void {
  const pages = knowledgePages(core);
  const hoursAgo = (hours: number) => new Date(core.now() - hours * HOUR_MS);
  // Reads the list anew on each call, so it sees pages saved earlier in the loop. Without a title
  // it finds nothing, which gives top-level pages a `parentId` of null.
  const titled = (wanted?: string) => pages.list(room).find(({title}) => title === wanted);

  for (const [index, {author, parent, text, ...fields}] of entries.entries()) {
    // The stored body ends with a line break and `join` adds another, so "A" followed by "B"
    // becomes two paragraphs with a blank line between them. Markdown needs that gap before
    // headings and tables. For a new page, `filter` drops the missing body, so the text does not
    // start with an empty line.
    const body = [titled(fields.title)?.body, `${text.join("\n")}\n`].filter(Boolean).join("\n");
    // Entries are 7.3 hours apart, oldest first. Of eight entries, the first is dated 58.4 hours
    // ago and the last 7.3 hours ago, so no revision lies in the future.
    const time = hoursAgo(7.3 * (entries.length - index)).getTime();
    pages.save(room, author, {...fields, body, parentId: titled(parent)?.id ?? null}, time);
  }

  // Shared by both secrets. Only the first also gets a `lastUsedAt`, so the examples include a
  // secret with a recorded use and one without.
  const saved = {updatedBy: {name: MIRA.name}, updatedAt: hoursAgo(50).toISOString()};
  secrets(core).put(room, {...saved, name: "DEPLOY_TOKEN", lastUsedAt: hoursAgo(2).toISOString()});
  secrets(core).put(room, {...saved, name: "WEATHER_API_KEY"});
}
