import type {QuestionDrafts} from "./question-answers.ts";
import {isAnswerable, type QuestionRequest} from "./question-records.ts";

/** By request id. Only in memory, because an answer can be confidential. */
const answers = new Map<string, {readonly threadId: string; readonly drafts: QuestionDrafts}>();

/** What the user has entered for a request before looking at another session or project. */
export const readAnswerDrafts = (requestId: string): QuestionDrafts =>
  answers.get(requestId)?.drafts ?? new Map();

export function keepAnswerDrafts(threadId: string, requestId: string, drafts: QuestionDrafts): void {
  answers.set(requestId, {threadId, drafts});
}

/** Drops what was entered for a session's requests that no longer wait for an answer. */
export function dropSettledAnswers(threadId: string, requests: readonly QuestionRequest[]): void {
  const waiting = new Set(requests.filter(request => isAnswerable(request)).map(({id}) => id));
  for (const [id, answer] of answers)
    if (answer.threadId === threadId && !waiting.has(id)) answers.delete(id);
}

/** Call when the account signs out. */
export const resetAnswerDrafts = (): void => answers.clear();
