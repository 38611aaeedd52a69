import {clamp} from "#src/lib/clamp.ts";
import type {PresencePane, PresencePointer, PresenceView} from "#src/lib/people/presence/presence-fields.ts";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";
import type {StudioCore} from "./studio-core.ts";
import {currentFilePath, isConversationVisible, isWorkspaceVisible} from "./studio-state.ts";

const POINTER_INTERVAL_MS = 50;

/** A position as fractions of a pane's box. */
interface PanePoint {
  readonly x: number;
  readonly y: number;
}

export const clampFraction = (value: number): number => clamp(value, 0, 1);

/** Converts viewport coordinates; undefined for a pane without a box. */
export function pointWithin(pane: Element, clientX: number, clientY: number): PanePoint | undefined {
  const {left, top, width, height} = pane.getBoundingClientRect();
  if (!width || !height) return undefined;
  return {x: clampFraction((clientX - left) / width), y: clampFraction((clientY - top) / height)};
}

/** Publishes this member's view and pointer to the other members. */
export function createPresencePublisher({connection, state}: StudioCore) {
  let reportedAt = Number.NEGATIVE_INFINITY;

  const publish = (field: "view" | "pointer", value: PresenceView | PresencePointer | null) => {
    const {provider} = connection.status.get();
    // Awareness broadcasts every write, even of an unchanged value.
    if (!shallowEqual(provider?.awareness?.getLocalState()?.[field] ?? null, value))
      provider?.setAwarenessField(field, value);
  };

  const viewIn = (pane: PresencePane): PresenceView => {
    const {threadId, filePath} = state.get();
    const {projectRepository} = connection.room.get();
    return {threadId, filePath: currentFilePath(filePath, connection.files.get(), projectRepository), pane};
  };

  /** A published pointer is only meaningful while none of this changes. */
  const readLayout = () => {
    const current = state.get();
    const view = connection.room.get().projectRepository ? "code" : current.view;
    const {narrow, sidebarShown, mobileSidebarOpen} = current;
    return {
      ...viewIn(isWorkspaceVisible(current) ? view : "chat"),
      provider: connection.status.get().provider,
      conversationVisible: isConversationVisible(current),
      view,
      narrow,
      sidebarShown,
      mobileSidebarOpen,
    };
  };

  return {
    /** Throttled. `locate` runs only for a move that is published, because measuring forces a layout. */
    reportPointer(pane: PresencePane, locate: () => PanePoint | undefined): void {
      const isVisible = pane === "chat" ? isConversationVisible : isWorkspaceVisible;
      const now = performance.now();
      if (!isVisible(state.get()) || now - reportedAt < POINTER_INTERVAL_MS) return;
      const point = locate();
      if (!point) return;
      reportedAt = now;
      const view = viewIn(pane);
      publish("view", view);
      // Alone, nobody would see it, and an hour of moves costs 50 MB.
      const {member} = state.get();
      if (connection.status.get().members.some(({id}) => id !== member.id))
        publish("pointer", {...view, ...point, at: Date.now()});
    },

    clearPointer: (): void => publish("pointer", null),

    /** Keeps the published view current. Returns a dispose function. */
    publishView(): () => void {
      let layout: ReturnType<typeof readLayout> | undefined;
      const update = () => {
        const next = readLayout();
        if (shallowEqual(next, layout)) return;
        layout = next;
        publish("view", viewIn(next.pane));
        publish("pointer", null);
      };
      update();
      const subscriptions = [state, connection.files, connection.status].map(store =>
        store.subscribe(update),
      );
      return () => {
        for (const unsubscribe of subscriptions) unsubscribe();
      };
    },
  };
}
