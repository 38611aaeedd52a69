import type {FullImportReceipt} from "#shared/bridge/project-copies.ts";
import type {FullProjectPartName} from "#shared/complete-copy/copy-names.ts";
import type {CredentialRule} from "#shared/complete-copy/credential-rules.ts";
import type {
  CarriedRef,
  FileMode,
  FullProjectManifest,
  FullProjectSummary,
  ManifestHead,
  RefNotCarried,
} from "#shared/complete-copy/manifest-records.ts";
import type {RepositoryLayout} from "../git/repository-layout.ts";
import type {GitFailureRule} from "./export-errors.ts";

export interface FullExportProgress {
  readonly stage: "reading" | "packing";
  /** Of the stage, 0 to 1; null when there is nothing to measure it by. */
  readonly fraction: number | null;
  /** Never falls within one export, also when files are read again. */
  readonly completedBytes: number;
  readonly totalBytes: number;
  /** Only while reading. */
  readonly files?: {readonly done: number; readonly total: number};
}

/** Points at which tests let the source change. */
export interface ExportHooks {
  readonly beforeFinalCheck?: (attempt: number) => unknown;
  readonly beforeReadFile?: (path: string) => unknown;
}

/** The free space of a file system, as `statfs` tells it. */
export type FreeSpaceQuery = (
  folder: string,
) => Promise<{readonly bavail: number | bigint; readonly bsize: number | bigint}>;

export interface ExportLimits {
  /** On the sum of the parts. */
  readonly maxProjectBytes?: number;
  /** On the sum of the copied files. */
  readonly maxTreeBytes?: number;
  readonly maxFiles?: number;
}

/** What one call of the export holds from its first step to its last. */
export interface ExportSession {
  /** Aborted by the caller and when the session closes. Everything listens to it. */
  readonly signal: AbortSignal;
  /** The caller's own signal; it alone decides whether a failure reads as cancelled. */
  readonly userSignal?: AbortSignal;
  /** A private scratch folder, the home of Git runs that look at metadata. */
  readonly probe: string;
  readonly home: string;
  readonly hooks: ExportHooks;
  /** The user's ignore file and attributes file that apply everywhere, or the null device. */
  readonly excludesFile: string;
  readonly attributesFile: string;
  /** Whether the system's attributes file counts too. */
  readonly systemAttributes: boolean;
  readonly now: () => number;
  readonly statfs: FreeSpaceQuery;
  readonly limits: ExportLimits;
  readonly report: ProgressReporter;
  close(): Promise<void>;
}

export type ProgressReporter = (
  stage: FullExportProgress["stage"],
  fraction: number | null,
  completed: number,
  total: number,
  files?: FullExportProgress["files"],
) => void;

/** Where a copy comes from. All paths are canonical. */
export type ExportSource = GitSource | FolderSource;

export interface GitSource {
  readonly kind: "git";
  /** The folder that was asked for. */
  readonly checkout: string;
  /** The root of the working tree. */
  readonly toplevel: string;
  readonly gitDir: string;
  readonly commonDir: string;
  readonly objects: string;
  readonly layout: RepositoryLayout;
  /** From the root to the folder that was asked for; empty when they are one. */
  readonly subdirectory: string;
}

export interface FolderSource {
  readonly kind: "folder";
  readonly checkout: string;
  readonly toplevel: string;
  readonly subdirectory: "";
}

/** Runs a Git command that reads the source's repository through a private copy of its index. */
export type SourceGit = (
  args: readonly string[],
  options?: Omit<GitRunOptions, "cwd" | "env" | "raw"> & {
    readonly extraEnv?: Readonly<Record<string, string>>;
  },
) => Promise<GitAnswer>;

export interface TrackedEntry {
  /** Git's letter for the entry's state: "H" for an ordinary one, "S" for one left out of the working tree. */
  readonly tag: string;
  readonly mode: FileMode;
  readonly oid: string;
  /** The path has conflicting versions. */
  readonly unmerged: boolean;
}

/** A commit that another checkout of the same repository stands on without a branch. */
export interface WorktreeHead {
  readonly name: string;
  readonly commit: string;
}

/** What one look at a source saw, its files aside. */
export interface SourceView {
  /** Two looks with the same fingerprint saw the same, files included. */
  readonly fingerprint: string;
  readonly refs: {readonly carried: readonly CarriedRef[]; readonly notCarried: readonly RefNotCarried[]};
  readonly head: ManifestHead;
  readonly worktreeHeads: readonly WorktreeHead[];
  /** Absent for a plain folder. */
  readonly git?: SourceGit;
}

export interface SourceListing {
  readonly view: SourceView;
  readonly tracked: ReadonlyMap<string, TrackedEntry>;
  readonly untracked: readonly string[];
}

