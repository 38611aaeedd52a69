import {Heart, X} from "lucide-react";
import {useEffect, useId, useRef, useState} from "react";
import {Button, IconButton} from "../kit/controls.tsx";
import {
  FAVORITE_AVATARS_MAX,
  type FavoriteChange,
  setFavoriteAvatar,
  useFavoriteAvatars,
} from "../lib/people/favorite-avatars.ts";
import {AvatarPicture} from "./avatar-picture.tsx";
import "./favorite-avatar-tray.css";

export type FavoriteAvatarTrayProps = {
  accountId: string;
  /** The avatar currently selected in the picker. */
  selected: number;
  onSelect: (number: number) => void;
  disabled?: boolean;
};

const FULL = "Your tray is full. Remove a favorite to make room.";

function feedbackFor(
  {outcome, persistent}: FavoriteChange,
  number: number,
  favorite: boolean,
): string | undefined {
  if (outcome === "invalid") return undefined;
  if (outcome === "full") return FULL;
  const change = favorite ? "added to" : "removed from";
  const warning = persistent ? "" : " Kept for this window only; device storage is unavailable.";
  return `Tobble #${number.toLocaleString()} ${change} favorites.${warning}`;
}

/** The avatar picker's device-local shortlist. Selecting an entry previews it without saving. */
export function FavoriteAvatarTray({
  accountId,
  selected,
  onSelect,
  disabled = false,
}: FavoriteAvatarTrayProps) {
  const favorites = useFavoriteAvatars(accountId);
  const [feedback, setFeedback] = useState<{accountId: string; text: string}>();
  const toggle = useRef<HTMLButtonElement>(null);
  const focusToggle = useRef(false);
  const headingId = useId();
  const isFavorite = favorites.includes(selected);
  const full = favorites.length >= FAVORITE_AVATARS_MAX;

  // A remove button unmounts with its entry, so the focus moves to the toggle.
  useEffect(() => {
    if (!focusToggle.current) return;
    focusToggle.current = false;
    toggle.current?.focus();
  });

  const change = (number: number, favorite: boolean) => {
    const text = feedbackFor(setFavoriteAvatar(accountId, number, favorite), number, favorite);
    if (text) setFeedback({accountId, text});
  };
  const remove = (number: number) => {
    focusToggle.current = true;
    change(number, false);
  };

  const statusText =
    feedback?.accountId === accountId
      ? feedback.text
      : "Favorites stay separate from your saved account tobble.";
  return (
    <section className="favorite-tray" aria-labelledby={headingId}>
      <header>
        <h3 id={headingId}>Favorite tobbles</h3>
        <span>
          {favorites.length}/{FAVORITE_AVATARS_MAX}
        </span>
      </header>
      <p>Your shortlist on this device. Pick one to preview, then Save tobble to make it yours.</p>
      {favorites.length > 0 ? (
        <ul aria-label="Favorite tobbles">
          {favorites.map(number => (
            <li key={number}>
              <button
                type="button"
                className="favorite-preview"
                aria-label={`Preview favorite tobble ${number}`}
                aria-pressed={number === selected}
                disabled={disabled}
                onClick={() => onSelect(number)}
              >
                <AvatarPicture number={number} width={48} height={48} loading="lazy" />
                <span>#{number}</span>
              </button>
              <IconButton
                label={`Remove tobble ${number} from favorites`}
                disabled={disabled}
                onClick={() => remove(number)}
              >
                <X size={12} />
              </IconButton>
            </li>
          ))}
        </ul>
      ) : (
        <p>Found a tobble you like? Add it here to find it again.</p>
      )}
      <Button
        ref={toggle}
        aria-pressed={isFavorite}
        disabled={disabled || (full && !isFavorite)}
        onClick={() => change(selected, !isFavorite)}
      >
        <Heart size={16} fill={isFavorite ? "currentColor" : "none"} />
        {isFavorite ? "Remove selected favorite" : "Favorite selected tobble"}
      </Button>
      <p role="status">
        {statusText}
        {full && statusText !== FULL && ` ${FULL}`}
      </p>
    </section>
  );
}
