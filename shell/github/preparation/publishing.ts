import type {GitTransport} from "../brokers/git-credential-broker.ts";
import type {CreationAttempt, ProjectSnapshot} from "./attempt.ts";
import {type CreationReceipt, defaultBranchOf, type PublishedRef} from "./creation-records.ts";
import {PreparationError} from "./errors.ts";
import {type GitRunner, NO_COMMIT} from "./git-runner.ts";
import {hasNoCommits} from "./project-state.ts";
import {saveBranch} from "./save-branch.ts";

export interface PublishOptions {
  readonly snapshot: ProjectSnapshot;
  readonly receipt: CreationReceipt;
  readonly transport: GitTransport;
  /** Throws if the project's branches or tags differ from the snapshot's. */
  readonly assertSource: () => Promise<void>;
}

/** `mirror` is any bare repository. */
export const readRemoteRefs = async (git: GitRunner, mirror: string, transport: GitTransport) =>
  parseRefs(await git.listRemote(transport, mirror));

/**
 * Publishes the project's branches and tags in one atomic push. An interrupted attempt may have pushed an earlier state,
 * which is replaced. Whatever anyone else has pushed is not.
 */
export async function publish(attempt: CreationAttempt, options: PublishOptions): Promise<void> {
  const {git, creation, signal} = attempt;
  const {snapshot, receipt, transport, assertSource} = options;
  const {mirror} = snapshot;
  const refs = await refsToPublish(attempt, snapshot, receipt);
  if (refs.length === 0) throw new PreparationError("nothingToPublish");

  const wanted = new Map(refs.map(({name, oid}) => [name, oid]));
  const readRemote = async () => {
    const remote = await readRemoteRefs(git, mirror, transport);
    const present = remote.filter(({name}) => wanted.has(name));
    const outdated = present.filter(({name, oid}) => wanted.get(name) !== oid);
    return {outdated, isComplete: present.length === refs.length && outdated.length === 0};
  };

  const {outdated, isComplete} = await readRemote();
  if (!(await creation.hasPushed(outdated))) throw new PreparationError("remoteChanged");
  if (!isComplete) {
    await assertSource();
    await creation.log({phase: "push-request", repositoryId: receipt.id, refs});
    // The remote refuses the push if one of them has changed since it was read.
    const leases = outdated.map(({name, oid}) => `--force-with-lease=${name}:${oid}`);
    const refspecs = ["refs/heads/*:refs/heads/*", "refs/tags/*:refs/tags/*"];
    // A failed push may still have been applied; the remote's refs decide.
    await git
      .push(transport, mirror, ...leases, transport.url, ...refspecs)
      .catch(() => signal.throwIfAborted());
    await attempt.assertAccount();
    if (!(await readRemote()).isComplete) throw new PreparationError("pushUnknown");
  }
  await creation.log({phase: "published", repositoryId: receipt.id, refs});
}

/** Gives work that is on no branch a branch in the mirror, and lists the mirror's branches and tags. */
async function refsToPublish(
  {git, folder}: CreationAttempt,
  {mirror, manifest}: ProjectSnapshot,
  receipt: CreationReceipt,
): Promise<readonly PublishedRef[]> {
  const {head, refs, working} = manifest;
  const create = (name: string) =>
    git.local("--git-dir", mirror, "update-ref", name, working.commit, NO_COMMIT);
  if (working.kind === "snapshot" || head.kind === "detached") {
    const name = saveBranch(folder, head);
    if (refs.some(ref => ref.name === name)) throw new PreparationError("savedBranchExists");
    await create(name);
  }
  if (hasNoCommits(manifest)) await create(defaultBranchOf(receipt));
  const format = "--format=%(objectname)%09%(refname)";
  return parseRefs(await git.local("--git-dir", mirror, "for-each-ref", format, "refs/heads", "refs/tags"));
}

/** Parses "<id> TAB <name>" lines. */
function parseRefs(listing: string): PublishedRef[] {
  return listing.split("\n").flatMap(line => {
    const [oid, name] = line.split("\t");
    return oid && name ? [{name, oid}] : [];
  });
}
