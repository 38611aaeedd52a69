/*
 * Creates the example project that has a repository and a team at work. The files, members and
 * knowledge pages go through the modules that own them. The sync status is written directly, and
 * its commit ids are random, so they name nothing in the repository.
 */
import {randomBytes} from "node:crypto";
import {gzipSync} from "node:zlib";
import type {User} from "../accounts/accounts.ts";
import type {Core} from "../core.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {repositories, repositoryFile} from "../workspace/repositories.ts";
import {syncStatus} from "../workspace/sync-status.ts";
import {readExampleFiles} from "./example-files.ts";
import {API_PAGES, seedKnowledge} from "./example-knowledge.ts";

const MINUTE_MS = 60_000;

/** Includes a CRLF file, an oversized one, a binary one and a link, which the editor each treats differently. */
function exampleFiles() {
  // The count cycles through 2 to 5: day 0 gives `0,mallard,2`, day 3 gives 5 and day 4 is back at
  // 2.
  const rows = Array.from({length: 40_000}, (_, day) => `${day},mallard,${2 + (day % 4)}\n`);
  const csv = `day,species,count\n${rows.join("")}`;
  // The last argument is a Git file mode: 100755 is executable, 100644 is a plain file and 120000
  // is a symbolic link, whose content is its target.
  return [
    ...readExampleFiles("pond-api").map(([path, text]) =>
      repositoryFile(path, text, path.endsWith(".sh") ? "100755" : "100644"),
    ),
    repositoryFile("scripts/start.cmd", "@echo off\r\nnode src\\server.js\r\n"),
    repositoryFile("data/sightings.csv", csv),
    repositoryFile("data/backups/2026-04-01.csv.gz", gzipSync(csv)),
    repositoryFile("data/backups/latest.csv.gz", "2026-04-01.csv.gz", "120000"),
  ];
}

/** Seeds a project that has a repository, linked to GitHub, with agents on their own branches. */
export function createExampleRepository(core: Core, owner: User, friend: User): Room {
  const room = rooms(core).create(owner, "Pond API");
  rooms(core).join(room, friend, "editor");
  repositories(core).create(room, exampleFiles());
  seedKnowledge(core, room, API_PAGES);

  // 20 bytes make 40 hex digits, the length of a SHA-1 commit id.
  const commit = () => randomBytes(20).toString("hex");
  const agent = (name: string, minutesAgo: number) => ({
    id: name,
    branch: `refs/heads/tobble/${name}`,
    state: "working" as const,
    commit: commit(),
    lastActivityAt: core.now() - minutesAgo * MINUTE_MS,
  });
  syncStatus(core).update(room, {
    repository: {id: 4711, owner: "willow-lane", name: "pond-api"},
    main: {ref: "refs/heads/main", commit: commit()},
    participants: [
      {...agent("keep-counts-overnight", 4), kind: "hosted", tool: "opencode", ahead: 3, behind: 0},
      {...agent("weekly-report", 95), kind: "local", tool: "codex", ahead: 2, behind: 4},
      {...agent("nightly-backup", 1600), kind: "local", tool: "claude-code", ahead: 0, behind: 1},
    ],
  });
  return room;
}
