import type {Store} from "#src/lib/state/store.ts";
import type {WorkspacePreferences} from "#src/lib/workspace/preferences/workspace-preferences.ts";
import type {RoomConnection} from "../room/room-stores.ts";
import type {NoticeKey, StudioNotice} from "./notices.ts";
import type {StudioState} from "./studio-state.ts";

/** What the user picked in the mobile sidebar, which decides where the focus goes when it closes. */
export type SidebarPick = "session" | "workspace";

/** What the Studio's groups of operations share. */
export interface StudioCore {
  readonly connection: RoomConnection;
  readonly state: Store<StudioState>;
  readonly token: string;
  readonly save: (patch: WorkspacePreferences) => void;
  readonly closeMobileSidebar: (pick?: SidebarPick) => void;
  readonly keepAtBottom: () => void;
  /** Applies a change of the session, the file or the panes that the user has not asked for. */
  readonly replaceScreen: (fields: Partial<StudioState>) => void;
  /** Shows a notice above the composer, in place of the owner's previous one for the same session. */
  readonly showNotice: (notice: StudioNotice) => void;
  readonly removeNotice: (key: NoticeKey) => void;
}
