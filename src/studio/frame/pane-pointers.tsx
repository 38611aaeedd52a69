import {usePersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import type {PresencePane} from "#src/lib/people/presence/presence-fields.ts";
import {usePresence} from "#src/lib/studio/room/room-context.ts";
import {isConversationVisible, isWorkSurfaceVisible} from "#src/lib/studio/state/studio-state.ts";
import {RemotePointers} from "#src/people/presence/remote-pointer-layer.tsx";
import {useCurrentFile, useShownThread, useStudio, useStudioState} from "../studio-context.ts";

/** The only subscriber to all of presence, so that a remote pointer re-renders nothing else. */
export function PanePointers({pane}: {readonly pane: PresencePane}) {
  const {accountId, memberId} = useStudio();
  const {showRemotePointers} = usePersonalCustomization(accountId);
  const isOnScreen = useStudioState(pane === "chat" ? isConversationVisible : isWorkSurfaceVisible);
  return (
    <RemotePointers
      presence={usePresence()}
      memberId={memberId}
      pane={pane}
      threadId={useShownThread()?.id}
      filePath={useCurrentFile()}
      hidden={!showRemotePointers || !isOnScreen}
    />
  );
}
