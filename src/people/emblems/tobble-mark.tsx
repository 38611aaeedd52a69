import TOBBLE_MARK_IMAGE from "#assets/tobble-mark.svg?no-inline";
import "./emblems.css";

/** The product's mark: the creature's head. */
export function TobbleMark({className, small = false}: {className?: string; small?: boolean}) {
  const classes = ["tobble-mark", small && "small", className].filter(Boolean).join(" ");
  const size = small ? 27 : 48;
  return (
    <img className={classes} src={TOBBLE_MARK_IMAGE} width={size} height={size} alt="" draggable={false} />
  );
}
