import type {SessionBundle} from "#shared/service/records.ts";
import {openProject} from "#src/lib/app/projects/open-project.ts";
import {windowClaims} from "#src/lib/app/windows/window-claims.ts";
import {errorText, REQUEST_TIMEOUT_MS} from "#src/lib/service/api.ts";
import {createLatestRequest} from "#src/lib/state/latest-request.ts";
import {createStore} from "#src/lib/state/store.ts";
import {announcePanelOpen} from "../panel-events.ts";
import {findChannel, type HumanChatChannel, type HumanChatChannelRef} from "./chat-records.ts";

export interface ChatPanelState {
  readonly open: boolean;
  readonly view: HumanChatChannelRef["kind"];
  readonly selected: HumanChatChannelRef | null;
  /** The timeline is scrolled to its end. */
  readonly following: boolean;
  /** The focus is inside the panel. */
  readonly focused: boolean;
  readonly openError: string;
  /** A channel to open as soon as it is listed. */
  readonly pendingOpen: HumanChatChannelRef | null;
}

export interface ChatPanelOptions {
  readonly onJoinProject: (session: SessionBundle) => void;
  /** The panel has opened on a selection and should take the focus. */
  readonly onOpened: () => void;
}

/** Which conversation the chats panel shows, and its unsent drafts. */
export function createChatPanelController({onJoinProject, onOpened}: ChatPanelOptions) {
  const store = createStore<ChatPanelState>({
    open: false,
    view: "project",
    selected: null,
    following: true,
    focused: false,
    openError: "",
    pendingOpen: null,
  });
  let projectChannel: HumanChatChannelRef | null = null;
  /** The project that is being opened. Every navigation abandons it. */
  const openRequest = createLatestRequest();

  function navigate(fields: Partial<ChatPanelState>): void {
    openRequest.abort();
    store.patch(fields);
  }

  async function switchProject(id: string): Promise<void> {
    const signal = openRequest.next();
    try {
      const session = await openProject(id, {
        signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
      });
      if (!signal.aborted) onJoinProject(session);
    } catch (error) {
      if (!signal.aborted) store.patch({openError: errorText(error)});
    }
  }

  /** Another project's channel opens that project, and `setProject` then selects the channel. */
  function open(channel = projectChannel): void {
    const otherProjectId = channel?.kind === "project" && channel.id !== projectChannel?.id && channel.id;
    store.patch({pendingOpen: null, openError: ""});
    if (otherProjectId && windowClaims.showIfHeld(otherProjectId)) return;
    announcePanelOpen("human-chat");
    navigate({open: true});
    if (otherProjectId) return void switchProject(otherProjectId);
    store.patch({selected: channel, view: channel?.kind ?? "project", following: true});
    onOpened();
  }

  return {
    store,
    /** By channel key. A store of its own, so that typing re-renders only the composer. */
    drafts: createStore<Readonly<Record<string, string>>>({}),
    open,
    abortOpening: openRequest.abort,
    close: () => navigate({open: false, pendingOpen: null, focused: false}),
    showPeople: () => navigate({view: "friend", selected: null, pendingOpen: null}),

    /** Opens a channel that may not be listed yet, such as that of a friend who was just added. */
    openWhenListed(channel: HumanChatChannelRef, channels: readonly HumanChatChannel[]): void {
      const isListed = findChannel(channels, channel) !== undefined;
      open(isListed ? channel : projectChannel);
      if (!isListed) store.patch({view: channel.kind, selected: null, pendingOpen: channel});
    },

    setProject(id: string | undefined): void {
      projectChannel = id ? {kind: "project", id} : null;
      navigate({selected: projectChannel, view: "project", following: true});
    },
  };
}
