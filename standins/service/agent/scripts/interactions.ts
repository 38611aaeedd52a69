/** Runs that stop and wait for the user. */
import {browserHandoffs, type HandoffRequest} from "../browser-handoffs.ts";
import {type Question, questions, textOfAnswer} from "../questions.ts";
import {type Actor, quote, type Steps} from "../script.ts";

/**
 * Free text is allowed, so the answer need not be one of the labels.
 */
const MOOD: Question = {
  id: "mood",
  header: "Colours",
  prompt: "Which mood should the page have?",
  multiple: false,
  allowFreeText: true,
  options: [
    {id: "warm", label: "Warm", description: "Burgundy ink on cream"},
    {id: "fresh", label: "Fresh", description: "Sea green and white"},
  ],
};

/**
 * The only question here that accepts several options, and it takes no free text.
 */
const SECTIONS: Question = {
  id: "sections",
  header: "Sections",
  prompt: "What should the page include?",
  multiple: true,
  allowFreeText: false,
  options: [
    {id: "pricing", label: "Pricing", description: "Three plans, side by side"},
    {id: "stories", label: "Customer stories", description: "Short quotes with a photo"},
    {id: "faq", label: "Common questions"},
  ],
};

/**
 * Without options, free text is the only way to answer.
 */
const NAME: Question = {
  id: "name",
  header: "Name",
  prompt: "What is the product called?",
  multiple: false,
  allowFreeText: true,
  options: [],
};

const SHOP: HandoffRequest = {
  mode: "login",
  url: "https://shop.example/sign-in",
  reason: "I need your account to read the order history. This page is a mock-up, so make up the details.",
  proposedDomains: [
    {domain: "shop.example", idp: false},
    {domain: "accounts.example", idp: true},
  ],
};

/** Returns the text of each answer. */
async function* ask({core, run}: Actor, list: readonly Question[]): Steps<string[]> {
  yield {activity: "Waiting for your answer"};
  // The run pauses here until the answers arrive.
  const answers = await questions(core).ask(run, list);
  yield {activity: null};
  // Maps over the questions and not the answers, so the texts come back in the order of `list`.
  // Callers rely on this when they destructure the result by position.
  return list.map(question => textOfAnswer(question, answers));
}

export async function* askOneQuestion(actor: Actor): Steps {
  yield* actor.say("One decision before I start. Use the card below, or reply in the message box.");
  // `ask` returns one text per question, so the default is there for the type of an indexed
  // element.
  const [mood = ""] = yield* ask(actor, [MOOD]);
  yield* actor.say(`You chose ${quote(mood)}. I’ll keep to it.`);
}

export async function* askSeveralQuestions(actor: Actor): Steps {
  yield* actor.say("Two things to settle before I start.");
  // The order of the names must match the order of the questions in the list.
  const [sections = "", name = ""] = yield* ask(actor, [SECTIONS, NAME]);
  yield* actor.say(`The page for ${quote(name)} will include ${quote(sections)}.`);
}

export async function* requestSignIn({core, run, say, tool}: Actor): Steps {
  const browse = (url: string, output: string) =>
    tool({name: "webfetch", subject: url, input: {url}, ms: 700}, () => ({output}));
  // The same page is fetched twice. This first attempt reports a redirect to the sign-in, which
  // gives the run its reason to hand over the browser.
  yield* browse("https://shop.example/orders", `Redirected to ${SHOP.url}`);
  yield* say(
    "The order history needs a sign-in, so I’m handing you my browser. Choose **Done** when you are in.",
  );
  yield {activity: "Waiting for you to sign in"};
  // Waits until the user finishes or closes the browser. A falsy result means that it was closed.
  // An empty array is truthy and means that the user finished without saving a sign-in, so the two
  // cases must not be merged into one length check.
  const saved = await browserHandoffs(core).handOver(run, SHOP);
  yield {activity: null};
  if (!saved) return yield* say("The browser was closed, so I’ll do without the order history.");
  yield* browse("https://shop.example/orders", "Duck feed, 5 kg\nPond net\nWater lily");
  // Two saved domains are joined with "and", and an empty list selects the other sentence.
  const note =
    saved.length > 0 ? `The sign-in is saved for ${saved.join(" and ")}.` : "The sign-in was not saved.";
  yield* say(`Thank you, I found three recent orders. ${note}`);
}
