/*
 * Checks the timeline from tool calls to axis labels: rows and their spans, the axis length, the
 * transitions of the visible window, and the choice of ticks. The window tests start from two
 * fixed views, one finished and one live, and since transitions return new views, the cases can
 * share them. Expected values are exact, so they change with constants such as the 10 second
 * minimum axis or the live edge.
 */
import {describe, expect, test} from "vitest";
import {extractSubagents} from "./subagent-tree.ts";
import {atSecond, RUN_START, testSubagent, timedCall} from "./testing/records.ts";
import {slowestCall, timelineFit, traceRows, traceTiming} from "./timeline-rows.ts";
import {durationText, positionText, tickLabel, timelineTicks} from "./timeline-ticks.ts";
import {
  applySliderKey,
  clampWindow,
  panTo,
  type TimelineView,
  withAxis,
  zoomBy,
  zoomToRow,
} from "./timeline-window.ts";

describe("rows and timing", () => {
  test("lists own calls, then each sub-agent with its steps and children", () => {
    // "reversed" ends before it starts, and agent b is listed before its parent a. The durations
    // given to the agents contradict their other times on purpose, to show which value wins.
    const {ownTools, agents, steps} = extractSubagents({
      tools: [timedCall("step", 2, 3, {agentId: "a"}), timedCall("own", 1, 2), timedCall("reversed", 5, 4)],
      agents: [
        testSubagent("b", {parentId: "a", status: "running", startedAt: atSecond(3), durationMs: 1}),
        testSubagent("a", {startedAt: atSecond(2), endedAt: atSecond(3), durationMs: 4000}),
      ],
    });
    const rows = traceRows(ownTools, agents, steps);
    const calls = rows.map(({tool}) => tool);
    const timing = traceTiming(calls, true, RUN_START + 9000);
    // Times count from "own", which starts first, at second 1. For a the reported 4000 ms beat its
    // end time, and b, still running, extends from second 3 to now at second 9. The two children
    // of a are its step and b.
    expect(
      rows.map(({tool, depth, children}) => [tool.id, depth, children, timing.spans.get(tool.id)]),
    ).toEqual([
      ["own", 0, 0, {start: 0, duration: 1000}],
      ["reversed", 0, 0, {start: 4000, duration: undefined}],
      ["agent:a", 0, 2, {start: 1000, duration: 4000}],
      ["agent:a:tool:step", 1, 0, {start: 1000, duration: 1000}],
      ["agent:b", 1, 0, {start: 2000, duration: 6000}],
    ]);
    // "own" and "step" both took 1000 ms, and the first one wins a tie. Agents do not compete,
    // although both lasted longer.
    expect(slowestCall(rows, timing)).toBe("own");
    // Once the run is inactive, b no longer extends to now, so the end of a at 1000 + 4000 is the
    // latest.
    expect(traceTiming(calls, false, RUN_START + 9000).latest).toBe(5000);
  });

  // While active, the axis is 1.2 times the latest end, at least 10 s, raised to the next step: 9
  // s needs 10.8 and gets 15. 7000 s needs 8400, more than the longest step, and is rounded up to
  // 3 full hours. A finished run gets 5% extra, but no less than 100 ms.
  test.each([
    [8, true, 10_000],
    [9, true, 15_000],
    [7000, true, 10_800_000],
    [60, false, 63_000],
    [0.05, false, 100],
  ])("a run of %d s (active: %s) has an axis of %d ms", (end, active, fit) => {
    expect(timelineFit(traceTiming([timedCall("a", 0, end)], active, 0), active)).toBe(fit);
  });
});

