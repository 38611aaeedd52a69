/*
 * Pauses a run until the thread owner answers its questions. `ask` stores a pending request next
 * to an unresolved promise and waits. The answer route validates the decrypted answers, marks the
 * request answered, adds them to the transcript as a user message, and then resolves the promise
 * so that the run goes on. Aborting the run cancels a pending request and rejects the promise. The
 * routes and `waitingRuns` read the same request objects, so a status change shows everywhere at
 * once.
 */
import {isDeepStrictEqual} from "node:util";
import {z} from "zod";
import {messages} from "../conversation/messages.ts";
import type {Run} from "../conversation/run-types.ts";
import {runs} from "../conversation/runs.ts";
import {threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";

export interface Question {
  readonly id: string;
  readonly header: string;
  readonly prompt: string;
  readonly multiple: boolean;
  /**
   * Allows a written answer in place of the options, not in addition to them.
   */
  readonly allowFreeText: boolean;
  readonly options: readonly {readonly id: string; readonly label: string; readonly description?: string}[];
}

/**
 * Limits the body as a whole, since the limit on `text` applies to each answer: five answers of
 * 8000 ASCII letters pass that one but exceed these 32,768 bytes.
 */
const MAX_BYTES = 32_768;
const TTL_MS = 30 * 60 * 1000;

const answerBody = z
  .strictObject({
    answers: z
      .array(
        z.strictObject({
          questionId: z.string(),
          optionIds: z.array(z.string()),
          text: z.string().max(8000).nullable(),
        }),
      )
      .min(1),
  })
  .refine(body => Buffer.byteLength(JSON.stringify(body)) <= MAX_BYTES);
export type Answer = z.infer<typeof answerBody>["answers"][number];

interface QuestionRequest {
  readonly id: string;
  status: "pending" | "answered" | "cancelled";
  readonly expiresAt: string;
  readonly questions: readonly Question[];
  answers?: readonly Answer[];
}

interface QuestionEntry {
  readonly run: Run;
  readonly request: QuestionRequest;
  readonly answered: PromiseWithResolvers<readonly Answer[]>;
}

/** Questions that pause a run until the user answers. */
export const questions = defineModule(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const transcript = messages(core);
  const encryption = requestEncryption(core);
  const agentRuns = runs(core);
  const entries: QuestionEntry[] = [];
  const askListeners: (() => void)[] = [];

  core.routes.get("/rooms/:room/threads/:thread/questions", (ctx, id, threadId) => {
    const thread = sessions.find(projects.authorize(ctx, id).room, threadId);
    return {
      questions: entries.filter(({run}) => run.reply.threadId === thread.id).map(({request}) => request),
    };
  });

  core.routes.post(
    "/rooms/:room/threads/:thread/questions/:question/answer",
    async (ctx, id, threadId, questionId) => {
      const {room, member} = projects.authorize(ctx, id);
      sessions.findOwn(room, threadId, member.id);
      const entry = entries.find(({request}) => request.id === questionId);
      // The optional chaining covers an unknown id too, so it gets the same 404 as a question from
      // another thread.
      if (entry?.run.reply.threadId !== threadId) throw new HttpError(404, "This question no longer exists.");
      const {run, request, answered} = entry;
      const {answers} = await encryption.decryptBody(ctx, agentRuns.checkRoute(ctx, run), answerBody);
      // Repeating a request with the same answers succeeds without adding a second message. This
      // must come before the status check, which would refuse it with 409.
      if (request.status === "answered" && isDeepStrictEqual(request.answers, answers))
        return {question: request};
      // An answer that arrives exactly at the expiry time is too late. From here to the status
      // change nothing is awaited, so two simultaneous requests cannot both be accepted.
      if (request.status !== "pending" || Date.parse(request.expiresAt) <= core.now())
        throw new HttpError(409, "This question is no longer waiting for an answer.");
      // Throws on the first missing or invalid answer, before anything has been changed.
      const texts = request.questions.map(question => textOfAnswer(question, answers));
      // Every question has found its answer by now, so a different count means a duplicate or an
      // answer to an unknown question, such as three answers to two questions.
      if (answers.length !== texts.length) throw new HttpError(422, "Answer every question once.");
      Object.assign(request, {status: "answered", answers});
      const now = new Date(core.now()).toISOString();
      // The boundary records how long the reply is at this moment, so it has to be read before the
      // run resumes and adds text.
      transcript.add(room, {
        id: core.id("message"),
        threadId,
        role: "user",
        authorId: member.id,
        authorName: member.name,
        authorImage: member.image,
        content: texts.join("\n"),
        createdAt: now,
        status: "complete",
        questionAnswer: {runId: run.id},
        runBoundary: {runId: run.id, contentOffset: run.reply.content.length},
      });
      projects.notifyChanged(room);
      answered.resolve(answers);
      return {question: request};
    },
  );

  return {
    /** The runs that are waiting for an answer. */
    waitingRuns: () => entries.filter(({request}) => request.status === "pending").map(({run}) => run),
    onAsked: (listener: () => void) => void askListeners.push(listener),

    /** Resolves with the thread owner's answers; rejects if the run is cancelled. */
    async ask(run: Run, list: readonly Question[]): Promise<readonly Answer[]> {
      const request: QuestionRequest = {
        id: core.id("question"),
        status: "pending",
        expiresAt: new Date(core.now() + TTL_MS).toISOString(),
        questions: list,
      };
      const answered = Promise.withResolvers<readonly Answer[]>();
      entries.push({run, request, answered});
      // Runs after the entry is stored, so a listener that calls `waitingRuns` already finds this
      // run.
      for (const listener of askListeners) listener();
      // If the question was answered before the abort, it keeps its status, and the rejection has
      // no effect on the settled promise.
      run.abortController.signal.addEventListener("abort", () => {
        if (request.status === "pending") request.status = "cancelled";
        answered.reject(run.abortController.signal.reason);
      });
      return await answered.promise;
    },
  };
});

/** Formats an answer as text. Throws 422 if it is not valid for the question. */
export function textOfAnswer(question: Question, answers: readonly Answer[]): string {
  const answer = answers.find(({questionId}) => questionId === question.id);
  if (!answer) throw new HttpError(422, `Answer “${question.prompt}” too.`);
  const {optionIds, text} = answer;
  if (text !== null) {
    // Written text must not be blank and must come without option ids.
    if (!question.allowFreeText || text.trim() === "" || optionIds.length > 0)
      throw new HttpError(422, `Choose one of the answers to “${question.prompt}”.`);
    return text.trim();
  }
  // Filters the question's options, so the labels follow the order of the question and not that of
  // the answer.
  const chosen = question.options.filter(({id}) => optionIds.includes(id));
  // The count comparison catches unknown and repeated ids: `["a", "a"]` finds one option for two
  // ids and is refused. Two different valid ids pass only if `multiple` is set.
  if (chosen.length === 0 || chosen.length !== optionIds.length || (chosen.length > 1 && !question.multiple))
    throw new HttpError(422, `Choose one of the answers to “${question.prompt}”.`);
  return chosen.map(({label}) => label).join(", ");
}
