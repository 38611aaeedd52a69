/*
 * Lets the account holder pick a numbered picture and save it. One selection record drives the
 * preview, grid, pager and number field. The grid, the shuffle button, the number form and the
 * favorites all go through select, which also turns to the page of the chosen number, whereas
 * paging and typing change only their own part of the record. The account is updated on Save, with
 * null for the original picture and an image path for any other.
 */
import {Check, ChevronLeft, ChevronRight, Shuffle} from "lucide-react";
import {type FormEvent, useState} from "react";
import type {AccountSession, AccountUser} from "#shared/service/records.ts";
import {Button, ErrorLine, IconButton, StatusLine} from "#src/kit/controls.tsx";
import {updateProfile} from "#src/lib/account/profile.ts";
import {
  AVATAR_COUNT,
  avatarImagePath,
  avatarNumberFor,
  avatarNumberForId,
  isAvatarNumber,
} from "#src/lib/people/avatar-numbers.ts";
import {accountErrorText} from "#src/lib/service/api.ts";
import {useAction} from "#src/lib/service/use-action.ts";
import {AvatarPicture} from "#src/people/avatar-picture.tsx";
import {FavoriteAvatarTray} from "#src/people/favorite-avatar-tray.tsx";
import {SettingsSection} from "../settings-section.tsx";
import "./avatar-chooser.css";

/**
 * Used both to find the page of a number and to find the range of a page, so the two calculations
 * stay in step.
 */
const AVATAR_PAGE_SIZE = 24;

/**
 * Pages count from 0 but pictures from 1, hence the subtraction: 24 gives floor(23 / 24) = 0 and
 * 25 gives floor(24 / 24) = 1. Without it, 24 would land on the second page.
 */
const pageOf = (number: number) => Math.floor((number - 1) / AVATAR_PAGE_SIZE);

interface Selection {
  readonly number: number;
  /** Sentinel for no chosen picture: the account falls back to the one derived from its id. */
  readonly isOriginal: boolean;
  /**
   * The page on view, which need not contain the selected number once the user has paged away.
   */
  readonly page: number;
  /**
   * Raw text of the number field. Kept as a string so it can be empty or half typed without
   * touching the selection.
   */
  readonly lookup: string;
}

/**
 * Brings the page and the field in line with the number: 50 gives page 2, because floor(49 / 24)
 * is 2, and the text "50".
 */
const selectionOf = (number: number, isOriginal: boolean): Selection => ({
  number,
  isOriginal,
  page: pageOf(number),
  lookup: String(number),
});

/**
 * An account without an image counts as using its original picture, whose number comes from the
 * id.
 */
const savedSelection = ({id, image}: AccountUser) => selectionOf(avatarNumberFor(id, image), !image);

export interface AvatarChooserProps {
  readonly account: AccountSession;
  /** Resolves when the window has reloaded the account. */
  readonly onUpdate: (account: AccountSession) => Promise<void>;
}

