import {expect, test, vi} from "vitest";
import {page, userEvent} from "vitest/browser";
import {testQuestion, testQuestionRequest} from "#src/lib/studio/questions/testing/records.ts";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {testMessage, testModel, testSessionMessage, testUserMessage} from "#src/testing/records.ts";
import {renderInStudio} from "../testing/render-in-studio.tsx";
import {Composer} from "./composer.tsx";

const QUESTIONS = "GET /rooms/r/threads/t/questions";
const ANSWER = "POST /rooms/r/threads/t/questions/q/answer";
const HANDOFFS = "GET /rooms/r/threads/t/browser-handoffs";
const SEND = "POST /rooms/r/messages";
const FRAME = {seq: 1, jpeg: "", width: 1280, height: 800, url: "https://shop.example/"};

const field = page.getByRole("textbox", {name: "Ask your model to build"});
const control = (name: string) => page.getByLabelText(name).or(page.getByRole("button", {name, exact: true}));

/** Shows a composer below a question, a handoff and a message from another session, during a live reply. */
async function renderEverything() {
  const request = testQuestionRequest({questions: [testQuestion({options: []})]});
  const routes: FakeRoutes = {
    [QUESTIONS]: {questions: [request]},
    [HANDOFFS]: {handoffs: [{id: "h", status: "live", mode: "login", loginSite: "shop.example"}]},
    [`${HANDOFFS}/h/frame`]: FRAME,
    [SEND]: () => testUserMessage(),
  };
  const requests = fakeService(routes);
  const {connection} = await renderInStudio(<Composer transcriptEmpty={false} />, {
    room: {
      models: [testModel()],
      messages: [testUserMessage(), testMessage({modelId: "acme/one"})],
      activeRuns: [{messageId: "m", threadId: "t", steeringSupported: false}],
      sessionMessages: [testSessionMessage()],
    },
  });
  return {
    routes,
    requests,
    request,
    /** Everything above the composer ends, as when another member stops the run. */
    endRun(): void {
      routes[QUESTIONS] = {questions: []};
      routes[HANDOFFS] = {handoffs: []};
      connection.setRoom(room => ({...room, activeRuns: [], sessionMessages: []}));
      window.dispatchEvent(new Event("focus"));
    },
  };
}

test.each(["Type into page", "Your answer", "Accept", "Stop response from One"])(
  "when “%s” vanishes by itself, what the user types next reaches no other field",
  async name => {
    const {requests, endRun} = await renderEverything();
    await field.fill("Half a thought");
    await expect.element(control(name)).toBeEnabled();
    control(name).element().focus();
    endRun();
    await expect.element(control(name)).not.toBeInTheDocument();
    await new Promise(requestAnimationFrame);
    await userEvent.keyboard("hunter2{Enter}");
    await expect.element(field).toHaveValue("Half a thought");
    expect(requests).not.toContain(SEND);

    // The keyboard is still near by.
    await userEvent.keyboard("{Tab}");
    expect(document.activeElement?.closest(".composer-area")).not.toBeNull();
  },
);

test("a failed question poll keeps the answer that is being typed, and a failed send stays in view", async () => {
  const {routes} = await renderEverything();
  await userEvent.type(control("Your answer"), "Fr");
  await expect.element(control("Send answer")).toBeEnabled();
  routes[QUESTIONS] = 500;
  window.dispatchEvent(new Event("focus"));
  await expect.element(control("Send answer")).toBeDisabled();
  await userEvent.keyboard("esh");
  await expect.element(control("Your answer")).toHaveValue("Fresh");

  routes[SEND] = 402;
  await userEvent.type(field, "Hello{Enter}");
  await expect.element(page.getByText("Request failed (402). Try again.")).toBeInViewport({ratio: 1});
});

test("a late confirmation of an answer does not take the focus from another field", async () => {
  const {routes, request} = await renderEverything();
  const response = Promise.withResolvers();
  const answer = vi.fn(() => response.promise);
  routes[ANSWER] = answer;
  await expect.element(control("Your answer")).toBeVisible();
  await userEvent.type(field, "Fresh{Enter}");
  await expect.poll(() => answer.mock.calls.length).toBe(1);
  await control("Type into page").click();
  routes[QUESTIONS] = {questions: []};
  const answers = [{questionId: "mood", optionIds: [], text: "Fresh"}];
  response.resolve({question: {...request, status: "answered", answers}});
  await expect.element(control("Your answer")).not.toBeInTheDocument();
  await new Promise(requestAnimationFrame);
  await expect.element(control("Type into page")).toHaveFocus();
});