describe("window", () => {
  const finished: TimelineView = {fit: 63_000, latest: 60_000, active: false, window: null, follow: "off"};
  // The latest activity at 9000 lies just inside the last tenth of the window, short of the 9500
  // at which following moves it.
  const live: TimelineView = {
    fit: 60_000,
    latest: 9000,
    active: true,
    window: {start: 0, span: 10_000},
    follow: "page",
  };

  test("stays within the axis", () => {
    expect(clampWindow({start: -5000, span: 800}, 63_000)).toEqual({start: 0, span: 1000});
    expect(clampWindow({start: 60_000, span: 5000}, 63_000)).toEqual({start: 58_000, span: 5000});
    // The minimum span shrinks to a fit of 100, so the window covers the whole run and becomes
    // null.
    expect(clampWindow({start: 0, span: 10}, 100)).toBeNull();
    expect(clampWindow(live.window, 60_000)).toBe(live.window);
  });

  test("zooms around the middle, or around the latest activity while following", () => {
    expect(zoomBy(finished, 2).window).toEqual({start: 15_750, span: 31_500});
    expect(zoomBy(zoomBy(finished, 2), 0.5).window).toBeNull();
    // The anchor 9000 stays at 90% of the width: 9000 - 0.9 * 5000 = 4500.
    expect(zoomBy(live, 2)).toMatchObject({window: {start: 4500, span: 5000}, follow: "page"});
  });

  test.each([
    ["page", {start: 4600, span: 10_000}],
    ["grow", {start: 0, span: 20_000}],
    ["off", {start: 0, span: 10_000}],
  ] as const)("follows new activity in %s mode", (follow, window) => {
    const axis = {fit: 60_000, active: true};
    expect(withAxis({...live, follow}, {...axis, latest: 9400}).window).toBe(live.window);
    // 9600 is past 95% of the window. Paging puts it in the middle, at 9600 - 5000, while growing
    // doubles the span and keeps the start.
    expect(withAxis({...live, follow}, {...axis, latest: 9600})).toMatchObject({window, follow});
  });

  test("panning away stops following, and panning to the latest activity resumes it", () => {
    const away = panTo({...live, latest: 30_000}, 5000);
    expect(away).toMatchObject({window: {start: 5000}, follow: "off"});
    // Without a hint the window may reach only a tenth of its span past the latest activity:
    // 30_000 + 1000 - 10_000 = 21_000. That position counts as the live edge, so following
    // resumes.
    expect(panTo(away, 50_000)).toMatchObject({window: {start: 21_000}, follow: "page"});
    // End passes the "page" hint, which lifts that limit and centres the latest activity.
    expect(applySliderKey(away, "End")).toMatchObject({window: {start: 25_000}, follow: "page"});
    expect(withAxis(live, {fit: 9450, latest: 9000, active: false})).toMatchObject({
      window: null,
      follow: "off",
    });
  });

  test("zooming to a row centres a finished one and grows with a running one", () => {
    // The span is 1.2 * 5000, with the spare 1000 split evenly between both sides.
    expect(zoomToRow(finished, 10_000, 5000, false).window).toEqual({start: 9500, span: 6000});
    // A running row gets twice its duration, with a tenth of the duration before its start.
    expect(zoomToRow(live, 4000, 5000, true)).toMatchObject({
      window: {start: 3500, span: 10_000},
      follow: "grow",
    });
  });
});

describe("labels", () => {
  test.each([
    [250, 50, "250ms"],
    [2500, 500, "2.5s"],
    [1250, 250, "1.25s"],
    [90_000, 30_000, "1m 30s"],
    [3_725_000, 5000, "1:02:05"],
    [3_900_000, 300_000, "1h 05m"],
    [7_200_000, 3_600_000, "2h"],
  ])("%d ms at a step of %d reads %s", (ms, step, text) => expect(tickLabel(ms, step)).toBe(text));

  test("formats durations and the position", () => {
    expect([999, 1500, 10_400, 59_600, 3_700_000].map(durationText).join()).toBe(
      "999ms,1.5s,10s,1m 00s,1h 01m",
    );
    // A tenth of the span allows a step of 5 s, hence the seconds. The total has its own format,
    // which leaves them out from an hour on.
    expect(positionText({start: 3_725_000, span: 60_000}, 4e6)).toBe(
      "Showing 1h 02m 05s to 1h 03m 05s of 1h 06m",
    );
  });

  test("picks a step at which labels fit, and skips labels that would overflow or touch", () => {
    const labels = (start: number, labelWidth: number) =>
      timelineTicks({start, span: 10_000}, 250, () => labelWidth)
        .labels.map(({text, align}) => (align === "center" ? text : `${text}:${align}`))
        .join(" ");
    expect(labels(0, 20)).toBe("0:start 2s 4s 6s 8s 10s:end");
    // A step of 2 s is 50 pixels, less than the 45 + 12 needed, so 2.5 s is chosen. "0" starts at
    // the edge and ends at 45, too close to the label of 2.5 s, and 10 s would touch 7.5 s.
    expect(labels(0, 45)).toBe("0:start 5.0s 7.5s");
    // The tick at 2 s lies 2.5 pixels from the edge, so its centred label would stick out.
    expect(labels(1900, 20)).toBe("4s 6s 8s 10s");
  });
});
