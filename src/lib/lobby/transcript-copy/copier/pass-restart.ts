export type RestartReason =
  /** The inherited history cannot be folded. */
  | "raw"
  /** The file no longer matches what the service stored. */
  | "rewritten"
  /** The service expects an earlier record. */
  | "gap"
  /** The service's stream was replaced. */
  | "reopen"
  /** The archive's references expired. */
  | "relist"
  /** The archive no longer recognizes the checkout id. */
  | "resolve"
  /** The file changed since it was listed. */
  | "changed";

/** Ends a pass over a source early; the transfer recovers and starts another. */
export class PassRestart extends Error {
  readonly reason: RestartReason;

  constructor(reason: RestartReason) {
    super(reason);
    this.reason = reason;
  }
}
