import {ChangeSet, type Text} from "@codemirror/state";
import {diffTexts} from "#shared/text/text-diff.ts";

/** The part of the collaboration provider that counts the edits that the service has yet to confirm. */
export interface EditConfirmations {
  /** False from the loss of the connection until the document is in sync again. */
  readonly synced: boolean;
  readonly unsyncedChanges: number;
  on(event: "unsyncedChanges", listener: () => void): unknown;
  off(event: "unsyncedChanges", listener: () => void): unknown;
}

/** Tracks the user's edits until the service confirms them: a text that replaces the whole file lacks them. */
export function trackUnconfirmedEdits(provider: EditConfirmations) {
  /** Newest last. */
  let undos: readonly ChangeSet[] = [];
  const undoAll = (length: number) =>
    undos.toReversed().reduce((all, undo) => all.compose(undo), ChangeSet.empty(length));

  const onCount = () => {
    const {synced, unsyncedChanges} = provider;
    const latest = undos.at(-1);
    // A provider that reconnects sends all of them again as one change.
    if (!synced && latest) undos = [undoAll(latest.length)];
    undos = undos.slice(Math.max(0, undos.length - unsyncedChanges));
  };
  provider.on("unsyncedChanges", onCount);

  return {
    /** Call before the edit is sent. `doc` is the document before the edit. */
    add(changes: ChangeSet, doc: Text): void {
      undos = [...undos, changes.invert(doc)];
    },

    /** Call for each change that others made. */
    rebase(changes: ChangeSet): void {
      let remote = changes;
      undos = undos
        .toReversed()
        .map(undo => {
          const rebased = undo.map(remote);
          remote = remote.map(undo);
          return rebased;
        })
        .toReversed();
    },

    /** Forgets all edits, and returns them as changes of the text that replaces `doc`. */
    takeFor(replacement: Text, doc: Text): ChangeSet {
      if (undos.length === 0) return ChangeSet.empty(replacement.length);
      const undone = undoAll(doc.length);
      undos = [];
      const base = undone.apply(doc);
      const changes = ChangeSet.of(diffTexts(base.toString(), replacement.toString()), base.length);
      return undone.invert(doc).map(changes);
    },

    dispose(): void {
      provider.off("unsyncedChanges", onCount);
    },
  };
}
