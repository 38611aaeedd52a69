/** The unvalidated `detail` of a custom event. */
export const eventDetail = (event: Event): unknown =>
  event instanceof CustomEvent ? event.detail : undefined;
