import type {Message} from "#shared/service/records.ts";

/** The hidden system message with which an imported history begins. */
export const isImportMarker = ({role, authorId, origin}: Message): boolean =>
  role === "system" && authorId === "lumora" && origin !== undefined;

/** The model is still writing this reply. */
export const isLiveStreamingReply = ({role, origin, status, modelCompletedAt}: Message): boolean =>
  status === "streaming" && role === "assistant" && !origin && !modelCompletedAt;

/** A steering message that the agent has not received, and that is not queued for a later run. */
export const isUndeliveredSteering = ({steering}: Message): boolean =>
  steering !== undefined && !steering.deliveredAt && steering.delivery !== "queued";

/** The service sent only the beginning of the text. */
export const isContentTruncated = ({truncated}: Message): boolean => (truncated?.content ?? 0) > 0;

export const hasText = (text: string): boolean => /\S/.test(text);
