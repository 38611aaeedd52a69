/*
 * Plays a review that is split over three sub-agents at once. `delegateReview` combines the
 * generators of `research`, `review` and `checkLinks` with `inParallel`, then summarizes them.
 * Each one wraps its steps in `delegate`, and the object its generator returns is the outcome: a
 * `summary` or an `error`, with counts of tools and tokens. `research` delegates once more from
 * inside its own steps.
 */
import {type Actor, delegate, inParallel, type Steps} from "../script.ts";

const MODEL = "claude-sonnet-4-5";

/**
 * The result is the `output` passed in. The query serves only as the label and the input of the
 * call.
 */
const search = ({tool}: Actor, query: string, ms: number, output: string) =>
  tool({name: "web_search", subject: query, input: {query}, ms}, () => ({output}));

const fetchPage = ({tool}: Actor, url: string, ms: number, output: string) =>
  tool({name: "webfetch", subject: url, input: {url}, ms}, () => ({output}));

/** Delegates twice itself, to two agents with the same name. */
function research(lead: Actor): Steps {
  const task = "Find two comparable products and summarize what they do well.";
  return delegate(
    lead,
    {name: "Researcher", task, model: MODEL, effort: "high"},
    async function* (actor, parentId) {
      yield* search(actor, "small team planning tools", 1300, "1. pebble.example\n2. driftwood.example");
      // Passing `parentId` on ties both Readers to the Researcher. They share a name, so the
      // nickname tells them apart, and in lower case it also forms the host, matching the search
      // results above.
      const readSite = (nickname: string, ms: number, summary: string) => {
        const url = `https://${nickname.toLowerCase()}.example/`;
        return delegate(
          actor,
          {name: "Reader", nickname, parentId, task: `Read ${url}`},
          async function* (reader) {
            yield* fetchPage(reader, url, ms, summary);
            // Scales the tokens with the duration: 1900 ms gives 5700 and 3100 ms gives 9300.
            return {summary, toolUses: 1, tokens: 3 * ms};
          },
        );
      };
      yield* inParallel(
        readSite("Pebble", 1900, "Pebble is usable without an account."),
        readSite("Driftwood", 3100, "Driftwood shows its price on the first screen."),
      );
      // One search and two Readers make three.
      return {summary: "Both let visitors try the product before signing up.", toolUses: 3, tokens: 21_400};
    },
  );
}

function review(lead: Actor): Steps {
  const task = "Read the project and look for unfinished work.";
  return delegate(lead, {name: "Code reviewer", task, model: MODEL}, async function* (actor) {
    const paths = (yield* actor.listFiles()).slice(0, 2);
    for (const path of paths) yield* actor.read(path);
    yield* actor.bash("git diff --check", 2200, {});
    // The two extra uses are the listing and the `bash` call, so two files give 4 and an empty
    // project gives 2.
    return {summary: "Nothing blocks a release.", toolUses: paths.length + 2, tokens: 8920};
  });
}

function checkLinks(lead: Actor): Steps {
  const task = "Check that the staging site responds.";
  return delegate(lead, {name: "Link checker", task, background: true}, async function* ({bash}) {
    const stderr = "curl: (6) Could not resolve host: staging.example";
    yield* bash("curl -fsS https://staging.example/", 2600, {exitCode: 6, stderr});
    // The failure is returned rather than thrown, so this generator ends normally.
    return {error: "The staging site could not be reached.", toolUses: 1, tokens: 1240};
  });
}

export async function* delegateReview(actor: Actor): Steps {
  yield* actor.say("I’ll split this review three ways and run the parts in parallel.");
  yield* inParallel(research(actor), review(actor), checkLinks(actor));
  yield* actor.say(
    "Two of the three sub-agents finished. Open **Activity** to see how their work overlapped.",
  );
  // The table is fixed text. Change it together with the summaries and the error returned above.
  yield* actor.say(
    [
      "| Sub-agent | Result |",
      "| --- | --- |",
      "| Researcher | Comparable products can be tried before signing up |",
      "| Code reviewer | Nothing blocks a release |",
      "| Link checker | Failed: the staging site could not be reached |",
    ].join("\n"),
  );
}
