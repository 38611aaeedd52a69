import {useEffect, useEffectEvent, useState} from "react";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import {Spinner} from "../kit/controls.tsx";
import {
  badgeClassName,
  INTERFACE_VERSION,
  OLD_SHELL_UPDATE_TEXT,
  type UpdateAction,
  updateErrorText,
  versionBadgeModel,
} from "../lib/app/updates/version-badge-model.ts";
import {bridge, isObjectValue, native} from "../lib/bridge.ts";

interface UpdateStates {
  readonly shell: NativeUpdateState | null;
  readonly page: InterfaceUpdateState | null;
  /** The shell could tell neither. */
  readonly unavailable: boolean;
}

/** Both updaters' states: as the shell pushes them, and as first read where no push came before the answer. */
function useUpdateStates(onPush: () => void): UpdateStates {
  const [states, setStates] = useState<UpdateStates>({shell: null, page: null, unavailable: false});
  const notePush = useEffectEvent(onPush);
  useEffect(() => {
    const offered = bridge();
    if (!offered) return;
    let isMounted = true;
    const pushed = {shell: false, page: false};
    const take = (kind: "shell" | "page") => (state: unknown) => {
      if (!isObjectValue(state)) return;
      pushed[kind] = true;
      setStates(known => ({...known, [kind]: state, unavailable: false}));
      notePush();
    };
    const stopPage = offered.onRendererState?.(take("page"));
    const stopShell = offered.onUpdateState?.(take("shell"));
    const read = async <State extends object>(ask: (() => Promise<State>) | undefined) => {
      const state = await ask?.().catch(() => null);
      return isObjectValue(state) ? state : null;
    };
    void Promise.all([read(offered.getRendererUpdateState), read(offered.getUpdateState)]).then(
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

/** The running beta version, and the button that brings a newer one. */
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
      const offered = bridge();
      const start = action === "apply-interface" ? offered?.applyRendererUpdate : offered?.installUpdate;
      const hasStarted: unknown = await start?.();
      if (hasStarted === undefined) throw new Error(OLD_SHELL_UPDATE_TEXT);
      // Once started, the window reloads or the program restarts: the badge stays busy until then.
      if (hasStarted !== true) setPending(null);
    } catch (failure) {
      setPending(null);
      setError(updateErrorText(failure));
    }
  };

  const {kind, label, title, action} = model;
  const face = {className: badgeClassName(kind), title, "aria-label": title};
  return (
    <span className="version-badge" aria-live="polite">
      {kind === "version" && (
        <span role="note" {...face}>
          {label}
        </span>
      )}
      {kind === "busy" && (
        <button type="button" disabled aria-busy="true" {...face}>
          <Spinner />
          {label}
        </button>
      )}
      {action && (
        <button type="button" className={face.className} title={title} onClick={() => run(action)}>
          {label}
        </button>
      )}
      {action && error && <span className="beta-version-badge-note">{error}</span>}
    </span>
  );
}
