/*
 * Defines the stages an import passes through, with their visible labels, their announcements and
 * whether they can be cancelled. Progress reports from the shell are mapped to stages by
 * uploadStageFor, whose result can go straight to the label and announcement functions. No state
 * is kept here, so the caller has to hold the last percentage and pass it in again.
 */
import type {FullImportProgress} from "#shared/bridge/project-copies.ts";

/**
 * The keys are the source of ImportStageName. A stage added here joins the last member of
 * ImportStage, which carries no data, and cannot be cancelled until it is listed in CANCELLABLE.
 */
const STAGE_TEXTS = {
  reading: {label: "Reading folder…", announcement: "Reading folder"},
  "copying-files": {label: "Copying files…", announcement: "Copying files"},
  waiting: {label: "Copying paused", announcement: "Copying paused"},
  "finishing-files": {label: "Copying files… 100%", announcement: "Copying files"},
  "copying-conversations": {label: "Copying conversations…", announcement: "Copying conversations"},
  connecting: {label: "Connecting…", announcement: "Connecting"},
  converting: {label: "Preserving imported work…", announcement: "Preserving imported work"},
  "checking-github": {label: "Checking GitHub connection…", announcement: "Checking GitHub connection"},
  "waiting-for-github": {label: "Waiting for GitHub…", announcement: "Waiting for GitHub"},
  opening: {label: "Opening…", announcement: "Opening project"},
} as const;

export type ImportStageName = keyof typeof STAGE_TEXTS;

export type ImportStage =
  | {readonly stage: "copying-files"; readonly percent: number | null}
  | {readonly stage: "copying-conversations"; readonly done: number; readonly total: number | null}
  /** The copy continues by itself once the user has removed the reason. */
  | {readonly stage: "waiting"; readonly reason: string}
  | {readonly stage: Exclude<ImportStageName, "copying-files" | "copying-conversations" | "waiting">};

/** "connecting" is cancelled through Tobble Connect instead. */
const CANCELLABLE: readonly ImportStageName[] = [
  "reading",
  "copying-files",
  "waiting",
  "checking-github",
  "waiting-for-github",
  "converting",
];

export const isCancellableStage = ({stage}: ImportStage): boolean => CANCELLABLE.includes(stage);

export function importStageLabel(progress: ImportStage): string {
  const {label} = STAGE_TEXTS[progress.stage];
  if (progress.stage === "copying-files" && progress.percent !== null) return `${label} ${progress.percent}%`;
  // Shows the conversation being copied, not the number finished: 2 done of 5 reads "3 of 5". The
  // minimum stops 5 done from reading "6 of 5", and a total of null or 0 leaves the bare label.
  if (progress.stage === "copying-conversations" && progress.total)
    return `${label} ${Math.min(progress.done + 1, progress.total)} of ${progress.total}`;
  return label;
}

/** The text for screen readers, which omits the counts so that it is announced once per stage. */
export const importAnnouncement = ({stage}: ImportStage): string => STAGE_TEXTS[stage].announcement;

/** The percentage never goes back, and reaches 100 only during verification. Undefined keeps the current stage. */
export function uploadStageFor(
  {stage, completedBytes, totalBytes, error}: FullImportProgress,
  lastPercent: number,
): ImportStage | undefined {
  // Must come before the stage checks below, which would report the same stages as normal progress
  // and hide the reason for the pause.
  if (error && (stage === "uploading" || stage === "verifying"))
    return {stage: "waiting", reason: error.message};
  if (stage === "reading" || stage === "packing") return {stage: "reading"};
  if (stage === "verifying" || stage === "complete") return {stage: "finishing-files"};
  if (stage !== "uploading") return undefined;
  // A total of zero or a non-finite number cannot give a percentage, so the last one stays. A last
  // percentage of 0 becomes null, which shows no number.
  if (!(Number.isFinite(totalBytes) && totalBytes > 0 && Number.isFinite(completedBytes)))
    return {stage: "copying-files", percent: lastPercent || null};
  // Scaled to 99, so half the bytes give floor(49.5) = 49 and all of them give 99. The 100% is
  // part of the "finishing-files" label.
  const percent = Math.min(99, Math.floor((99 * completedBytes) / totalBytes));
  return {stage: "copying-files", percent: Math.max(percent, lastPercent)};
}
