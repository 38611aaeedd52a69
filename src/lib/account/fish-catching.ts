/*
 * Turns a caught fish into a stored count, a screen reader announcement and a short badge text.
 * The collector account is state of the whole window: setFishCollector sets it, and catchFish
 * reads it at the moment of the catch. Nothing is announced unless the catch was recorded.
 */
import {EMBLEM_SWIMMERS} from "../people/emblems/emblem-data.ts";
import {createStore} from "../state/store.ts";
import {useStore} from "../state/use-store.ts";
import {recordFishCatch} from "./fish-collection.ts";

const FISH_COLLECTOR_EVENT = "lumora:fish-collector";

/** The account whose collection receives this window's catches. */
const collector = createStore<string | null>(null);

export function setFishCollector(accountId: string | null): void {
  if (accountId === collector.get()) return;
  collector.set(accountId);
  window.dispatchEvent(new Event(FISH_COLLECTOR_EVENT));
}

export function useFishCollector(): string | null {
  return useStore(collector);
}

const fishName = (fishId: string) => EMBLEM_SWIMMERS.find(({id}) => id === fishId)?.name ?? "Fish";

let fishCatchAnnouncer: HTMLElement | undefined;

function announceFishCatch(text: string): void {
  // The live region is created at first use, and again if something has taken it out of the
  // document.
  if (!fishCatchAnnouncer?.isConnected)
    fishCatchAnnouncer = document.body.appendChild(
      Object.assign(document.createElement("div"), {
        className: "visually-hidden fish-catch-announcer",
        role: "status",
      }),
    );
  const region = fishCatchAnnouncer;
  // Emptied first, so that the same message is announced again.
  region.replaceChildren();
  // Waiting a frame keeps the emptying and the new text two separate changes to the live region.
  requestAnimationFrame(() => region.replaceChildren(text));
}

/** Records and announces a catch. Returns the badge text, or undefined if nothing was recorded. */
export function catchFish(fishId: string): string | undefined {
  const caught = recordFishCatch(collector.get(), fishId);
  if (!caught) return undefined;
  const name = fishName(fishId);
  // A count of 1 gives a "New!" badge; a second catch gives "+1" and announces "2 caught."
  const isNew = caught.count === 1;
  const outcome = isNew ? "New to your collection." : `${caught.count.toLocaleString()} caught.`;
  announceFishCatch(`Caught a ${name}. ${outcome}`);
  return `${isNew ? "New!" : "+1"} ${name}`;
}
