import {type ComponentProps, useRef, useState} from "react";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {useTimeout} from "#src/lib/state/use-timeout.ts";

const FIRST_RETRY_MS = 2_000;
const MAX_RETRY_MS = 30_000;

type DecorativeImageProps = {src: string} & Pick<
  ComponentProps<"img">,
  "className" | "style" | "width" | "height" | "loading"
>;

/**
 * An image that is invisible instead of broken when it fails to load, and retries with backoff. In a browser the
 * service serves the artwork, so an outage would otherwise leave broken icons until the next reload.
 */
export function DecorativeImage({src, style, ...rest}: DecorativeImageProps) {
  const image = useRef<HTMLImageElement>(null);
  const [failures, setFailures] = useState(0);
  const hasFailed = failures > 0;

  useTimeout(failures, Math.min(FIRST_RETRY_MS * 2 ** (failures - 1), MAX_RETRY_MS), () =>
    reload(image.current),
  );
  useEventListener(window, "online", () => reload(image.current), {enabled: hasFailed});

  return (
    <img
      ref={image}
      src={src}
      alt=""
      decoding="async"
      draggable={false}
      style={hasFailed ? {...style, visibility: "hidden"} : style}
      onError={() => setFailures(count => count + 1)}
      onLoad={() => setFailures(0)}
      {...rest}
    />
  );
}

/** Setting `src` again refetches. Remounting would also restart the element's animations. */
function reload(image: HTMLImageElement | null): void {
  image?.setAttribute("src", image.getAttribute("src") ?? "");
}
