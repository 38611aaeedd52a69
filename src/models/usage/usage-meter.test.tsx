import {expect, test} from "vitest";
import {page} from "vitest/browser";
import {render} from "vitest-browser-react";
import {testThread} from "#src/testing/records.ts";
import {UsageMeter} from "./usage-meter.tsx";

const DECISION = {
  v: 1,
  mode: "carry",
  reason: "selected",
  decidedAt: "2024-01-02T03:04:05Z",
  historyMessages: 4,
  selectedExcerpts: 2,
  nativeBehavior: "replay-requested",
};

test.each([
  [true, DECISION, /^Carry.*needs selected details.*messages selected4Excerpts selected2.*selected history/],
  [true, {...DECISION, reason: "uncertain"}, /^Carry.*was uncertain, so the existing context was kept/],
  [true, {...DECISION, v: 2}, /^No routing decision is available/],
  [false, DECISION, /^Routing details are available to the session owner\.$/],
])("explains a valid task context to the session's owner only (%#)", async (owner, taskRouting, text) => {
  const snapshot = {capability: {available: false, busy: false}, taskRouting};
  const compaction = {snapshot, loading: false, checking: false, message: "", compact: () => undefined};
  await render(
    <UsageMeter
      thread={testThread()}
      threads={[]}
      busy={false}
      taskRoutingOwner={owner}
      compaction={compaction}
    />,
  );
  await page.getByRole("button", {name: "Session usage"}).click();
  const heading = "Automatic task context";
  const details = page.getByText(heading).element().parentElement;
  expect(details?.textContent.slice(heading.length)).toMatch(text);
});
