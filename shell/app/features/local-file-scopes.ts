import {type LocalFileScope, scopeKey} from "#shared/bridge/device.ts";
import {textOf} from "#shared/service/fields.ts";
import type {WindowPage} from "#shell/windows/platform-window.ts";

/**
 * Tracks which windows have shown which local-file sessions. A session's live access is released when the
 * last window that showed it is gone.
 */
export function createLocalFileScopes(release: (scope: LocalFileScope) => void) {
  const shown = new Map<WindowPage, Map<string, LocalFileScope>>();

  return {
    rememberLocalFiles(page: WindowPage, scope: unknown): void {
      const roomId = textOf(scope, "roomId");
      const threadId = textOf(scope, "threadId");
      if (roomId === undefined || threadId === undefined) return;
      const scopes = shown.get(page) ?? new Map<string, LocalFileScope>();
      shown.set(page, scopes.set(scopeKey({roomId, threadId}), {roomId, threadId}));
    },

    releaseLocalFiles(page: WindowPage): void {
      const scopes = shown.get(page) ?? new Map<string, LocalFileScope>();
      shown.delete(page);
      for (const [key, scope] of scopes) {
        if ([...shown.values()].some(others => others.has(key))) continue;
        try {
          release(scope);
        } catch {
          // A rejected scope never had access.
        }
      }
    },
  };
}
