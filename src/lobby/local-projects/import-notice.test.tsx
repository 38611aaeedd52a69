import {expect, test} from "vitest";
import {render} from "vitest-browser-react";
import type {FullImportReceipt} from "#shared/bridge/project-copies.ts";
import {importNoticeFor} from "#src/lib/lobby/local-import/import-notice.ts";
import {ImportNotice} from "./import-notice.tsx";

const env = {path: ".env", rule: "name", inHistory: false};

async function show(receipt: Partial<FullImportReceipt>) {
  const screen = await render(
    <ImportNotice roomId="room" notice={importNoticeFor("room", receipt)} onDismiss={() => undefined} />,
  );
  return {screen, lines: () => [...screen.container.querySelectorAll("p")].map(line => line.textContent)};
}

test.each<[Partial<FullImportReceipt>, string[]]>([
  [{commitCount: 1}, []],
  [
    {withheld: [env], commitCount: 1},
    [
      "Left out of the copied files (credentials): .env",
      "Git history is copied as it is; a credential committed earlier stays in it.",
    ],
  ],
  [
    {
      withheld: [env],
      contentWithheld: ["b", ".a"],
      historyHoldsWithheld: ["b"],
      withheldCount: 6,
      commitCount: 1,
    },
    [
      "Left out of the copied files (credentials): .a, .env",
      "Copied with your Git history (credentials): b",
      "5 more credential files withheld",
    ],
  ],
  [{withheldCount: 1}, ["1 credential file withheld"]],
  [
    {
      stashCount: 1,
      refsNotCarried: [
        {name: "refs/notes/commits", reason: "other-namespace"},
        {name: "refs/remotes/x", reason: "remote"},
      ],
    },
    ["Not copied (Git): 1 stashed change (git stash), Git notes (refs/notes/commits)"],
  ],
])("reports %j", async (receipt, expected) => {
  expect((await show(receipt)).lines()).toEqual(expected);
});

test("a long line shows five items until it is expanded", async () => {
  const {screen, lines} = await show({filteredNotCopied: [..."abcdefg"]});
  expect(lines()[0]).toContain(": a, b, c, d, e and 2 more. Commit them to include them.");
  await screen.getByRole("button", {name: "and 2 more"}).click();
  expect(lines()[0]).toContain(": a, b, c, d, e, f, g. Commit them");
});
