import {useMemo} from "react";
import * as z from "zod/mini";
import {filteredList} from "#shared/service/lenient.ts";
import {onRoomSignal} from "#src/lib/app/windows/background-polling.ts";
import {api, apiPath} from "#src/lib/service/api.ts";
import {createStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  SESSION_REQUEST_TIMEOUT_MS,
  type SessionScope,
  useSessionPoller,
} from "../sessions/use-session-poller.ts";
import {dropSettledAnswers} from "./answer-drafts.ts";
import {
  createHostedQuestionController,
  emptyHostedQuestionsState,
  type HostedQuestionController,
  type HostedQuestionsState,
  type QuestionService,
} from "./hosted-question-controller.ts";
import {isPending, questionRequestSchema} from "./question-records.ts";

const listSchema = z.object({questions: filteredList(questionRequestSchema)});
const answeredSchema = z.object({question: questionRequestSchema});

function questionService({roomId, threadId, token}: SessionScope): QuestionService {
  const path = apiPath`/rooms/${roomId}/threads/${threadId}/questions`;
  const options = {token, timeoutMs: SESSION_REQUEST_TIMEOUT_MS};
  return {
    list: async signal => (await api(path, {...options, signal, schema: listSchema})).questions,
    async answer(id, answers) {
      const request = {...options, method: "POST", body: {answers}, schema: answeredSchema};
      return (await api(path + apiPath`/${id}/answer`, request)).question;
    },
  };
}

function createController(scope: SessionScope): HostedQuestionController {
  const controller = createHostedQuestionController(questionService(scope));
  controller.state.subscribe(() => dropSettledAnswers(scope.threadId, controller.state.get().questions));
  return controller;
}

const DISABLED: Omit<HostedQuestionController, "dispose"> = {
  state: createStore(emptyHostedQuestionsState),
  waiting: () => undefined,
  answer: async () => "rejected",
  refresh: async () => undefined,
  retry: async () => undefined,
  dismissReceipt: () => undefined,
};

/** The operations read the live state, not that of the render they came from. */
export interface HostedQuestions extends Omit<HostedQuestionController, "state" | "dispose"> {
  readonly state: HostedQuestionsState;
}

export interface HostedQuestionsOptions extends SessionScope {
  /** The session has a reply that is streaming or queued. */
  readonly active: boolean;
  /** Only a session's owner sees its questions. */
  readonly enabled: boolean;
}

/** Polls a session's questions. Call it once per session and pass the result down. */
export function useHostedQuestions({active, enabled, ...scope}: HostedQuestionsOptions): HostedQuestions {
  const controller =
    useSessionPoller(enabled ? scope : null, {
      create: createController,
      active,
      isWaiting: ({state}) => state.get().questions.some(isPending),
      wakeOn: [onRoomSignal(scope.roomId, "activity")],
    }) ?? DISABLED;
  const state = useStore(controller.state);
  return useMemo(() => ({...controller, state}), [controller, state]);
}
