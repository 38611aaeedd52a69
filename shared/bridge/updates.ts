/** State of the updater that replaces the whole application with signed installers. */
export interface NativeUpdateState {
  readonly status: "disabled" | "idle" | "checking" | "current" | "downloading" | "ready" | "error";
  readonly version: string;
  readonly channel: "beta";
  readonly message: string;
  readonly latestVersion?: string;
  readonly percent?: number;
  readonly checkedAt?: string;
}

/** State of the updater that replaces only the renderer bundle with signed packages. */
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
  /** Null for the built-in interface. */
  readonly version: string | null;
  readonly appVersion: string;
  readonly message: string;
  readonly latestVersion?: string;
  readonly percent?: number;
  readonly checkedAt?: string;
}
