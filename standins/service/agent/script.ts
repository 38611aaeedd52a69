import {setTimeout as sleep} from "node:timers/promises";
import type {Subagent, ToolCall} from "../conversation/messages.ts";
import type {Run, RunStep} from "../conversation/run-types.ts";
import type {Core} from "../core.ts";
import {rooms} from "../projects/rooms.ts";
import {collaboration} from "../workspace/collaboration.ts";
import {repositories} from "../workspace/repositories.ts";

export type Steps<Result = void> = AsyncGenerator<RunStep, Result>;

/** Plays one command. `argument` is the rest of the message. */
export type Script = (actor: Actor, argument: string) => Steps;

export type Actor = ReturnType<typeof createActor>;

type ToolResult = Pick<ToolCall, "output" | "stderr" | "exitCode">;

interface ToolUse {
  readonly name: string;
  /** The file, pattern or command that the title names. */
  readonly subject: string;
  /** A command line, or the tool's arguments. */
  readonly input: string | object;
  /** How long the call takes at pace 1. */
  readonly ms: number;
}

/** What a script can do within one run. With an `agentId`, tool calls are attributed to that sub-agent. */
export function createActor(core: Core, run: Run, agentId?: string) {
  const documents = collaboration(core);
  const time = () => new Date(core.now()).toISOString();
  const readFiles = () => repositories(core).readTexts(run.room);

  async function pause(ms: number): Promise<void> {
    const {signal} = run.abortController;
    signal.throwIfAborted();
    if (core.settings.agentPace > 0) await sleep(ms * core.settings.agentPace, undefined, {signal});
  }

  /** Streams a few words at a time, like a model. */
  function* paragraph(markdown: string, wordsPerChunk = 3): Generator<RunStep> {
    const text = run.reply.content === "" ? markdown : `\n\n${markdown}`;
    for (const [chunk] of text.matchAll(new RegExp(`(?:\\s*\\S+){1,${wordsPerChunk}}`, "g")))
      yield {text: chunk};
  }

  async function* acknowledgeSteering(): Steps {
    for (let steer = run.steers.shift(); steer; steer = run.steers.shift()) {
      steer.steering = {runId: run.id, deliveredAt: time()};
      rooms(core).notifyChanged(run.room);
      yield* paragraph(`Understood: ${quote(steer.content)}.`);
    }
  }

  /** A non-zero exit code fails the call. */
  async function* tool(use: ToolUse, work: () => ToolResult | Promise<ToolResult>): Steps {
    const call: ToolCall = {
      id: core.id("tool"),
      name: use.name,
      title: `${use.name}: ${use.subject}`,
      input: typeof use.input === "string" ? use.input : JSON.stringify(use.input, null, 2),
      status: "running",
      startedAt: time(),
      agentId,
    };
    yield {tool: call};
    await pause(use.ms);
    const result = await work();
    yield {tool: {...call, ...result, status: result.exitCode ? "error" : "complete", completedAt: time()}};
  }

  return {
    core,
    run,
    time,
    pause,
    tool,
    acknowledgeSteering,

    /** Adds a paragraph to the reply. Steering is acknowledged between paragraphs. */
    async *say(markdown: string, wordsPerChunk?: number): Steps {
      yield* acknowledgeSteering();
      yield* paragraph(markdown, wordsPerChunk);
    },

    async *listFiles(): Steps<string[]> {
      const paths = Object.keys(await readFiles()).toSorted();
      const use = {name: "glob", subject: "**/*", input: {pattern: "**/*"}, ms: 200};
      yield* tool(use, () => ({output: paths.join("\n") || "No files yet."}));
      return paths;
    },

    read: (path: string) =>
      tool({name: "read", subject: path, input: {path}, ms: 250}, async () => ({
        output: (await readFiles())[path],
      })),

    write: (path: string, content: string) =>
      tool({name: "write", subject: path, input: {path, content}, ms: 300 + content.length / 4}, async () => {
        await documents.writeFile(run.room, path, content);
        return {output: `Wrote ${content.trimEnd().split("\n").length} lines to ${path}`};
      }),

    edit: (path: string, oldText: string, newText: string) =>
      tool({name: "edit", subject: path, input: {path, oldText, newText}, ms: 500}, async () => {
        const {[path]: content = ""} = await readFiles();
        if (!content.includes(oldText)) return {exitCode: 1, stderr: `The text was not found in ${path}.`};
        await documents.writeFile(
          run.room,
          path,
          content.replace(oldText, () => newText),
        );
        return {output: `- ${oldText}\n+ ${newText}`};
      }),

    /** Reports the given result; nothing is executed. */
    bash: (command: string, ms: number, result: ToolResult) =>
      tool({name: "bash", subject: command, input: command, ms}, () => ({exitCode: 0, ...result})),
  };
}

/** Scripts only write shared files, which a project with a repository does not show. */
export const withSharedFiles =
  (script: Script): Script =>
  (actor, argument) =>
    repositories(actor.core).of(actor.run.room)
      ? actor.say(
          "This project has a repository, which a scripted agent can read but not change. " +
            "Create a new project and send that there.",
        )
      : script(actor, argument);

type Assignment = Pick<Subagent, "name" | "task" | "nickname" | "model" | "effort" | "background">;
type Outcome = Pick<Subagent, "summary" | "error" | "toolUses" | "tokens">;

/** Runs `work` as a sub-agent, which fails if its outcome has an `error`. */
export async function* delegate(
  {core, run, time}: Actor,
  assignment: Assignment & {readonly parentId?: string},
  work: (actor: Actor, id: string) => Steps<Outcome>,
): Steps {
  const agent = {id: core.id("agent"), parentId: null, ...assignment, startedAt: time()};
  yield {agent: {...agent, status: "running"}};
  const outcome = yield* work(createActor(core, run, agent.id), agent.id);
  yield {agent: {...agent, ...outcome, status: outcome.error ? "error" : "complete", endedAt: time()}};
}

/** Runs the branches concurrently and yields their steps as they arrive. */
export async function* inParallel(...branches: Steps[]): Steps {
  const advance = (branch: Steps) => branch.next().then(result => ({branch, result}));
  const waiting = new Map(branches.map(branch => [branch, advance(branch)]));
  while (waiting.size > 0) {
    const {branch, result} = await Promise.race(waiting.values());
    waiting.delete(branch);
    if (result.done) continue;
    yield result.value;
    waiting.set(branch, advance(branch));
  }
}

/** A short quotation of user text, with its Markdown escaped. */
export function quote(text: string): string {
  const characters = [...text.replaceAll(/\s+/g, " ").trim()];
  const line =
    characters.length <= 80 ? characters.join("") : `${characters.slice(0, 79).join("").trimEnd()}…`;
  return `“${line.replaceAll(/[\\`*_[\]<>|~]/g, "\\$&")}”`;
}
