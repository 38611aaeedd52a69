/*
 * Exercises the switch, the settings row, the chip and the card in a browser page against a fake
 * service. A test installs its routes first and then renders, usually with `Composer`, which
 * publishes the scope the card needs and carries out the actions the card requests. Controls
 * therefore meet through the same shared stores as in the app. Those stores outlive a single test,
 * so tests use fresh account ids and clean up timers and running checks.
 */
import {useState} from "react";
import {beforeEach, describe, expect, onTestFinished, test, vi} from "vitest";
import {page, userEvent} from "vitest/browser";
import type {Message} from "#shared/service/records.ts";
import {
  applyDecisionActivity,
  COMPLETION_MARK_LIMIT,
  COMPLETION_MARK_MS,
} from "#src/lib/models/decisions/completion-checks.ts";
import {requestCompose, useDecisionActions} from "#src/lib/models/decisions/composer-actions.ts";
import {usePublishDecisionScope} from "#src/lib/models/routing/decision-scope.ts";
import {useModelChoice} from "#src/lib/models/routing/model-choice.ts";
import {useSmartRouting} from "#src/lib/models/routing/use-smart-routing.ts";
import {
  CATALOG,
  ENFORCED_FOCUS,
  OPUS,
  receiptResponse,
  SONNET,
  statusResponse,
} from "#src/lib/models/testing/fixtures.ts";
import {type FakeRoutes, fakeService} from "#src/testing/fake-service.ts";
import {testMessage} from "#src/testing/records.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {GuardedDecisionChip} from "./decision-chip.tsx";
import {SmartRoutingSetting} from "./smart-routing-setting.tsx";
import {DecidingLabel, SmartRoutingToggle} from "./smart-routing-toggle.tsx";

const STATUS = "GET /decisions/status";
const SAVE = "POST /decisions/preference";
const RECEIPTS = "GET /rooms/r/messages/reply/decisions";

/**
 * A string has to match the whole accessible name. Tests use a regular expression where the name
 * goes on with variable text, as in a chip's label and tooltip.
 */
const button = (name: string | RegExp) => page.getByRole("button", {name, exact: true});

// The status cache lives as long as the page, so every test uses its own account and token.
let accountId = "";
beforeEach(() => {
  accountId = crypto.randomUUID();
});

/** The routing state of a composer, with its outputs as text. */
function Composer() {
  // The same id serves as account and as token, so one fresh value separates both from earlier
  // tests.
  const smart = useSmartRouting(accountId, accountId);
  const {chooseAuto} = useModelChoice(smart, accountId);
  // The two trailing spaces matter: the last test expects them to be gone once text is appended.
  const [draft, changeDraft] = useState("Fix it  ");
  const [pinned, setPinned] = useState("");
  // The room `r` must agree with the path in `RECEIPTS`, or the card would ask for a route that is
  // not faked.
  usePublishDecisionScope("r", accountId, "opencode", {accountId, modelId: SONNET.id, autoModel: false});
  // Both setters write to `pinned`, so the state shows whichever value was pinned last, be it a
  // model or an effort.
  useDecisionActions({setModel: setPinned, setEffort: setPinned, changeDraft, currentDraft: () => draft});
  return (
    <>
      <SmartRoutingToggle smart={smart} />
      <DecidingLabel />
      <button type="button" onClick={chooseAuto}>
        Auto
      </button>
      <pre data-testid="state">{JSON.stringify({on: smart.on, draft, pinned})}</pre>
    </>
  );
}

const composerState = () => JSON.parse(page.getByTestId("state").element().textContent);

