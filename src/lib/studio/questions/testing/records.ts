import type {Question, QuestionRequest} from "../question-records.ts";

export const testQuestion = (overrides: Partial<Question> = {}): Question => ({
  id: "mood",
  header: "Colours",
  prompt: "Which mood?",
  multiple: false,
  allowFreeText: true,
  options: [
    {id: "warm", label: "Very warm"},
    {id: "fresh", label: "Fresh"},
  ],
  ...overrides,
});

export const testQuestionRequest = (overrides: Partial<QuestionRequest> = {}): QuestionRequest => ({
  id: "q",
  status: "pending",
  expiresAt: "2999-01-01T00:00:00Z",
  questions: [testQuestion()],
  answers: [],
  ...overrides,
});
