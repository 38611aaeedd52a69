import * as z from "zod/mini";
import {
  booleanOrFalse,
  id,
  lenientList,
  lenientString,
  stringOrEmpty,
  timeOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";

const questionOptionSchema = z.object({id, label: stringOrEmpty, description: lenientString});

export type QuestionOption = Readonly<z.infer<typeof questionOptionSchema>>;

const questionSchema = z.object({
  id,
  header: stringOrEmpty,
  prompt: stringOrEmpty,
  multiple: booleanOrFalse,
  allowFreeText: booleanOrFalse,
  options: lenientList(questionOptionSchema),
});
export type Question = Readonly<z.infer<typeof questionSchema>>;

/** Either options or a written answer, never both. */
const questionAnswerSchema = z.object({
  questionId: id,
  optionIds: lenientList(id),
  text: withFallback(z.nullable(z.string()), null),
});
export type QuestionAnswer = Readonly<z.infer<typeof questionAnswerSchema>>;

export const questionRequestSchema = z.object({
  id,
  /** "pending", "answered", or anything else once it is no longer waiting. */
  status: stringOrEmpty,
  expiresAt: timeOrEmpty,
  questions: lenientList(questionSchema),
  answers: lenientList(questionAnswerSchema),
});
export type QuestionRequest = Readonly<z.infer<typeof questionRequestSchema>>;

export const isPending = ({status}: QuestionRequest): boolean => status === "pending";

/** Pending, and not yet expired by the device's clock. Without an expiry time, the service decides. */
export const isAnswerable = (request: QuestionRequest, now: number = Date.now()): boolean =>
  isPending(request) && !(Date.parse(request.expiresAt) <= now);
