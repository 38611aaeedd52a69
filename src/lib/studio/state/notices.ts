/** Who shows a notice and removes it again. Each has at most one per session, and one about the project. */
type NoticeOwner = "message" | "answer" | "stop" | "new-session" | "shared-edits";

export interface NoticeKey {
  readonly owner: NoticeOwner;
  /** The session that it is about; none if it is about the project. */
  readonly threadId?: string;
}

/** Something that went wrong, shown above the composer. */
export interface StudioNotice extends NoticeKey {
  readonly text: string;
  /** The text while another session is on screen. Without it, the notice is shown in its own session only. */
  readonly elsewhere?: string;
}

const isFor =
  ({owner, threadId}: NoticeKey) =>
  (notice: StudioNotice): boolean =>
    notice.owner === owner && notice.threadId === threadId;

/** Returns its input if there is nothing to remove. */
export const withoutNotice = (notices: readonly StudioNotice[], key: NoticeKey): readonly StudioNotice[] =>
  notices.some(isFor(key)) ? notices.filter(notice => !isFor(key)(notice)) : notices;

export const withNotice = (
  notices: readonly StudioNotice[],
  notice: StudioNotice,
): readonly StudioNotice[] => [...withoutNotice(notices, notice), notice];

/** The notice's text while a session is on screen; undefined if it does not matter there. */
export const noticeText = (notice: StudioNotice, shownThreadId: string): string | undefined =>
  notice.threadId === undefined || notice.threadId === shownThreadId ? notice.text : notice.elsewhere;
