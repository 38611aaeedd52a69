interface LogoProps {
  /** An entry of `PROVIDER_ICONS` or `HARNESS_ICONS`. */
  readonly markup: string;
  readonly size: number;
  /** Without a label the logo is decorative. */
  readonly label?: string | undefined;
  readonly className?: string;
}

/**
 * Renders a logo inline, in the text colour. An `<img>` cannot take that colour, and a CSS mask loads a document for
 * every distinct logo, which stalls the first opening of the model menu.
 */
export function Logo({markup, size, label, className}: LogoProps) {
  const paths = Array.from(markup.matchAll(/ d="([^"]+)"/g), ([, path]) => path);
  return (
    <svg
      className={className}
      style={{flex: "none"}}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="currentColor"
      fillRule="evenodd"
      role="img"
      aria-label={label}
      aria-hidden={label === undefined || undefined}
    >
      {paths.map(path => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
