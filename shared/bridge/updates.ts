/** The updates of the whole application, by signed installers. */
export interface NativeUpdateState {
  readonly status: "disabled" | "idle" | "checking" | "current" | "downloading" | "ready" | "error";
  readonly version: string;
  readonly channel: "beta";
  readonly message: string;
  readonly latestVersion?: string;
  readonly percent?: number;
  readonly checkedAt?: string;
}

/** The updates of the interface alone, by signed packages. */
export interface InterfaceUpdateState {
  readonly status:
    | "disabled"
    | "idle"
    | "checking"
    | "downloading"
    | "staged"
    | "applied"
    | "current"
    | "error";
  /** Null for the interface that came with the application. */
  readonly version: string | null;
  readonly appVersion: string;
  readonly message: string;
  readonly latestVersion?: string;
  readonly percent?: number;
  readonly checkedAt?: string;
}
