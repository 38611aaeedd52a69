/** The system or the account's personal setting asks for reduced motion. For scripts; CSS is covered globally. */
export function prefersReducedMotion(): boolean {
  return (
    document.documentElement.dataset.personalMotion === "reduce" ||
    matchMedia("(prefers-reduced-motion: reduce)").matches
  );
}
