import {ChangeSet, type Text} from "@codemirror/state";
import {diffTexts} from "#shared/text/text-diff.ts";

/** A text that the service sent may lack an edit that it has confirmed since. */
const SETTLE_MS = 1000;

interface RecentEdit {
  readonly undo: ChangeSet;
  readonly at: number;
}

/**
 * The user's last edits, newest last. When the service replaces the whole text, it may not have received them yet.
 * `hasUnsynced` returns whether any edit is still unconfirmed.
 */
export function createRecentEdits(hasUnsynced: () => boolean) {
  let edits: readonly RecentEdit[] = [];

  const dropSettled = () => {
    const now = performance.now();
    if (!hasUnsynced()) edits = edits.filter(({at}) => now - at < SETTLE_MS);
  };

  return {
    /** `doc` is the document before the edit. */
    add(changes: ChangeSet, doc: Text): void {
      dropSettled();
      edits = [...edits, {undo: changes.invert(doc), at: performance.now()}];
    },

    /** Call for each change that others made. */
    rebase(changes: ChangeSet): void {
      let remote = changes;
      edits = edits
        .toReversed()
        .map(({undo, at}) => {
          const rebased = {undo: undo.map(remote), at};
          remote = remote.map(undo);
          return rebased;
        })
        .toReversed();
    },

    /**
     * Returns the edits that `replacement` lacks, as changes of it. It was derived from one of the last states of
     * `doc`, most likely from the one that it differs least from.
     */
    missingFrom(replacement: Text, doc: Text): ChangeSet {
      dropSettled();
      if (edits.length === 0) return ChangeSet.empty(replacement.length);
      const target = replacement.toString();
      let [base, undone] = [doc, ChangeSet.empty(doc.length)];
      let [least, missing] = [Number.POSITIVE_INFINITY, undone];
      for (const edit of [undefined, ...edits.toReversed()]) {
        if (edit) [base, undone] = [edit.undo.apply(base), undone.compose(edit.undo)];
        const changes = diffTexts(base.toString(), target);
        const size = changes.reduce((sum, {from, to, insert}) => sum + to - from + insert.length, 0);
        if (size < least)
          [least, missing] = [size, undone.invert(doc).map(ChangeSet.of(changes, base.length))];
      }
      return missing;
    },
  };
}
