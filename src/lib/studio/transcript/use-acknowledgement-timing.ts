import {useEffect, useState} from "react";

const ACK_REVEAL_DELAY_MS = 1000;

interface AcknowledgementTiming {
  readonly visibleAt: number;
  readonly animate: boolean;
  readonly visible: boolean;
}

type Acknowledgements = readonly {readonly runId: string}[];

const ALREADY_VISIBLE: AcknowledgementTiming = {visibleAt: 0, animate: false, visible: true};
const delayed = (): AcknowledgementTiming => ({
  visibleAt: Date.now() + ACK_REVEAL_DELAY_MS,
  animate: true,
  visible: false,
});

/** Delays the AI's acknowledgement of a message, unless it was already there when the session opened. */
export function useAcknowledgementTiming(
  acknowledgements: Acknowledgements,
  newMessage: boolean,
): (runId: string) => AcknowledgementTiming {
  const [timings, setTimings] = useState(
    () => new Map(acknowledgements.map(({runId}) => [runId, newMessage ? delayed() : ALREADY_VISIBLE])),
  );
  const unseen = acknowledgements.find(({runId}) => !timings.has(runId));
  if (unseen) setTimings(new Map(timings).set(unseen.runId, delayed()));

  useEffect(() => {
    // Insertion order is reveal order.
    const next = [...timings].find(([, {visible}]) => !visible);
    if (!next) return;
    const [runId, timing] = next;
    const reveal = () => setTimings(current => new Map(current).set(runId, {...timing, visible: true}));
    const timer = setTimeout(reveal, timing.visibleAt - Date.now());
    return () => clearTimeout(timer);
  }, [timings]);

  return runId => timings.get(runId) ?? delayed();
}
