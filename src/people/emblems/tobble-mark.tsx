import TOBBLE_MARK_IMAGE from "#assets/tobble-mark.svg?no-inline";
import {classNames} from "#src/kit/class-names.ts";
import {DecorativeImage} from "./decorative-image.tsx";
import "./emblems.css";

/** The product logo. */
export function TobbleMark({className, small = false}: {className?: string; small?: boolean}) {
  const classes = classNames("tobble-mark", small && "small", className);
  const size = small ? 27 : 48;
  return <DecorativeImage className={classes} src={TOBBLE_MARK_IMAGE} width={size} height={size} />;
}
