import {useEffect, useState} from "react";
import {useTimeout} from "#src/lib/state/use-timeout.ts";
import type {RunPhase} from "./run-phase.ts";

const FLOURISH_MS = 2200;

/** Kept for the life of the page, so that reopening a session replays nothing. */
const seenRunning = new Set<string>();
const flourished = new Set<string>();

/** True for a moment when a reply that was seen running completes. */
export function useFinishFlourish(messageId: string, phase: RunPhase["phase"] | undefined): boolean {
  const [playing, setPlaying] = useState(false);

  useEffect(() => {
    if (phase === "queued" || phase === "working" || phase === "finishing") seenRunning.add(messageId);
    if (phase !== "complete" || !seenRunning.has(messageId) || flourished.has(messageId)) return;
    flourished.add(messageId);
    setPlaying(true);
  }, [messageId, phase]);

  useTimeout(playing, FLOURISH_MS, () => setPlaying(false));

  return playing;
}
