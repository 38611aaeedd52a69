import "react";

declare module "react" {
  /** Allows CSS custom properties in `style` props. */
  interface CSSProperties {
    [name: `--${string}`]: string | number | undefined;
  }
}
