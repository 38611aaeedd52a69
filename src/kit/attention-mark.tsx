import "./attention-mark.css";

/** A badge for a navigation button whose target needs attention. Decorative: state it in the button's label. */
export function AttentionMark() {
  return (
    <span className="navigation-attention-mark" aria-hidden="true">
      <svg width="12" height="12" viewBox="0 0 12 12" aria-hidden="true">
        <rect x="5" y="2.25" width="2" height="4.75" rx="1" />
        <rect x="5" y="8" width="2" height="2" rx="1" />
      </svg>
    </span>
  );
}
