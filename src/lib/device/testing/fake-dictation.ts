import {vi} from "vitest";
import type {DictationRequest, DictationStatus, DictationView} from "#shared/bridge/device.ts";

/** The shell's five dictation operations over one view. A stop completes with `speech`. */
export function fakeDictation(speech = "high tide") {
  let view: DictationView = {
    id: "",
    revision: 0,
    state: "listening",
    interimText: "",
    finalText: "",
    error: null,
  };
  const change = (fields: Partial<DictationView>) => {
    view = {...view, ...fields, revision: view.revision + 1};
    return view;
  };
  return {
    change,
    bridge: {
      getDictationStatus: vi.fn(
        async (): Promise<DictationStatus> => ({available: true, locale: "en-US", reason: null}),
      ),
      startDictation: vi.fn(async ({requestId}: DictationRequest) =>
        change({id: requestId, state: "listening", error: null}),
      ),
      getDictation: vi.fn(async () => view),
      stopDictation: vi.fn(async () => change({state: "complete", finalText: speech})),
      cancelDictation: vi.fn(async (id: string) =>
        view.state === "complete" ? view : change({id, state: "cancelled"}),
      ),
    },
  };
}