function fakeTimers() {
  // Replaces only timers and the date. Promises and animation frames stay real, so rendering can
  // go on while the clock stands still.
  vi.useFakeTimers({toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"]});
  // Registered here and not at the end of a test, so that real timers return even when an
  // assertion fails.
  onTestFinished(() => void vi.useRealTimers());
}

describe("switch", () => {
  const toggle = page.getByRole("switch", {name: "Maro"});

  test("switching off applies at once and is undone when the save fails", async () => {
    // Held open so that the state between the click and the service's answer can be observed.
    const save = Promise.withResolvers<number>();
    fakeService({[STATUS]: statusResponse(), [SAVE]: () => save.promise});
    await renderSignedIn(<Composer />);
    await toggle.click();
    await expect.poll(composerState).toMatchObject({on: false});
    // While the save is pending, `on` is already false but the label still shows the old value.
    // Switching off takes effect before it is confirmed.
    await expect.element(toggle).toHaveTextContent("Maro on");

    save.resolve(500);
    await expect.element(page.getByRole("alert")).toHaveTextContent("Couldn’t save");
    expect(composerState().on).toBe(true);
    // Holds because the switch uses `aria-disabled` during a save; a truly disabled button would
    // lose the focus.
    await expect.element(toggle).toHaveFocus();
  });

  test("choosing Auto switches the router on, and says so when that fails", async () => {
    // Kept in a variable because the save route is replaced below, between the two attempts.
    const routes: FakeRoutes = {[STATUS]: statusResponse({userSetting: "off"}), [SAVE]: 500};
    fakeService(routes);
    await renderSignedIn(<Composer />);
    await expect.element(toggle).toHaveTextContent("Maro off");
    await button("Auto").click();
    // This title belongs to `DecidingLabel`, which reports only failed saves that came from the
    // model menu.
    await expect.element(page.getByTitle(/Your Auto model choice was not saved/)).toBeVisible();

    routes[SAVE] = {};
    await button("Auto").click();
    await expect.element(toggle).toHaveTextContent("Maro on");
    // The successful retry must also clear the earlier error, in the switch as well as in the
    // label.
    expect(page.getByRole("alert").elements()).toEqual([]);
  });

  test("the last known setting applies until the status has loaded", async () => {
    // Written before rendering. The key has to equal the one the app builds from the account id,
    // or the setting would not be found.
    localStorage.setItem(`lumora:smart-routing:v1:["${accountId}"]`, "off");
    // Never settles, so the status stays unloaded for the whole test.
    fakeService({[STATUS]: () => new Promise(() => undefined)});
    await renderSignedIn(<Composer />);
    expect(composerState().on).toBe(false);
  });

  test("the status refreshes every minute, unless the page is hidden", async () => {
    // Comes before rendering so that the refresh timer is created on the fake clock.
    fakeTimers();
    const requests = fakeService({[STATUS]: statusResponse()});
    await renderSignedIn(<Composer />);
    await expect.element(toggle).toBeVisible();
    const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
    await vi.advanceTimersByTimeAsync(60_000);
    // The one request is the initial load; the hidden minute added none. The next, visible minute
    // brings the count to 2.
    expect(requests).toHaveLength(1);
    visibility.mockRestore();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(requests).toHaveLength(2);
  });

  test("the settings row describes the composer's model and shares the switch", async () => {
    fakeService({[STATUS]: statusResponse({selectedFocus: ENFORCED_FOCUS}), [SAVE]: {}});
    await renderSignedIn(
      <>
        <Composer />
        <SmartRoutingSetting accountId={accountId} />
      </>,
    );
    const checkbox = page.getByRole("checkbox", {name: "Maro"});
    await expect
      .element(checkbox)
      .toHaveAccessibleDescription(/^Your selected model is used here\. Maro can check/);
    await checkbox.click();
    await expect
      .element(checkbox)
      .toHaveAccessibleDescription("Off. Every request uses your exact settings.");
    // Only the checkbox was clicked, so this shows that both controls read the same setting.
    await expect.element(toggle).toHaveTextContent("Maro off");
  });
});

describe("chip and card", () => {
  // The requested model is Sonnet while `reply` names Opus as the model that answered, which fits
  // the outcome `changed`.
  const route = {point: "route", outcome: "changed", requestedModelId: SONNET.id};
  // Overrides are spread last, so passing `decision: undefined` removes the default decision.
  const reply = (overrides: Partial<Message> = {}) =>
    testMessage({
      id: "reply",
      status: "complete",
      modelId: OPUS.id,
      acceptedEffort: "high",
      decision: {v: 1, route},
      ...overrides,
    });

  async function show(routes: FakeRoutes, message = reply()) {
    // Assigns into the caller's own object and passes that on, so a test can change a route after
    // rendering. A copy would cut that link. A status given by the test wins over the default.
    const requests = fakeService(Object.assign(routes, {[STATUS]: routes[STATUS] ?? statusResponse()}));
    await renderSignedIn(
      <>
        <Composer />
        <GuardedDecisionChip message={message} models={[SONNET, OPUS]} />
      </>,
    );
    return requests;
  }

  test("without a router, a reply shows only its effort", async () => {
    // The message still carries a changed route; the missing service alone must be enough to hide
    // the chip.
    await show({[STATUS]: 404});
    await expect.element(page.getByTitle("Accepted reasoning effort")).toHaveTextContent("High effort");
    expect(page.getByRole("button", {name: /Maro/}).elements()).toEqual([]);
  });

  test("shows a running check until it ends, expires or is crowded out", async () => {
    fakeTimers();
    // With no stored decision, only a running check can produce a chip.
    await show({}, reply({decision: undefined}));
    const announce = (phase: string, messageId = "reply") =>
      applyDecisionActivity({messageId, point: "completion", phase});
    const crowdOut = () => {
      // Starts as many other checks as the limit allows, so together with `reply` there is one too
      // many and the oldest, `reply`, has to go.
      for (let index = 0; index < COMPLETION_MARK_LIMIT; index++) announce("start", `other-${index}`);
    };
    // Each round starts the check anew, which also shows that a mark can return after it was
    // removed in any of these ways.
    for (const finish of [
      () => announce("end"),
      () => vi.advanceTimersByTime(COMPLETION_MARK_MS),
      crowdOut,
    ]) {
      announce("start");
      await expect.element(button(/^Checking…/)).toBeVisible();
      finish();
      await expect.element(button(/^Checking…/)).not.toBeInTheDocument();
    }
  });

  test("a card that closed with its chip does not come back with it", async () => {
    await show({}, reply({decision: undefined}));
    const announce = (phase: string) =>
      applyDecisionActivity({messageId: "reply", point: "completion", phase});
    // Marks live outside the component, so a check left running could show up in a later test that
    // uses the same message id.
    onTestFinished(() => announce("end"));
    announce("start");
    await button(/^Checking…/).click();
    announce("end");
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
    announce("start");
    // The collapsed state proves that the open flag was reset when the chip vanished, and not
    // merely that the card was hidden.
    await expect.element(button(/^Checking…/)).toHaveAttribute("aria-expanded", "false");
  });

  test("names unlisted models with one catalog request, but does not offer to pin them", async () => {
    const models = [{id: "acme/new", name: "Newcomer"}];
    const requests = fakeService({
      [STATUS]: statusResponse(),
      "GET /models": {models},
      [RECEIPTS]: [receiptResponse()],
    });
    // The empty project list forces every name to come from the catalog.
    const chip = (key: string) => (
      <GuardedDecisionChip key={key} message={reply({modelId: "acme/new"})} models={[]} />
    );
    await renderSignedIn(
      <>
        <Composer />
        {["a", "b", "c"].map(chip)}
      </>,
    );
    await button(/Maro chose Newcomer/)
      .last()
      .click();
    await expect.element(page.getByText("Asked by")).toBeVisible();
    // Three chips mounted together all miss the model, yet they must share one load.
    expect(requests.filter(request => request === "GET /models")).toHaveLength(1);
    expect(button(/^Always use/).elements()).toEqual([]);
  });

  test("a failed load offers a retry, a missing record does not, and Escape returns to the chip", async () => {
    const routes: FakeRoutes = {[RECEIPTS]: 503};
    await show(routes);
    await button(/^High effort/).click();
    await expect.element(page.getByText(/Details could not load/)).toBeVisible();
    // Swapped before Retry is pressed, so the second load takes the other path: 503 offers a
    // retry, while 404 shows only a text.
    routes[RECEIPTS] = 404;
    await button("Retry").click();
    await expect.element(page.getByText("Details unavailable")).toBeVisible();
    await userEvent.keyboard("{Escape}");
    // Retry has disappeared by now, so this also relies on the card having taken the focus, which
    // makes Escape count as coming from inside.
    await expect.element(button(/^High effort/)).toHaveFocus();
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  });

  test("each action reaches the composer once and sends its feedback", async () => {
    const feedback: unknown[] = [];
    // The effort route gives the card something to pin, and the unverified completion gives it
    // something to ask, so two actions are offered.
    const decision = {
      v: 1,
      route: {...route, point: "effort"},
      completion: {verdict: "unverified", chip: true},
    };
    const routes = {
      "GET /harnesses": CATALOG,
      [RECEIPTS]: [receiptResponse({point: "effort"}), receiptResponse({point: "completion"})],
      "POST /rooms/r/messages/reply/decisions/feedback": (body: unknown) => void feedback.push(body),
    };
    await show(routes, reply({decision, modelId: SONNET.id, harness: {id: "opencode", version: "1"}}));
    await button(/^Not verified/).click();
    await button("Always use High effort").click();
    await button("Ask to verify").click();
    await expect.element(page.getByRole("dialog")).toHaveFocus();
    // The one button left is the close button, so both actions have gone after being used.
    expect(page.getByRole("dialog").getByRole("button").elements()).toHaveLength(1);

    const text = "Please run the relevant tests and confirm the change works.";
    // Requests the same text again after the card did; the draft checked below must still contain
    // it only once.
    requestCompose(text);
    await expect.poll(() => feedback).toHaveLength(3);
    // The requests may arrive in any order. Together with the length of 3 polled above, this still
    // fixes the exact set.
    expect(feedback).toEqual(
      expect.arrayContaining([
        {kind: "left_auto", receiptId: "receipt-1"},
        {kind: "endorsed_choice", receiptId: "receipt-1", value: "high"},
        {kind: "asked_to_verify", receiptId: "receipt-1"},
      ]),
    );
    // "Fix it" loses its trailing spaces and is followed by a blank line and the requested text.
    expect(composerState()).toMatchObject({pinned: "high", draft: `Fix it\n\n${text}`});
  });
});
