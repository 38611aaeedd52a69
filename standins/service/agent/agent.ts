import type {ToolCall} from "../conversation/messages.ts";
import type {Agent, Run, RunStep} from "../conversation/run-types.ts";
import {sessionMessages} from "../conversation/session-messages.ts";
import type {Core} from "../core.ts";
import {rooms} from "../projects/rooms.ts";
import {collaboration} from "../workspace/collaboration.ts";
import {conflicts} from "../workspace/conflicts.ts";
import {browserHandoffs, type HandoffRequest} from "./browser-handoffs.ts";
import {type Question, questions, textOfAnswer} from "./questions.ts";

const FILE_NAME = /\b[\w-]+(?:\/[\w-]+)*\.(?:html|css|js|md)\b/;

const COLOR: Question = {
  id: "color",
  header: "Colours",
  prompt: "Which mood should it have?",
  multiple: false,
  allowFreeText: true,
  options: [
    {id: "warm", label: "Warm", description: "Burgundy ink on cream"},
    {id: "fresh", label: "Fresh", description: "Sea green and white"},
  ],
};

const SHOP: HandoffRequest = {
  mode: "login",
  url: "https://shop.example/sign-in",
  reason: "The shop wants to know who we are.",
  proposedDomains: [
    {domain: "shop.example", idp: false},
    {domain: "accounts.example", idp: true},
  ],
};

/**
 * A deterministic agent that replaces the model: it lists the project's files, writes any file named in the
 * prompt, and replies. README.md lists the keywords that trigger more.
 */
export function createAgent(core: Core): Agent {
  const projects = rooms(core);
  const documents = collaboration(core);
  const prompts = questions(core);
  const context = sessionMessages(core);
  const browsers = browserHandoffs(core);

  return async function* respond(run: Run) {
    const request = run.prompt.content;
    const wants = (word: string) => request.toLowerCase().includes(word);
    const tools = createToolCalls(core);

    yield {stage: "agent-starting"};
    yield {stage: "model-thinking"};
    yield {activity: "Looking at the project"};
    const files = Object.keys(await documents.readFiles(run.room)).toSorted();
    yield* tools.use("glob", "glob: **/*", async () => files.join("\n") || "No files yet.");
    yield* write(`You wrote: “${shorten(request)}”. `);
    yield* write(
      files.length === 0
        ? "The project has no files yet."
        : `The project has ${files.length} shared file${files.length === 1 ? "" : "s"}.`,
    );
    for (const {content} of context.deliver(run.room, run.reply.threadId))
      yield* write(`\n\nAnother session chunks me: “${shorten(content)}”.`);
    if (wants("fail")) throw new Error("The message asked for a failure.");

    if (wants("ask me")) {
      yield {activity: "Waiting for your answer"};
      const answers = await prompts.ask(run, [COLOR]);
      yield* write(`\n\nYou chose **${textOfAnswer(COLOR, answers)}**; I will keep to it.`);
    }
    if (wants("sign in")) {
      yield {activity: "Waiting for you to sign in"};
      const sites = await browsers.handOver(run, SHOP);
      yield* write(sites ? "\n\nThank you, I am in." : "\n\nThen I will do without the shop.");
    }
    if (wants("delegate")) yield* delegate(core, tools);

    const file = FILE_NAME.exec(request)?.[0];
    if (file) {
      yield* tools.use("write", `write: ${file}`, async () => {
        const contents = contentsFor(file, request);
        if (wants("conflict"))
          await conflicts(core).report(run.room, run.prompt.authorName ?? "", file, contents);
        else await documents.writeFile(run.room, file, contents);
        return `Wrote ${file}`;
      });
      yield* write(`\n\nI wrote \`${file}\`; everyone in the project can edit it now.`);
    }
    if (wants("long"))
      for (let part = 1; part <= 12; part += 1) {
        yield* write(`\n\n## Part ${part}\n\n${"Small steps, checked one by one, go further. ".repeat(8)}`);
        yield* acknowledgeSteering(run);
      }

    yield* acknowledgeSteering(run);
    yield {activity: null};
    yield* write("\n\nWhat would you like to do next?");
    yield* acknowledgeSteering(run);
    yield {stage: null};
  };

  async function* acknowledgeSteering(run: Run): AsyncGenerator<RunStep, void> {
    for (let steer = run.steers.shift(); steer; steer = run.steers.shift()) {
      steer.steering = {runId: run.id, deliveredAt: new Date(core.now()).toISOString()};
      projects.notifyChanged(run.room);
      yield* write(`\n\nUnderstood: “${shorten(steer.content)}”.`);
    }
  }
}

async function* delegate(
  core: Core,
  tools: ReturnType<typeof createToolCalls>,
): AsyncGenerator<RunStep, void> {
  const agent = {id: core.id("agent"), parentId: null, name: "Researcher", task: "Look for similar projects"};
  yield {agent: {...agent, status: "running"}};
  yield* tools.use("web_search", "web_search: small friendly web pages", async () => "3 results", agent.id);
  yield {agent: {...agent, status: "complete"}};
}

/** Streams text a few words at a time, like a model. */
function* write(text: string): Generator<RunStep, void> {
  for (const [piece] of text.matchAll(/(?:\s*\S+){1,3}\s*/g)) yield {text: piece};
}

function createToolCalls(core: Core) {
  const time = () => new Date(core.now()).toISOString();
  return {
    async *use(
      name: string,
      title: string,
      work: () => Promise<string>,
      agentId?: string,
    ): AsyncGenerator<RunStep, void> {
      const call: ToolCall = {
        id: core.id("tool"),
        name,
        title,
        status: "running",
        startedAt: time(),
        agentId,
      };
      yield {tool: call};
      const output = await work();
      yield {tool: {...call, status: "complete", completedAt: time(), output}};
    },
  };
}

function shorten(text: string): string {
  const line = text.replaceAll(/\s+/g, " ").trim();
  return line.length <= 80 ? line : `${line.slice(0, 79).trimEnd()}…`;
}

function contentsFor(file: string, request: string): string {
  const text = shorten(request).replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  if (file.endsWith(".html"))
    return `<!doctype html>\n<meta charset="utf-8">\n<title>${text}</title>\n<main>\n  <h1>Hello from Lumora</h1>\n  <p>${text}</p>\n</main>\n`;
  if (file.endsWith(".css")) return "main {\n  font-family: system-ui, sans-serif;\n  color: #400000;\n}\n";
  if (file.endsWith(".js")) return 'document.querySelector("h1")?.classList.add("ready");\n';
  return `# ${shorten(request)}\n`;
}
