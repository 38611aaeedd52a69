import * as z from "zod/mini";
import type {ConnectError, GithubResolution} from "#shared/bridge/tobble.ts";
import {nonEmptyString} from "#shared/service/lenient.ts";
import {untilAborted} from "#shared/until-aborted.ts";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {privateRepositoryName} from "../folder-names.ts";
import {
  findCheckout,
  hasGithubBridge,
  type ImportCheckout,
  ignoreFailure,
  suitsGithub,
} from "../import-bridge.ts";
import {GithubStepError, ImportCancelled, type StepGuard, throwIfInterrupted} from "../import-failures.ts";
import type {ImportStage} from "../import-stages.ts";

const id = z.int().check(z.positive());
const fullName = {owner: nonEmptyString, name: nonEmptyString};

const resolutionSchema = z
  .object({
    repository: z.object({id, ...fullName, private: z.boolean(), defaultBranch: nonEmptyString}),
    project: z.nullish(z.object({repositoryId: id, installationId: id, ...fullName, roomId: nonEmptyString})),
  })
  .check(
    z.refine(
      ({repository, project}) =>
        !project || isSameRepository(repository, {...project, id: project.repositoryId}),
    ),
  );

interface RepositoryIdentity {
  readonly id: number;
  readonly owner: string;
  readonly name: string;
}

export function isSameRepository(a: RepositoryIdentity, b: RepositoryIdentity | null): boolean {
  return a.id === b?.id && a.owner === b.owner && a.name === b.name;
}

export interface GithubLinkOptions extends StepGuard {
  readonly bridge: ShellBridge | undefined;
  readonly checkout: ImportCheckout;
  /** Allows creating a private repository for a folder without a remote. */
  readonly createPrivate: boolean;
  readonly onStage: (stage: ImportStage) => void;
}

const stepError = ({message, retryable}: ConnectError, fallback: string) =>
  new GithubStepError(message || fallback, {retryable: retryable !== false});

/** Awaits a bridge call, but throws as soon as the signal aborts: the user may never finish authorizing. */
function interruptible<Result>(guard: StepGuard, call: Promise<Result>): Promise<Result> {
  return untilAborted(call, guard.signal).finally(() => throwIfInterrupted(guard));
}

/**
 * Has the shell find or create the folder's GitHub repository, which may involve authorizing in the browser.
 * Returns undefined if GitHub is not offered for this folder.
 */
export async function prepareGithubLink(options: GithubLinkOptions): Promise<GithubResolution | undefined> {
  const {bridge, checkout, createPrivate, onStage} = options;
  const isSuitable = createPrivate ? suitsGithub(checkout) : checkout.remote === "github";
  if (!hasGithubBridge(bridge) || !checkout.id || !isSuitable) return undefined;
  throwIfInterrupted(options);

  onStage({stage: "checking-github"});
  const {available, error} = await interruptible(options, bridge.getTobbleGithubConnection());
  if (error?.code === "GITHUB_CANCELLED" || error?.code === "CANCELLED") throw new ImportCancelled();
  if (error) throw stepError(error, "Could not check your GitHub connection. Try again.");
  if (!available) return undefined;

  // An earlier attempt may have given the folder a remote since it was listed.
  const isNew =
    checkout.remote === "none" &&
    (await interruptible(options, findCheckout(bridge, checkout.path)))?.remote !== "github";
  onStage({stage: "waiting-for-github"});
  const outcome = await interruptible(
    options,
    isNew
      ? bridge.prepareTobbleGithubProject(checkout.id, {
          createPrivate: {name: privateRepositoryName(checkout.path)},
        })
      : bridge.prepareTobbleGithubProject(checkout.id),
  ).finally(() => {
    if (options.signal.aborted) bridge.cancelTobbleGithubProject(checkout.id).catch(ignoreFailure);
  });
  if (!outcome.ok)
    throw outcome.error.code === "CANCELLED"
      ? new ImportCancelled()
      : stepError(outcome.error, "Could not connect GitHub. Try again.");
  if (!resolutionSchema.safeParse(outcome.value).success || (isNew && !outcome.value.repository.private))
    throw new GithubStepError("GitHub returned an invalid project link. Try again.", {retryable: false});
  return outcome.value;
}