export function AvatarChooser({account, onUpdate}: AvatarChooserProps) {
  const {user} = account;
  // Turns undefined into null so it can be compared with the image to be saved. For an account on
  // its original picture both are null, and Save stays disabled.
  const savedImage = user.image ?? null;
  const [selection, setSelection] = useState(() => savedSelection(user));
  // The saved image that the selection was last built from, kept to notice when the account's
  // picture changes.
  const [shownImage, setShownImage] = useState(savedImage);
  // Rebuilds the selection when the saved picture changes, which drops an unsaved choice. Setting
  // state during render makes React render again before it shows the outdated result, and updating
  // shownImage is what keeps this from looping.
  if (shownImage !== savedImage) {
    setShownImage(savedImage);
    setSelection(savedSelection(user));
  }
  const {number, isOriginal, page, lookup} = selection;
  // The value Save would send. Picking the original's number from the grid gives a path and not
  // null, so it counts as a different choice from the "Original tobble" button.
  const image = isOriginal ? null : avatarImagePath(number);

  const [isSaved, setSaved] = useState(false);
  const save = useAction(
    async () => {
      // Removes the last success line before the new request starts, so it cannot stand next to an
      // error from this one.
      setSaved(false);
      // Waits for the profile update and then for the window to reload the account. The action
      // stays pending through both, which keeps the fieldset disabled until the new picture has
      // arrived.
      await onUpdate(await updateProfile(account, {image}));
    },
    {onSuccess: () => setSaved(true), describeError: accountErrorText},
  );

  // Besides the selection, this clears the messages of the last save, since they refer to the
  // previous choice. Here only the "Original tobble" button passes true for asOriginal.
  const select = (next: number, asOriginal = false) => {
    setSelection(selectionOf(next, asOriginal));
    setSaved(false);
    save.clearError();
  };

  // The number is already valid at this point: the submit button is disabled for anything
  // isAvatarNumber rejects, and browsers do not submit on Enter while a form's submit button is
  // disabled.
  const lookUp = (event: FormEvent) => {
    event.preventDefault();
    select(Number(lookup));
  };

  return (
    <SettingsSection title="Your tobble" aside="Across your rooms and devices">
      <fieldset className="settings-stack" disabled={save.pending}>
        <div className="avatar-preview">
          <AvatarPicture number={number} width={72} height={72} alt={`Selected tobble ${number}`} />
          <div>
            <h4>Tobble #{number.toLocaleString()}</h4>
            <p className="settings-text">
              {isOriginal ? "Your original account tobble." : "A little more you."}
            </p>
          </div>
          <div className="settings-actions">
            <Button onClick={() => select(avatarNumberForId(user.id), true)}>Original tobble</Button>
            <Button
              kind="primary"
              disabled={image === savedImage}
              busy={save.pending && "Save tobble"}
              onClick={() => save.run()}
            >
              Save tobble
            </Button>
          </div>
        </div>
        {save.error && <ErrorLine>{save.error}</ErrorLine>}
        {isSaved && <StatusLine kind="success">Your tobble is saved to your account.</StatusLine>}
        <AvatarGrid page={page} selected={number} onSelect={select} />
        <div className="avatar-tools">
          <AvatarPager page={page} onPage={next => setSelection({...selection, page: next})} />
          <Button onClick={() => select(Math.floor(Math.random() * AVATAR_COUNT) + 1)}>
            <Shuffle size={16} />
            Surprise me
          </Button>
          <form onSubmit={lookUp}>
            <label>
              Tobble number
              <input
                type="number"
                inputMode="numeric"
                min={1}
                max={AVATAR_COUNT}
                step={1}
                value={lookup}
                onChange={event => setSelection({...selection, lookup: event.target.value})}
              />
            </label>
            <Button type="submit" disabled={!isAvatarNumber(Number(lookup))}>
              Choose
            </Button>
          </form>
        </div>
        <FavoriteAvatarTray accountId={user.id} selected={number} onSelect={select} disabled={save.pending} />
      </fieldset>
    </SettingsSection>
  );
}

/**
 * Both ends are inclusive and the page counts from 0, so page 1 covers 25 to 48. The minimum
 * shortens the last page: with 10,000 pictures, page 416 runs from 9,985 to 10,000 and has 16
 * entries instead of 24.
 */
function pageRange(page: number): {first: number; last: number} {
  return {first: page * AVATAR_PAGE_SIZE + 1, last: Math.min((page + 1) * AVATAR_PAGE_SIZE, AVATAR_COUNT)};
}

interface AvatarGridProps {
  readonly page: number;
  readonly selected: number;
  readonly onSelect: (number: number) => void;
}

/**
 * The length adds 1 because both ends belong to the page: 48 - 25 + 1 gives 24 buttons. When the
 * selected number lies on another page, no button is marked as pressed.
 */
function AvatarGrid({page, selected, onSelect}: AvatarGridProps) {
  const {first, last} = pageRange(page);
  return (
    <fieldset className="avatar-grid" aria-label="Choose your tobble">
      {Array.from({length: last - first + 1}, (_, index) => first + index).map(number => (
        <button
          key={number}
          type="button"
          aria-label={`Choose tobble ${number}`}
          title={`Tobble #${number}`}
          aria-pressed={number === selected}
          onClick={() => onSelect(number)}
        >
          <AvatarPicture number={number} width={56} height={56} loading="lazy" />#{number}
          {number === selected && <Check size={12} strokeWidth={3} aria-hidden="true" />}
        </button>
      ))}
    </fieldset>
  );
}

/**
 * The buttons stop at the range's own limits, first being 1 and last being AVATAR_COUNT, so onPage
 * is not called with a page before the first or after the last.
 */
function AvatarPager({page, onPage}: {readonly page: number; readonly onPage: (page: number) => void}) {
  const {first, last} = pageRange(page);
  return (
    <div className="avatar-pager">
      <IconButton label="Previous tobbles" disabled={first === 1} onClick={() => onPage(page - 1)}>
        <ChevronLeft size={18} />
      </IconButton>
      <span aria-live="polite">{`${first.toLocaleString()}–${last.toLocaleString()} of 10,000`}</span>
      <IconButton label="Next tobbles" disabled={last === AVATAR_COUNT} onClick={() => onPage(page + 1)}>
        <ChevronRight size={18} />
      </IconButton>
    </div>
  );
}
