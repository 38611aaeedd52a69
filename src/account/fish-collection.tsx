/*
 * Shows one account's catches as a grid that covers the whole species list, caught or not. The
 * per-id counts from the hook are joined onto that static list, and the tally in the header and
 * the sentence about the total are both worked out from the join on each render.
 */
import {useFishCollection} from "../lib/account/fish-collection.ts";
import {RUN_SWIMMERS as CATCHABLE_FISH, emblemSpriteUrl} from "../lib/people/emblems/emblem-sprites.ts";
import {DecorativeImage} from "../people/emblems/decorative-image.tsx";
import {SettingsSection} from "./settings-section.tsx";
import "./fish-collection.css";

export function FishCollection({accountId}: {readonly accountId: string}) {
  const counts = useFishCollection(accountId);
  // The static list drives the result: a species without an entry in counts still gets a tile,
  // with 0, while a count under an id outside the list is neither shown nor added to the total.
  const kinds = CATCHABLE_FISH.map(fish => ({...fish, count: counts[fish.id] ?? 0}));
  const caught = kinds.filter(({count}) => count > 0);
  const total = caught.reduce((sum, {count}) => sum + count, 0);
  return (
    <SettingsSection title="Your fish collection" aside={`${caught.length}/${kinds.length} species`}>
      <p className="settings-text">
        Click the fish swimming in the loading bar while a reply is working to catch it.{" "}
        {total > 0
          ? `You’ve made ${total.toLocaleString()} ${total === 1 ? "catch" : "catches"} on this device.`
          : "Your catches are kept on this device."}
      </p>
      <ul className="fish-grid" aria-label="Fish species">
        {kinds.map(({id, name, count}) => (
          <li key={id} data-fish-id={id} data-caught={count > 0}>
            <DecorativeImage src={emblemSpriteUrl(id) ?? ""} width={44} height={44} loading="lazy" />
            <span className="fish-name">{count > 0 ? name : "Not caught yet"}</span>
            <span>{count > 0 ? `×${count.toLocaleString()}` : "—"}</span>
          </li>
        ))}
      </ul>
    </SettingsSection>
  );
}
