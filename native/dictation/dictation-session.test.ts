import {afterEach, beforeEach, expect, test, vi} from "vitest";
import type {DictationHelperLine} from "#shared/dictation-protocol.ts";
import {
  createScriptedPlatform,
  type SpeechEvent,
  type SpeechScript,
} from "#standins/dictation/scripted-platform.ts";
import {createDictationSession} from "./dictation-session.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp(script: SpeechScript, locale = "en-US") {
  const lines: DictationHelperLine[] = [];
  const events: SpeechEvent[] = [];
  const exits: number[] = [];
  const session = createDictationSession({
    platform: createScriptedPlatform(script, event => events.push(event)),
    locale,
    write: line => lines.push(line),
    exit: code => exits.push(code),
  });
  return {session, lines, events, exits};
}

const state = (name: string) => ({type: "state", state: name});

test("streams partial results, and closes the microphone automatically after 60 s", async () => {
  const {session, lines, events, exits} = setUp({speech: "high tide"});
  await session.start();
  vi.advanceTimersByTime(59_999);
  expect(exits).toEqual([]);
  vi.advanceTimersByTime(1);
  session.cancel();
  expect(lines).toEqual([
    state("starting"),
    state("listening"),
    {type: "interim", text: "high"},
    {type: "interim", text: "high tide"},
    state("stopping"),
    {type: "final", text: "high tide"},
  ]);
  expect([events.at(-1), exits, vi.getTimerCount()]).toEqual(["microphone off", [0], 0]);
});

test.each<[string, SpeechScript, object, number]>([
  ["no final result within 3 s", {speech: "tide", ending: "nothing"}, {type: "final", text: "tide"}, 0],
  ["an error after some speech", {speech: "tide", ending: "error"}, {type: "final", text: "tide"}, 0],
  [
    "an error without speech",
    {ending: "error"},
    {message: expect.stringContaining("could not recognize")},
    1,
  ],
  ["overlong speech", {speech: "e\u0301".repeat(16_001)}, {type: "final", text: "e\u0301".repeat(16_000)}, 0],
])("a stop with %s", async (_name, script, lastLine, code) => {
  const {session, lines, exits} = setUp(script);
  await session.start();
  vi.advanceTimersByTime(100);
  session.stop();
  vi.advanceTimersByTime(3000);
  expect(lines.at(-1)).toMatchObject(lastLine);
  expect(exits).toEqual([code]);
});

test.each([
  ["stop", {type: "final", text: ""}],
  ["cancel", state("cancelled")],
] as const)("%s during a permission prompt never opens the microphone", async (command, lastLine) => {
  const {session, lines, events, exits} = setUp({speech: "tide"});
  const started = session.start();
  session[command]();
  await started;
  expect([lines, events, exits]).toEqual([[state("starting"), lastLine], ["prompt"], [0]]);
});

test.each<[string, SpeechScript, number, string?]>([
  ["Speech recognition is unavailable for fr-FR.", {}, 0, "fr-FR"],
  ["On-device dictation is unavailable for en-US.", {lacks: "on-device support", denied: "speech"}, 0],
  ["Privacy & Security → Speech Recognition.", {denied: "speech"}, 0],
  ["Privacy & Security → Microphone.", {denied: "microphone"}, 0],
  ["missing its macOS permission descriptions", {lacks: "usage descriptions"}, 0],
  ["Speech recognition permission was not granted.", {refused: "speech"}, 1],
  ["Microphone permission was not granted.", {refused: "microphone"}, 2],
  ["No usable microphone was found.", {lacks: "microphone"}, 2],
  ["The microphone could not start.", {lacks: "working microphone"}, 2],
])("fails with %s", async (message, script, prompts, locale) => {
  const {session, lines, events, exits} = setUp(script, locale);
  await session.start();
  expect(lines.at(-1)).toEqual({type: "error", message: expect.stringContaining(message)});
  expect([events, exits]).toEqual([Array(prompts).fill("prompt"), [1]]);
});
