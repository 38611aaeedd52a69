import {createContext, use, useMemo} from "react";
import {isLive, type Member, type Thread} from "#shared/service/records.ts";
import {createStoreHook} from "../lib/state/use-store.ts";
import {useConnectionStatus, useRoom, useSharedFiles} from "../lib/studio/room/room-context.ts";
import {isForeignThread, isFreshWorkspace} from "../lib/studio/sessions/session-order.ts";
import type {StudioController} from "../lib/studio/state/studio-controller.ts";
import {currentFilePath} from "../lib/studio/state/studio-state.ts";

export const StudioContext = createContext<StudioController | null>(null);

/** The open project's ids, stores and operations. Stable, and subscribes to nothing. */
export function useStudio(): StudioController {
  const studio = use(StudioContext);
  if (!studio) throw new Error("Studio hooks must be used inside a StudioContext provider.");
  return studio;
}

/** Select a field, or pass `isConversationVisible` or `isWorkspaceVisible`. */
export const useStudioState = createStoreHook(() => useStudio().state);

/** The selected session, if the room lists it. */
export function useShownThread(): Thread | undefined {
  const threadId = useStudioState(state => state.threadId);
  return useRoom(room => room.threads.find(({id}) => id === threadId));
}

/** The shown session belongs to another member. */
export function useIsForeignSession(): boolean {
  return isForeignThread(useShownThread(), useStudio().memberId);
}

/** A reply of the shown session is streaming or queued. */
export function useSessionBusy(): boolean {
  const shownId = useStudioState(state => state.threadId);
  return useRoom(room =>
    room.messages.some(
      message => isLive(message) && message.role === "assistant" && message.threadId === shownId,
    ),
  );
}

/** The project is still empty, and copied conversations are about to fill it. */
export function useIsFreshWhileCopying(): boolean {
  const isCopying = useStudioState(state => state.conversationsCopying || state.conversationsCopied);
  return useRoom(room => isCopying && isFreshWorkspace(room));
}

/** The people present, each once; this member alone until the service has reported them. */
export function useMembers(): readonly Member[] {
  const member = useStudioState(state => state.member);
  const present = useConnectionStatus(status => status.members);
  return useMemo(() => {
    const distinct = present.filter(({id}, index) => present.findIndex(other => other.id === id) === index);
    return distinct.length > 0 ? distinct : [member];
  }, [present, member]);
}

/** The file that the code view shows, or "". */
export function useCurrentFile(): string {
  const filePath = useStudioState(state => state.filePath);
  const repository = useRoom(room => room.projectRepository);
  return useSharedFiles(files => currentFilePath(filePath, files, repository));
}