/** A file whose bytes are read from disk. The read is bound to the device and inode seen here. */
export interface DiskRecord {
  readonly source: "disk";
  readonly path: string;
  readonly mode: FileMode;
  readonly size: number;
  readonly dev: number;
  readonly ino: number;
  readonly tracked: boolean;
  /** Named like an SSH key: its first bytes decide whether it is one. */
  readonly probe: boolean;
}

/** A file whose content is the one that the index names. */
export interface CarriedRecord {
  readonly source: "index";
  readonly path: string;
  readonly mode: FileMode;
  readonly oid: string;
  readonly probe: boolean;
}

/** A credential file that stays behind because of its name. */
export interface WithheldFile {
  readonly path: string;
  readonly rule: CredentialRule;
}

/** What becomes of each file, decided before any content is read. */
export interface FileClassification {
  readonly withheld: readonly WithheldFile[];
  readonly disk: readonly DiskRecord[];
  readonly carried: readonly CarriedRecord[];
  /** Files that a filter program of the user's translates, and whose local edits stay behind. */
  readonly filteredNotCopied: readonly string[];
}

/** What the first bytes of a file tell, so that none of them need be kept. */
export interface HeadFindings {
  /** A private key begins here. */
  readonly privateKey: boolean;
  /** Git LFS keeps this content, or is told to keep content, elsewhere. */
  readonly lfs: boolean;
}

/** Only what later steps need: a large project has very many of these. */
export interface ReadDiskRecord
  extends Pick<DiskRecord, "source" | "path" | "mode" | "tracked" | "probe">,
    FileContent {
  /** A tracked credential that the last commit does not hold yet. */
  addedSinceHead?: true;
}

export interface ReadCarriedRecord extends CarriedRecord, HeadFindings {
  readonly bytes: number;
  readonly sha256: string;
}

export type FileRecord = ReadDiskRecord | ReadCarriedRecord;

/** What the copy holds in the end, each list sorted by the UTF-8 bytes of its paths. */
export interface FinishedRecords {
  readonly records: readonly FileRecord[];
  readonly withheld: readonly WithheldFile[];
  /** Files that stay behind because their content is a credential. */
  readonly contentWithheld: readonly string[];
}

export interface FullProjectExportPart {
  readonly name: FullProjectPartName;
  readonly file: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly mtimeMs: number;
}

/** What the user is told of a copy. Who uploads it adds the uploaded bytes. */
export type ExportReceipt = Omit<FullImportReceipt, "uploadedBytes" | "contentWithheldCount"> &
  Required<
    Pick<
      FullImportReceipt,
      "filteredNotCopied" | "foldersNotCopied" | "historyHoldsWithheld" | "contentWithheld"
    >
  >;

export interface FullProjectExport {
  readonly manifest: FullProjectManifest;
  /** Of the bytes of the manifest's file. */
  readonly manifestSha256: string;
  /** In upload order. */
  readonly parts: readonly FullProjectExportPart[];
  readonly summary: FullProjectSummary;
  readonly receipt: ExportReceipt;
  /** What `sourceFingerprint` answers as long as the source stays as it was copied. */
  readonly fingerprint: string;
  /** The number of the attempt that succeeded, from 1. */
  readonly attempts: number;
  /** The version of Git that made the copy. */
  readonly git: string;
}

export interface GitRunOptions {
  readonly cwd: string;
  /** The child's whole environment. */
  readonly env: Readonly<Record<string, string>>;
  readonly input?: string | Uint8Array;
  /** Exit statuses that count as success. */
  readonly ok?: readonly number[];
  /** Takes the output as it arrives; nothing is collected then. What it throws ends the run. */
  readonly onStdout?: (piece: Buffer) => void;
  readonly onStderr?: (text: string) => void;
  /** An open file that receives the output in place of this program. */
  readonly outputFile?: number;
  /** The command may run for long: it is limited by silence, not by its whole time. */
  readonly streamed?: boolean;
  /** More milliseconds of silence that a streamed command is allowed. */
  readonly patienceMs?: number;
  /** Without the flags in front. */
  readonly raw?: boolean;
  /** What an unexpected exit status means. */
  readonly failure?: GitFailureRule;
  readonly maxStdout?: number;
}

export interface GitAnswer {
  readonly code: number;
  readonly stdout: Buffer;
  readonly stderr: string;
}

/** What a read learns of a file. */
export interface FileContent extends HeadFindings {
  readonly bytes: number;
  readonly sha256: string;
  /** Git's id of the content. */
  readonly oid: string;
  /** The whole file was searched and is a credential. */
  readonly credentialContent: boolean;
  /** A link's text. */
  readonly content?: Uint8Array;
}

/** What one look at a source saw, its lists of files still as Git wrote them. */
export interface SourceLook extends SourceView {
  readonly staged: Buffer;
  readonly others: Buffer;
}
