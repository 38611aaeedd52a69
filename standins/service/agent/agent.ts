/*
 * Plays one agent run as a stream of steps, without calling a model. The returned generator
 * reports its stages, repeats the context that other sessions sent, then hands control to the
 * script that `findCommand` picks for the prompt, or lists the commands if none matches. Steps
 * from scripts and actor methods pass straight through `yield*`, so their order here is the order
 * in which the consumer sees them.
 */
import type {Agent} from "../conversation/run-types.ts";
import {sessionMessages} from "../conversation/session-messages.ts";
import type {Core} from "../core.ts";
import {COMMANDS, findCommand} from "./commands.ts";
import {type Actor, createActor, quote, type Steps} from "./script.ts";

/** A deterministic agent that replaces the model. It plays the commands in `commands.ts`. */
export function createAgent(core: Core): Agent {
  const context = sessionMessages(core);

  return async function* respond(run) {
    const actor = createActor(core, run);
    yield {stage: "agent-starting"};
    await actor.pause(300);
    yield {stage: "model-thinking"};
    await actor.pause(500);
    for (const {content} of context.deliver(run.room, run.reply.threadId))
      yield* actor.say(`Another session sent this context: ${quote(content)}.`);

    const found = findCommand(run.prompt.content);
    yield* found ? found.command.script(actor, found.argument) : listCommands(actor);

    // Clears the activity and stage that were reported earlier, so neither outlasts the script.
    yield {activity: null};
    yield {stage: null};
    // Last, so that no steering message that the run accepted goes unread.
    yield* actor.acknowledgeSteering();
  };
}

async function* listCommands({run, say, listFiles}: Actor): Steps {
  const {content, attachments = []} = run.prompt;
  yield {activity: "Looking at the project"};
  yield* listFiles();
  yield {activity: null};
  // A message can consist of attachments alone, and quoting its blank text would make no sense.
  if (content.trim()) yield* say(`You wrote: ${quote(content)}.`);
  if (attachments.length > 0)
    yield* say(`You attached ${attachments.map(({name}) => quote(name)).join(", ")}.`);
  yield* say(
    "I am a scripted agent that stands in for a real model, so I can’t act on that. " +
      "Send one of these commands to see what a run can do:",
  );
  const rows = COMMANDS.map(({name, description}) => `| \`${name}\` | ${description} |`);
  // Eight words per chunk instead of the default three, so the long table takes fewer steps.
  yield* say(["| Command | What it does |", "| --- | --- |", ...rows].join("\n"), 8);
}
