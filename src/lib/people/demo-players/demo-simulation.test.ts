/*
 * Drives the simulation with explicit times and fixed random values, so that its schedule is exact
 * and no test waits. `play` stands in for the caller that ticks the simulation.
 */
import {expect, test} from "vitest";
import {demoReplyTo} from "./demo-lines.ts";
import {DemoPlayerSimulation} from "./demo-simulation.ts";
import {type DemoTarget, pointOnDemoPath} from "./demo-targets.ts";

const pickEditor = (): DemoTarget => ({kind: "code", label: "app.ts", target: {x: 300, y: 200}});

/** Advances in 50 ms ticks, and returns each new line with its time. */
function play(simulation: DemoPlayerSimulation, ms: number) {
  const lines: {at: number; content: string}[] = [];
  for (let at = 0; at < ms; at += 50) {
    // Comparing lengths works only below the 80-line limit, after which the list stops growing.
    const before = simulation.messages.length;
    simulation.advance(at, pickEditor);
    lines.push(...simulation.messages.slice(before).map(({content}) => ({at, content})));
  }
  return lines;
}

test("numbers repeated names, and restarts names but not ids after a clear", () => {
  const simulation = new DemoPlayerSimulation();
  // There are eight names, so the ninth player starts the second round.
  const players = Array.from({length: 9}, () => simulation.add(0, 800, 600));
  expect(players.at(-1)?.name).toBe("Alex 2");
  simulation.clear();
  expect(simulation.add(0, 800, 600)).toMatchObject({name: "Alex", id: 10});
});

test("players greet 2.5 s apart, then comment on what they look at", () => {
  // With 0, every random range yields its minimum. Both players start typing at 1800; the second
  // has the shorter greeting (30 characters against 37) and finishes first, at 3650. The other
  // must wait until 6150.
  const simulation = new DemoPlayerSimulation(() => 0);
  simulation.add(0, 800, 600);
  simulation.add(0, 800, 600);
  const [first, second, ...later] = play(simulation, 30_000);
  expect(first?.content).toBe("Hey! What are we making today?");
  expect(second).toEqual({at: (first?.at ?? 0) + 2500, content: "Hey, I’m here! Mind if I look around?"});
  expect(later.map(({content}) => content)).toContain("Taking a look at app.ts.");
});

test("a player with nothing to say glides to its target", () => {
  // 0.5 is above the chance of an idle line, so after the greeting the player only moves.
  const simulation = new DemoPlayerSimulation(() => 0.5);
  const player = simulation.add(0, 800, 600);
  expect(play(simulation, 30_000)).toHaveLength(1);
  expect(pointOnDemoPath(player, 60_000)).toEqual({x: 300, y: 200});
});

test("ignores blank lines and unknown players, truncates long lines and keeps the last 80", () => {
  const simulation = new DemoPlayerSimulation();
  simulation.add(0, 800, 600);
  simulation.receive("   ", 0);
  simulation.receive("Hello", 0, 99);
  // The two ignored calls use up no id. The 81 lines get ids 1 to 81, and dropping the oldest
  // leaves 2 first.
  for (let count = 0; count < 81; count++) simulation.receive("x".repeat(2500), 0);
  expect(simulation.messages).toHaveLength(80);
  expect(simulation.messages[0]).toMatchObject({id: 2, own: true, content: "x".repeat(2000)});
});

test.each([
  ["Hi, can you fix it?", /^Hey!/],
  ["COLOUR?", /preview together/],
  ["why?", /What would you change/],
  ["fixed", /^Got it/],
])("replies to “%s” by the first rule that matches whole words", (text, reply) => {
  // “COLOUR?” also matches the question rule, which comes later, while “fixed” misses `fix`
  // because of the word boundary.
  expect(demoReplyTo(text)).toMatch(reply);
});
