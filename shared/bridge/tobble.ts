export interface ConnectError {
  readonly code: string;
  readonly message: string;
  readonly retryable: boolean;
}

type Outcome<Value> =
  {readonly ok: true; readonly value: Value} | {readonly ok: false; readonly error: ConnectError};

export type ConnectOutcome = Outcome<{
  readonly project: string;
  readonly warning: string | null;
  readonly note: string | null;
}>;

export type ConnectCancelOutcome = Outcome<{readonly cancelled: boolean}>;

export type FolderRegistration = {readonly ok: true} | {readonly ok: false; readonly error: ConnectError};

export interface TobbleFolderFreshness {
  /** Number of commits the checkout is behind; null if unknown. */
  readonly behind: number | null;
  readonly reason: string;
  readonly fastForwarded: boolean;
  readonly checkedAt: string;
}

/** The latest background refresh result of each connected folder, by path. */
export interface TobbleSyncState {
  readonly repos: Readonly<Record<string, TobbleFolderFreshness>>;
}

export interface GithubConnectionStatus {
  readonly available: boolean;
  readonly connected: boolean;
  readonly error?: ConnectError;
}

export interface GithubRepository {
  readonly id: number;
  readonly owner: string;
  readonly name: string;
  readonly private: boolean;
  readonly defaultBranch: string;
}

export interface GithubProjectLink {
  readonly repositoryId: number;
  readonly installationId: number;
  readonly owner: string;
  readonly name: string;
  readonly roomId: string;
}

export interface GithubResolution {
  readonly project: GithubProjectLink | null;
  readonly repository: GithubRepository;
}

export interface GithubPrepareOptions {
  readonly createPrivate: {readonly name: string};
}

export type GithubPrepareOutcome = Outcome<GithubResolution>;
