import type {DictationStatus, DictationView} from "#shared/bridge/device.ts";
import {type Schedule, scheduleOnce} from "#shared/schedule.ts";
import {bridgeOffers, type OrbelleBridge} from "../bridge.ts";
import {errorText} from "../service/api.ts";
import {createStore} from "../state/store.ts";

const POLL_MS = 200;
const POLL_FAILED = "Could not check dictation. ";
const BLANK = {interimText: "", finalText: "", error: null};

const OPERATIONS = [
  "getDictationStatus",
  "startDictation",
  "getDictation",
  "stopDictation",
  "cancelDictation",
] as const;

export type DictationBridge = Pick<OrbelleBridge, (typeof OPERATIONS)[number]>;

export const offersDictation = bridgeOffers(OPERATIONS);

export interface DictationSnapshot {
  /** Null until it has been checked. */
  readonly status: DictationStatus | null;
  readonly recording: DictationView | null;
  readonly error: string;
  readonly checking: boolean;
}

export interface DictationTimers {
  readonly schedule: Schedule;
  readonly defer: (callback: () => void) => void;
}

const DEFAULT_DICTATION_TIMERS: DictationTimers = {
  schedule: scheduleOnce,
  defer: callback => queueMicrotask(callback),
};

export const isDictationActive = (view: DictationView | null): boolean =>
  view?.state === "starting" || view?.state === "listening" || view?.state === "stopping";

const dictationErrorText = (failure: unknown) => errorText(failure, "Dictation is unavailable. Try again.");

/** Drives the dictations of one draft over IPC, and delivers each final text at most once. */
export class DictationController {
  readonly #bridge: DictationBridge;
  readonly #onFinal: (text: string) => void;
  readonly #timers: DictationTimers;
  readonly #store = createStore<DictationSnapshot>({
    status: null,
    recording: null,
    error: "",
    checking: false,
  });
  readonly #delivered = new Set<string>();
  readonly #discarded = new Set<string>();
  #leases = 0;
  #disposed = false;
  /** Responses to calls made in an earlier generation are stale. */
  #generation = 0;
  #cancelPoll: (() => void) | undefined;
  #reading = false;

  readonly getSnapshot = this.#store.get;
  readonly subscribe = this.#store.subscribe;

  constructor(bridge: DictationBridge, onFinal: (text: string) => void, timers = DEFAULT_DICTATION_TIMERS) {
    this.#bridge = bridge;
    this.#onFinal = onFinal;
    this.#timers = timers;
  }

  /** Returns a release function. After the last release the controller is disposed and its dictation cancelled. */
  attach(): () => void {
    if (this.#disposed) return () => {};
    this.#leases += 1;
    void this.refreshStatus();
    this.#schedulePoll();
    let released = false;
    return () => {
      if (released) return;
      released = true;
      this.#leases -= 1;
      if (this.#leases > 0) return;
      this.#supersede();
      // Deferred, because React's strict mode releases and attaches again within one task.
      this.#timers.defer(() => this.#disposeIfUnused());
    };
  }

  async refreshStatus(): Promise<void> {
    if (!this.#isLive()) return;
    const isCurrent = this.#captureGeneration();
    this.#store.patch({checking: true});
    const outcome = await this.#bridge.getDictationStatus().then(
      status => ({status, error: ""}),
      failure => ({error: dictationErrorText(failure)}),
    );
    if (isCurrent()) this.#store.patch({...outcome, checking: false});
  }

  async start(locale?: string): Promise<void> {
    if (!this.#isLive() || this.#activeId() || !this.getSnapshot().status?.available) return;
    const id = crypto.randomUUID();
    this.#supersede();
    // Shown before the shell responds, so that the user can cancel even if it never does.
    this.#store.patch({recording: {id, revision: -1, state: "starting", ...BLANK}, error: ""});
    await this.#follow(
      this.#bridge.startDictation(locale ? {requestId: id, locale} : {requestId: id}),
      "The start is unconfirmed. You can cancel safely. ",
    );
  }

  async stop(): Promise<void> {
    const id = this.#activeId();
    if (!id || !this.#isLive()) return;
    this.#supersede();
    await this.#follow(this.#bridge.stopDictation(id));
  }

  async cancel(): Promise<void> {
    const id = this.#activeId();
    if (!id || !this.#isLive()) return;
    this.#discarded.add(id);
    this.#supersede();
    await this.#follow(this.#bridge.cancelDictation(id));
  }

  #isLive(): boolean {
    return this.#leases > 0 && !this.#disposed;
  }

  #activeId(): string | undefined {
    const {recording} = this.getSnapshot();
    return isDictationActive(recording) ? recording?.id : undefined;
  }

  #captureGeneration(): () => boolean {
    const generation = this.#generation;
    return () => this.#isLive() && generation === this.#generation;
  }

  #supersede(): void {
    this.#generation += 1;
    this.#stopPolling();
  }

  #disposeIfUnused(): void {
    if (this.#leases > 0 || this.#disposed) return;
    this.#disposed = true;
    const id = this.#activeId();
    if (id)
      this.#bridge.cancelDictation(id).catch(() => {
        // There is nowhere left to show it, and the shell's time limit ends the dictation.
      });
  }

  /** Shows a call's view or its failure, unless it has become stale, and resumes polling. */
  async #follow(response: Promise<DictationView>, errorPrefix = ""): Promise<void> {
    const isCurrent = this.#captureGeneration();
    try {
      const view = await response;
      if (isCurrent()) this.#accept(view);
    } catch (failure) {
      const {recording, error} = this.getSnapshot();
      // After a refused start every poll fails too, which must not hide why it was refused.
      const keepsStartError = errorPrefix === POLL_FAILED && recording?.revision === -1 && error !== "";
      if (isCurrent() && !keepsStartError)
        this.#store.patch({error: errorPrefix + dictationErrorText(failure)});
    }
    this.#schedulePoll();
  }

  #accept(received: DictationView): void {
    const shown = this.getSnapshot().recording;
    if (shown?.id !== received.id || received.revision < shown.revision) return;
    const hasEnded = !isDictationActive(received);
    // The shell may have completed the dictation just before the user's cancel reached it.
    const view: DictationView =
      hasEnded && this.#discarded.has(received.id) ? {...received, state: "cancelled", ...BLANK} : received;
    this.#store.patch({recording: view, error: view.error ?? ""});
    if (hasEnded) this.#stopPolling();
    if (view.state !== "complete" || this.#delivered.has(view.id)) return;
    this.#delivered.add(view.id);
    this.#onFinal(view.finalText);
  }

  #schedulePoll(): void {
    if (this.#isLive() && this.#activeId())
      this.#cancelPoll ??= this.#timers.schedule(() => void this.#poll(), POLL_MS);
  }

  #stopPolling(): void {
    this.#cancelPoll?.();
    this.#cancelPoll = undefined;
  }

  async #poll(): Promise<void> {
    this.#cancelPoll = undefined;
    const id = this.#activeId();
    if (!id || this.#reading) return;
    this.#reading = true;
    await this.#follow(this.#bridge.getDictation(id), POLL_FAILED);
    this.#reading = false;
  }
}
