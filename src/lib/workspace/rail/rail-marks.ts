/** The status indicator of a project on the rail. */
export type RailMark = "needs-you" | "failed" | "working" | "finished";
