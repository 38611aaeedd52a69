import type {Message} from "#shared/service/records.ts";

/** The optimistic copy of a message that is being sent. */
export interface PendingSend {
  /** Every message that the room held when the send began. None of them can be the service's copy. */
  readonly previousIds: ReadonlySet<string>;
  /** Its id is the submission's client id. */
  readonly message: Message;
}

const attachmentIds = ({attachments = []}: Message) => JSON.stringify(attachments.map(({id}) => id));

/** The service's copy has a different id, so it is matched by content. */
export const isSameSubmission = (local: Message, other: Message): boolean =>
  other.role === "user" &&
  other.threadId === local.threadId &&
  other.authorId === local.authorId &&
  other.content === local.content &&
  attachmentIds(other) === attachmentIds(local);

/** Returns the optimistic message to show, until the service's copy appears in the transcript. */
export function reconcilePendingSend(
  pendingSend: PendingSend | undefined,
  selectedId: string,
  shownMessages: readonly Message[],
): {readonly clearComposer: boolean; readonly message: Message | undefined} {
  if (pendingSend?.message.threadId !== selectedId) return {clearComposer: false, message: undefined};
  const {previousIds, message} = pendingSend;
  const hasArrived = shownMessages.some(
    shown => !previousIds.has(shown.id) && isSameSubmission(message, shown),
  );
  return {clearComposer: true, message: hasArrived ? undefined : message};
}
