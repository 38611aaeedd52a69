import {createContext, type ReactNode, use, useLayoutEffect, useMemo} from "react";
import type {ModelInfo} from "#shared/service/records.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  type ComposerController,
  createComposerController,
} from "#src/lib/studio/composer/composer-controller.ts";
import type {SessionSend} from "#src/lib/studio/composer/composer-core.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {useStudio, useStudioState} from "../studio-context.ts";

const ComposerContext = createContext<ComposerController | null>(null);

/** Owns the open project's drafts and sends. It also watches the session list, so that they outlive their session. */
export function ComposerProvider({children}: {readonly children: ReactNode}) {
  const studio = useStudio();
  const composer = useMemo(() => createComposerController(studio), [studio]);
  useLayoutEffect(() => studio.watchSessions(composer.unsentWork), [studio, composer]);
  useLayoutEffect(() => composer.watchDrafts(), [composer]);
  useLayoutEffect(() => composer.stopTyping, [composer]);
  return <ComposerContext value={composer}>{children}</ComposerContext>;
}

/** Stable, and subscribes to nothing. */
export function useComposer(): ComposerController {
  const composer = use(ComposerContext);
  if (!composer) throw new Error("Composer hooks must be used inside a ComposerProvider.");
  return composer;
}

/** The send in flight in the selected session. */
export function useSessionSend(): SessionSend | undefined {
  const threadId = useStudioState(state => state.threadId);
  return useStore(useComposer().state, state => state.sendingSessions.get(threadId));
}

/** The full catalog once it has loaded, and the room's models until then. */
export function useOfferedModels(): readonly ModelInfo[] {
  const catalog = useStore(useComposer().state, state => state.catalogModels);
  return useRoom(room => catalog ?? room.models);
}
