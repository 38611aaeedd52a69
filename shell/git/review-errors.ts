export type ReviewErrorCode = "REVIEW_CHANGED" | "REVIEW_UNAVAILABLE";

const MESSAGES: Record<ReviewErrorCode, string> = {
  REVIEW_CHANGED: "This checkout or its Git state changed. Refresh the review before creating a hosted copy.",
  REVIEW_UNAVAILABLE:
    "This repository could not be reviewed safely. Refresh the review or choose another folder.",
};

/** Why a folder cannot be reviewed. The sentence is fixed: Git's own words may hold paths and addresses. */
export class ReviewError extends Error {
  override readonly name = "ReviewError";
  readonly code: ReviewErrorCode;
  /** Git's exit status where Git caused the refusal; null when Git did not end by itself. */
  readonly exitCode: number | null | undefined;

  constructor(code: ReviewErrorCode, exitCode?: number | null) {
    super(MESSAGES[code]);
    this.code = code;
    this.exitCode = exitCode;
  }
}
