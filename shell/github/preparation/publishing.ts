import type {CarriedRef} from "#shared/complete-copy/manifest-records.ts";
import type {GitTransport} from "../brokers/git-credential-broker.ts";
import type {CreationAttempt} from "./attempt.ts";
import {type CreationReceipt, defaultBranchOf, type PublishedRef} from "./creation-records.ts";
import {PreparationError} from "./errors.ts";
import {NO_COMMIT} from "./git-runner.ts";
import {hasNoCommits} from "./project-state.ts";
import {saveBranch} from "./save-branch.ts";

export interface PublishOptions {
  /** A bare repository built from the capture. */
  readonly mirror: string;
  readonly carriedRefs: readonly CarriedRef[];
  readonly receipt: CreationReceipt;
  readonly transport: GitTransport;
}

/**
 * Publishes the captured branches and tags in one atomic push. A creation pushes at most once: if the outcome was
 * lost, only finding every ref on the remote lets it continue.
 */
export async function publish(attempt: CreationAttempt, options: PublishOptions): Promise<void> {
  const {git, creation, signal} = attempt;
  const {mirror, receipt, transport} = options;
  const refs = await refsToPublish(attempt, options);
  if (refs.length === 0) throw new PreparationError("nothingToPublish");

  const readRemote = async () => {
    const listing = await git.relay(transport, "--git-dir", mirror, "ls-remote", "--refs", transport.url);
    return new Map(parseRefs(listing).map(({name, oid}) => [name, oid]));
  };
  const holdsAll = (remote: ReadonlyMap<string, string>) =>
    refs.every(({name, oid}) => remote.get(name) === oid);

  const remote = await readRemote();
  if (refs.some(({name, oid}) => remote.has(name) && remote.get(name) !== oid))
    throw new PreparationError("remoteChanged");
  if (!holdsAll(remote)) {
    if (await creation.hasLogged("push-request")) throw new PreparationError("earlierPushUnknown");
    await attempt.assertSource();
    await creation.log({phase: "push-request", repositoryId: receipt.id, refs});
    const refspecs = ["refs/heads/*:refs/heads/*", "refs/tags/*:refs/tags/*"];
    // A failed push may still have been applied; the remote's refs decide.
    await git
      .relay(transport, "--git-dir", mirror, "push", "--atomic", transport.url, ...refspecs)
      .catch(() => signal.throwIfAborted());
    await attempt.assertAccount();
    if (!holdsAll(await readRemote())) throw new PreparationError("pushUnknown");
  }
  await creation.log({phase: "published", repositoryId: receipt.id, refs});
}

/** Gives work that is on no branch a branch in the mirror, and lists the mirror's branches and tags. */
async function refsToPublish(
  {git, folder, capture: {head, working}}: CreationAttempt,
  {mirror, carriedRefs, receipt}: PublishOptions,
): Promise<readonly PublishedRef[]> {
  const create = (name: string) =>
    git.local("--git-dir", mirror, "update-ref", name, working.commit, NO_COMMIT);
  if (working.kind === "snapshot" || head.kind === "detached") {
    const name = saveBranch(folder, head);
    if (carriedRefs.some(ref => ref.name === name)) throw new PreparationError("savedBranchExists");
    await create(name);
  }
  if (hasNoCommits({head, refs: carriedRefs})) await create(defaultBranchOf(receipt));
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
