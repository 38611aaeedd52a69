/** Longer code is never highlighted. Kept apart from the highlighter so that checking it loads nothing. */
export const CODE_HIGHLIGHT_MAX_CHARS = 16_000;

export interface CodeSegment {
  readonly content: string;
  readonly color?: string;
}

export interface HighlightRequest {
  readonly code: string;
  readonly language: string;
}
