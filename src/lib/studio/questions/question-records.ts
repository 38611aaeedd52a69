import * as z from "zod/mini";
import {
  booleanOrFalse,
  lenientList,
  lenientString,
  nonEmptyString,
  stringOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";

const questionOptionSchema = z.object({id: z.string(), label: stringOrEmpty, description: lenientString});

export type QuestionOption = Readonly<z.infer<typeof questionOptionSchema>>;

const questionSchema = z.object({
  id: z.string(),
  header: stringOrEmpty,
  prompt: stringOrEmpty,
  multiple: booleanOrFalse,
  allowFreeText: booleanOrFalse,
  options: lenientList(questionOptionSchema),
});
export type Question = Readonly<z.infer<typeof questionSchema>>;

/** Either options or a written answer, never both. */
const questionAnswerSchema = z.object({
  questionId: z.string(),
  optionIds: lenientList(z.string()),
  text: withFallback(z.nullable(z.string()), null),
});
export type QuestionAnswer = Readonly<z.infer<typeof questionAnswerSchema>>;

export const questionRequestSchema = z.object({
  id: nonEmptyString,
  /** "pending", "answered", or anything else once it is no longer waiting. */
  status: stringOrEmpty,
  expiresAt: stringOrEmpty,
  questions: lenientList(questionSchema),
  answers: lenientList(questionAnswerSchema),
});
export type QuestionRequest = Readonly<z.infer<typeof questionRequestSchema>>;

export const isPending = ({status}: QuestionRequest): boolean => status === "pending";

/** Pending, and not yet expired by the device's clock. */
export const isAnswerable = (request: QuestionRequest, now: number = Date.now()): boolean =>
  isPending(request) && Date.parse(request.expiresAt) > now;
