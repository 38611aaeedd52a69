/*
 * Builds a thread's stored messages from the events of a main session and its sub-agents. A marker
 * message comes first, then prompts and replies alternate as the events are walked in order: a
 * prompt closes the turn before it, and other events gather in the open turn. Sub-agents are
 * attached last, once the replies they may belong to exist.
 */
import {fieldOf} from "#shared/service/fields.ts";
import type {MessageOrigin} from "#shared/service/records.ts";
import type {User} from "../accounts/accounts.ts";
import type {StoredMessage, Subagent, ToolCall} from "../conversation/messages.ts";
import type {TranscriptEvent} from "./transcript-events.ts";

const TOOL_NAMES = {codex: "Codex", "claude-code": "Claude Code"};
const TITLE_FIELDS = ["description", "command", "cmd", "file_path", "path", "pattern"];

interface ImportedAgent {
  readonly id: string;
  readonly link?: {
    readonly name?: string;
    readonly kind?: string;
    readonly launchToolUseId?: string;
    readonly parentAgentId?: string;
  };
  readonly events: readonly TranscriptEvent[];
}

export interface ImportedSession {
  readonly threadId: string;
  readonly author: User;
  readonly origin: MessageOrigin;
  readonly events: readonly TranscriptEvent[];
  readonly agents: readonly ImportedAgent[];
}

/** Pairs the tool calls with their results. */
function toolCalls(events: readonly TranscriptEvent[], agentId?: string): ToolCall[] {
  // If an id has several results, the last one wins. A call without a result still counts as
  // complete, with no output.
  const results = new Map(events.filter(event => event.kind === "result").map(result => [result.id, result]));
  return events
    .filter(event => event.kind === "call")
    .map(({id, name, input, at}) => {
      // The first filled field in the order of `TITLE_FIELDS` wins. For a tool "shell" with the
      // command ["git", "status"], the title is "shell: git status".
      const subject = TITLE_FIELDS.map(field => fieldOf(input, field)).find(Boolean);
      const result = results.get(id);
      return {
        id,
        name,
        title: subject ? `${name}: ${[subject].flat().join(" ")}` : name,
        status: result?.failed ? "error" : "complete",
        input: typeof input === "string" ? input : JSON.stringify(input),
        output: result?.output,
        startedAt: at,
        completedAt: result?.at,
        agentId,
      };
    });
}

const textsOf = (events: readonly TranscriptEvent[], kind: "prompt" | "text") =>
  events.flatMap(event => (event.kind === kind ? [event.text] : []));

/** Attaches a sub-agent to the reply that launched it, or else to the last reply that began before it. */
function attachAgent(replies: readonly StoredMessage[], {id, link, events}: ImportedAgent): void {
  // Times are compared as text, which is right for ISO times of the same format. If neither the
  // launching call nor the start time finds a reply, the first reply takes the agent.
  const startedAt = events[0]?.at;
  const reply =
    replies.find(({tools}) => tools?.some(tool => tool.id === link?.launchToolUseId)) ??
    replies.findLast(({createdAt}) => createdAt <= (startedAt ?? "")) ??
    replies[0];
  // A session without replies has no place for a sub-agent, which is then left out.
  if (!reply) return;
  const tools = toolCalls(events, id);
  const agent: Subagent = {
    id,
    parentId: link?.parentAgentId ?? null,
    name: link?.name ?? link?.kind ?? "Sub-agent",
    status: "complete",
    launchId: link?.launchToolUseId,
    task: textsOf(events, "prompt")[0],
    summary: textsOf(events, "text").at(-1),
    startedAt,
    endedAt: events.at(-1)?.at,
    toolUses: tools.length,
  };
  reply.agents = [...(reply.agents ?? []), agent];
  // The agent's calls join the reply's own, so a nested agent launched by one of them finds the
  // same reply, provided that its parent was attached earlier.
  reply.tools = [...(reply.tools ?? []), ...tools];
}

/** One message per prompt, and one reply for everything up to the next prompt. */
export function messagesOf({threadId, author, origin, events, agents}: ImportedSession): StoredMessage[] {
  const history: StoredMessage[] = [];
  let turn: TranscriptEvent[] = [];
  let model: string | undefined;

  // The id uses the message's index, so `base` must be called just before its message is pushed.
  // In thread "t1" the marker is "t1-0" and a first prompt "t1-1", and a rebuild from the same
  // events gives the same ids.
  const base = (at: string | undefined) =>
    ({
      id: `${threadId}-${history.length}`,
      threadId,
      status: "complete",
      createdAt: at ?? origin.importedAt,
    }) as const;

  function endTurn(): void {
    // Two prompts in a row leave no empty reply between them.
    if (turn.length > 0)
      history.push({
        ...base(turn[0]?.at),
        role: "assistant",
        authorId: "assistant",
        authorName: TOOL_NAMES[origin.tool],
        content: textsOf(turn, "text").join("\n\n"),
        completedAt: turn.at(-1)?.at,
        origin: {...origin, model},
        tools: toolCalls(turn),
      });
    turn = [];
  }

  // Clients hide this marker, and count on it when they decide whether earlier pages remain.
  const content = `Imported from ${TOOL_NAMES[origin.tool]}.`;
  history.push({
    ...base(events[0]?.at),
    role: "system",
    content,
    authorId: "lumora",
    authorName: "Lumora",
    origin,
  });

  for (const event of events) {
    // A model event adds nothing to the turn. It holds until the next one, and `endTurn` puts the
    // current value on the reply.
    if (event.kind === "model") model = event.model;
    else if (event.kind !== "prompt") turn.push(event);
    else {
      endTurn();
      history.push({
        ...base(event.at),
        role: "user",
        content: event.text,
        authorId: author.id,
        authorName: author.name,
        origin,
      });
    }
  }
  // The last turn has no following prompt to close it.
  endTurn();

  const replies = history.filter(({role}) => role === "assistant");
  for (const agent of agents) attachAgent(replies, agent);
  return history;
}
