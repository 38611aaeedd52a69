import {errorStatus, errorText} from "#src/lib/service/api.ts";
import {keepEqualEntries} from "#src/lib/state/equal-entries.ts";
import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {isSameAnswers} from "./question-answers.ts";
import {isAnswerable, type QuestionAnswer, type QuestionRequest} from "./question-records.ts";

export const NO_LONGER_WAITING = "This question is no longer waiting for an answer.";
const ANSWERED_ELSEWHERE = "This question was already answered elsewhere.";
const NOT_CONFIRMED = "The answer has not been confirmed. Retry sending it.";
const CHECKING = "Checking whether your answer was received…";
const LIST_FAILED = "Could not refresh agent questions. Reconnecting…";
const REFUSED = "Check your answers and try again.";

/** An answer that is in flight, or whose outcome is unknown. */
export interface QuestionReply {
  readonly id: string;
  readonly state: "sending" | "checking" | "retry";
  readonly error: string;
}

export interface HostedQuestionsState {
  readonly questions: readonly QuestionRequest[];
  /** The list is current. */
  readonly ready: boolean;
  readonly error: string;
  readonly reply: QuestionReply | null;
  /** Why the user's answer was not the one recorded. */
  readonly receipt: string;
}

export const emptyHostedQuestionsState: HostedQuestionsState = {
  questions: [],
  ready: false,
  error: "",
  reply: null,
  receipt: "",
};

/** "uncertain": sent but not confirmed; the answer is kept for `retry`. */
export type AnswerOutcome = "answered" | "rejected" | "uncertain";

export interface QuestionService {
  readonly list: (signal: AbortSignal) => Promise<readonly QuestionRequest[]>;
  readonly answer: (requestId: string, answers: readonly QuestionAnswer[]) => Promise<QuestionRequest>;
}

export interface HostedQuestionController {
  readonly state: ReadableStore<HostedQuestionsState>;
  readonly refresh: () => Promise<void>;
  /** The request that a chat message may answer. */
  readonly waiting: () => QuestionRequest | undefined;
  readonly answer: (requestId: string, answers: readonly QuestionAnswer[]) => Promise<AnswerOutcome>;
  /** Resends an unconfirmed answer; refreshes when there is none. */
  readonly retry: () => Promise<void>;
  readonly dismissReceipt: () => void;
  /** An answer in flight still settles, because the user may switch sessions right after sending it. */
  readonly dispose: () => void;
}

interface PendingAnswer {
  readonly id: string;
  readonly answers: readonly QuestionAnswer[];
  isRecorded: boolean;
}

/** One session's questions. An answer counts only once the service shows that it recorded exactly that answer. */
export function createHostedQuestionController(service: QuestionService): HostedQuestionController {
  const state = createStore(emptyHostedQuestionsState);
  const lifetime = new AbortController();
  let listing: AbortController | undefined;
  let pending: PendingAnswer | undefined;

  /** Resolves the pending answer against the service's view of the requests. */
  function settle(questions: readonly QuestionRequest[]): Partial<HostedQuestionsState> {
    if (!pending) return {};
    const sent = pending;
    const request = questions.find(({id}) => id === sent.id);
    if (request && isAnswerable(request)) return {reply: {id: sent.id, state: "retry", error: NOT_CONFIRMED}};
    pending = undefined;
    if (request?.status !== "answered") return {reply: null, receipt: NO_LONGER_WAITING};
    sent.isRecorded = isSameAnswers(sent.answers, request.answers);
    return {reply: null, receipt: sent.isRecorded ? "" : ANSWERED_ELSEWHERE};
  }

  async function refresh(): Promise<void> {
    if (lifetime.signal.aborted || listing || state.get().reply?.state === "sending") return;
    const request = new AbortController();
    listing = request;
    try {
      const listed = await service.list(request.signal);
      if (request.signal.aborted) return;
      // An unchanged list keeps its identity, so that polling re-renders nothing.
      const questions = keepEqualEntries(state.get().questions, listed);
      state.patch({questions, ready: true, error: "", ...settle(questions)});
    } catch {
      if (!request.signal.aborted) state.patch({ready: false, error: LIST_FAILED});
    } finally {
      if (listing === request) listing = undefined;
    }
  }

  function abortListing(): void {
    listing?.abort();
    listing = undefined;
  }

  async function send({id, answers}: PendingAnswer): Promise<void> {
    // A list requested before the answer would report it as still pending.
    abortListing();
    state.patch({reply: {id, state: "sending", error: ""}, receipt: ""});
    try {
      const updated = await service.answer(id, answers);
      const questions = state.get().questions.map(request => (request.id === id ? updated : request));
      state.patch({questions, ...settle(questions)});
    } catch (error) {
      const status = errorStatus(error);
      if (status === 400 || status === 422) {
        pending = undefined;
        state.patch({reply: null, error: errorText(error, REFUSED)});
        return;
      }
      state.patch({ready: false, reply: {id, state: "checking", error: CHECKING}});
      await refresh();
    }
  }

  const answerable = () => {
    const {ready, questions} = state.get();
    return ready && !pending && !lifetime.signal.aborted ? questions.filter(q => isAnswerable(q)) : [];
  };

  return {
    state,
    refresh,
    waiting: () => answerable()[0],
    async answer(id, answers) {
      if (!answerable().some(request => request.id === id)) return pending ? "uncertain" : "rejected";
      const attempt: PendingAnswer = {id, answers: structuredClone(answers), isRecorded: false};
      pending = attempt;
      await send(attempt);
      if (pending === attempt) return "uncertain";
      return attempt.isRecorded ? "answered" : "rejected";
    },
    async retry() {
      const {ready, reply} = state.get();
      await (pending && ready && reply?.state === "retry" && !lifetime.signal.aborted
        ? send(pending)
        : refresh());
    },
    dismissReceipt: () => state.patch({receipt: ""}),
    dispose() {
      lifetime.abort();
      abortListing();
    },
  };
}
