import type {QuestionDrafts} from "./question-answers.ts";
import {isAnswerable, type QuestionRequest} from "./question-records.ts";

/** By session and request. Only in memory, because an answer can be confidential. */
const answers = new Map<string, QuestionDrafts>();

const keyOf = (threadId: string, requestId: string): string => JSON.stringify([threadId, requestId]);

/** What the user has entered for a request before looking at another session or project. */
export const readAnswerDrafts = (threadId: string, requestId: string): QuestionDrafts =>
  answers.get(keyOf(threadId, requestId)) ?? new Map();

export function keepAnswerDrafts(threadId: string, requestId: string, drafts: QuestionDrafts): void {
  answers.set(keyOf(threadId, requestId), drafts);
}

/** Drops what was entered for requests that no longer wait for an answer. One that is not listed may come back. */
export function dropSettledAnswers(threadId: string, requests: readonly QuestionRequest[]): void {
  for (const request of requests) if (!isAnswerable(request)) answers.delete(keyOf(threadId, request.id));
}

/** Call when the account signs out. */
export const resetAnswerDrafts = (): void => answers.clear();
