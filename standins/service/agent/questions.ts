import {isDeepStrictEqual} from "node:util";
import {z} from "zod";
import {messages} from "../conversation/messages.ts";
import {type Run, runs} from "../conversation/runs.ts";
import {threads} from "../conversation/threads.ts";
import {defineArea} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {Refusal} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";

export interface Question {
  readonly id: string;
  readonly header: string;
  readonly prompt: string;
  readonly multiple: boolean;
  readonly allowFreeText: boolean;
  readonly options: readonly {readonly id: string; readonly label: string; readonly description?: string}[];
}

const MAX_BYTES = 32_768;
const LIFE_MS = 30 * 60 * 1000;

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

interface Waiting {
  readonly run: Run;
  readonly request: QuestionRequest;
  readonly answered: PromiseWithResolvers<readonly Answer[]>;
}

/** The questions that agents put to people, and the answers that let them go on. */
export const questions = defineArea(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const transcript = messages(core);
  const encryption = requestEncryption(core);
  const agentRuns = runs(core);
  const asked: Waiting[] = [];

  core.routes.get("/rooms/:room/threads/:thread/questions", (call, id, threadId) => {
    const thread = sessions.find(projects.enter(call, id).room, threadId);
    return {
      questions: asked.filter(({run}) => run.reply.threadId === thread.id).map(({request}) => request),
    };
  });

  core.routes.post(
    "/rooms/:room/threads/:thread/questions/:question/answer",
    async (call, id, threadId, questionId) => {
      const {room, member} = projects.enter(call, id);
      sessions.findOwn(room, threadId, member.id);
      const entry = asked.find(({request}) => request.id === questionId);
      if (entry?.run.reply.threadId !== threadId) throw new Refusal(404, "This question no longer exists.");
      const {run, request, answered} = entry;
      const {answers} = await encryption.open(call, agentRuns.checkRoute(call, run), answerBody);
      if (request.status === "answered" && isDeepStrictEqual(request.answers, answers))
        return {question: request};
      if (request.status !== "pending" || Date.parse(request.expiresAt) <= core.now())
        throw new Refusal(409, "This question is no longer waiting for an answer.");
      const texts = request.questions.map(question => textOfAnswer(question, answers));
      if (answers.length !== texts.length) throw new Refusal(422, "Answer every question once.");
      Object.assign(request, {status: "answered", answers});
      const now = new Date(core.now()).toISOString();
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
      projects.changed(room);
      answered.resolve(answers);
      return {question: request};
    },
  );

  return {
    /** Puts questions to the session's owner and waits for the answers, as long as the run lives. */
    async ask(run: Run, list: readonly Question[]): Promise<readonly Answer[]> {
      const request: QuestionRequest = {
        id: core.id("question"),
        status: "pending",
        expiresAt: new Date(core.now() + LIFE_MS).toISOString(),
        questions: list,
      };
      const answered = Promise.withResolvers<readonly Answer[]>();
      asked.push({run, request, answered});
      run.stopping.signal.addEventListener("abort", () => {
        if (request.status === "pending") request.status = "cancelled";
        answered.reject(run.stopping.signal.reason);
      });
      return await answered.promise;
    },
  };
});

/** What an answer says in words; refused with 422 when it does not fit its question. */
export function textOfAnswer(question: Question, answers: readonly Answer[]): string {
  const answer = answers.find(({questionId}) => questionId === question.id);
  if (!answer) throw new Refusal(422, `Answer “${question.prompt}” too.`);
  const {optionIds, text} = answer;
  if (text !== null) {
    if (!question.allowFreeText || text.trim() === "" || optionIds.length > 0)
      throw new Refusal(422, `Choose one of the answers to “${question.prompt}”.`);
    return text.trim();
  }
  const chosen = question.options.filter(({id}) => optionIds.includes(id));
  if (chosen.length === 0 || chosen.length !== optionIds.length || (chosen.length > 1 && !question.multiple))
    throw new Refusal(422, `Choose one of the answers to “${question.prompt}”.`);
  return chosen.map(({label}) => label).join(", ");
}
