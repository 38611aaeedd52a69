export type ReviewErrorCode = "REVIEW_CHANGED" | "REVIEW_UNAVAILABLE";

const MESSAGES: Record<ReviewErrorCode, string> = {
  REVIEW_CHANGED: "This checkout or its Git state changed. Refresh the review before creating a hosted copy.",
  REVIEW_UNAVAILABLE:
    "This repository could not be reviewed safely. Refresh the review or choose another folder.",
};

/** Messages are fixed because Git's own output may contain paths and remote URLs. */
export class ReviewError extends Error {
  override readonly name = "ReviewError";
  readonly code: ReviewErrorCode;
  /** Git's exit code if Git caused the error; null if it was killed or never started. */
  readonly exitCode: number | null | undefined;

  constructor(code: ReviewErrorCode, exitCode?: number | null) {
    super(MESSAGES[code]);
    this.code = code;
    this.exitCode = exitCode;
  }
}
