import {useEffect, useEffectEvent, useState} from "react";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import {Spinner} from "#src/kit/controls.tsx";
import {
  badgeClassName,
  INTERFACE_VERSION,
  OLD_SHELL_UPDATE_TEXT,
  type UpdateAction,
  updateErrorText,
  versionBadgeModel,
} from "#src/lib/app/updates/version-badge-model.ts";
import {bridge, isObjectValue, native} from "#src/lib/bridge.ts";

interface UpdateStates {
  readonly shell: NativeUpdateState | null;
  readonly page: InterfaceUpdateState | null;
  /** Neither updater reported a state. */
  readonly unavailable: boolean;
}

/** Subscribes to both updaters. A pushed state wins over the initial read if the two race. */
function useUpdateStates(onPush: () => void): UpdateStates {
  const [states, setStates] = useState<UpdateStates>({shell: null, page: null, unavailable: false});
  const notePush = useEffectEvent(onPush);
  useEffect(() => {
    const shellBridge = bridge();
    if (!shellBridge) return;
    let isMounted = true;
    const pushed = {shell: false, page: false};
    const applyPush = (kind: "shell" | "page") => (state: unknown) => {
      if (!isObjectValue(state)) return;
      pushed[kind] = true;
      setStates(known => ({...known, [kind]: state, unavailable: false}));
      notePush();
    };
    const stopPage = shellBridge.onRendererState?.(applyPush("page"));
    const stopShell = shellBridge.onUpdateState?.(applyPush("shell"));
    const read = async <State extends object>(getState: (() => Promise<State>) | undefined) => {
      const state = await getState?.().catch(() => null);
      return isObjectValue(state) ? state : null;
    };
    void Promise.all([read(shellBridge.getRendererUpdateState), read(shellBridge.getUpdateState)]).then(
      ([page, shell]) => {
        if (!isMounted) return;
        setStates(known => ({
          page: pushed.page ? known.page : page,
          shell: pushed.shell ? known.shell : shell,
          unavailable: !page && !shell && !pushed.page && !pushed.shell,
        }));
      },
    );
    return () => {
      isMounted = false;
      stopPage?.();
      stopShell?.();
    };
  }, []);
  return states;
}

/** Shows the beta version, or an update button when one is ready. */
export function VersionBadge() {
  const [pending, setPending] = useState<UpdateAction | null>(null);
  const [error, setError] = useState<string | null>(null);
  const {shell, page, unavailable} = useUpdateStates(() => setError(null));
  const build = {desktop: native, version: INTERFACE_VERSION, unavailable};
  const model = versionBadgeModel(shell, page, {pending, error}, build);
  if (!model) return null;

  const run = async (action: UpdateAction) => {
    if (pending) return;
    setPending(action);
    setError(null);
    try {
      const shellBridge = bridge();
      const start =
        action === "apply-interface" ? shellBridge?.applyRendererUpdate : shellBridge?.installUpdate;
      const hasStarted: unknown = await start?.();
      if (hasStarted === undefined) throw new Error(OLD_SHELL_UPDATE_TEXT);
      // Once started, the window reloads or the application restarts: the badge stays busy until then.
      if (hasStarted !== true) setPending(null);
    } catch (failure) {
      setPending(null);
      setError(updateErrorText(failure));
    }
  };

  const {kind, label, title, action} = model;
  const attributes = {className: badgeClassName(kind), title, "aria-label": title};
  return (
    <span className="version-badge" aria-live="polite">
      {kind === "version" && (
        <span role="note" {...attributes}>
          {label}
        </span>
      )}
      {kind === "busy" && (
        <button type="button" disabled aria-busy="true" {...attributes}>
          <Spinner />
          {label}
        </button>
      )}
      {action && (
        <button type="button" className={attributes.className} title={title} onClick={() => run(action)}>
          {label}
        </button>
      )}
      {action && error && (
        <span className="beta-version-badge-note" title={error}>
          {error}
        </span>
      )}
    </span>
  );
}
