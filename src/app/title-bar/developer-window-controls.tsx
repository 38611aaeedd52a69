import {AppWindow, ChevronDown} from "lucide-react";
import {type KeyboardEvent, useEffect, useRef, useState} from "react";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {Button, ErrorLine, Spinner} from "#src/kit/controls.tsx";
import {useEscape} from "#src/kit/hooks/use-escape.ts";
import {useOutsideInteraction} from "#src/kit/hooks/use-outside-interaction.ts";
import {type AccountWindowState, isAccountWindowState} from "#src/lib/app/windows/account-window-state.ts";
import {bridge} from "#src/lib/bridge.ts";
import {errorText} from "#src/lib/service/api.ts";
import {useAction} from "#src/lib/service/use-action.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import "#src/kit/pickers/pickers.css";
import "./developer-window-controls.css";

const TEST_SLOTS = [1, 2] as const;

type TestSlot = (typeof TEST_SLOTS)[number];
type WindowAction = "window" | "mode" | TestSlot;

/** The title bar menu for extra account windows and, in developer mode, test accounts. */
export function DeveloperWindowControls() {
  const shell = bridge();
  const isOffered =
    shell?.getAccountWindowState && shell.createAccountWindow && shell.setWindowDevelopmentMode;
  return isOffered ? <WindowOptions /> : null;
}

async function readWindowState(): Promise<AccountWindowState> {
  const state = await bridge()?.getAccountWindowState?.();
  if (!isAccountWindowState(state)) throw new Error("Window controls are unavailable. Try again.");
  return state;
}

function useWindowOptions(onDone: () => void) {
  const {
    data: state,
    error: readError,
    refreshing,
    reload,
    setData: setState,
  } = useResource([], readWindowState);
  const [lastAction, setLastAction] = useState<WindowAction | null>(null);

  useEffect(
    () =>
      bridge()?.onAccountWindowState?.(pushed => {
        if (isAccountWindowState(pushed)) setState(pushed);
      }),
    [setState],
  );

  const perform = async (next: WindowAction) => {
    setLastAction(next);
    const shell = bridge();
    if (next === "window") {
      if (!textOf(await shell?.createAccountWindow?.(), "windowId"))
        throw new Error("The new window could not be opened.");
      onDone();
    } else if (next === "mode") {
      const result = await shell?.setWindowDevelopmentMode?.(!state?.developmentMode);
      if (!isAccountWindowState(result)) throw new Error("Developer mode could not be updated.");
      setState(result);
    } else {
      if (typeof fieldOf(await shell?.signInDevelopmentAccount?.(next), "openedWindow") !== "boolean")
        throw new Error("The test account could not be opened.");
      onDone();
    }
  };

  const {run, pending, error, clearError} = useAction(perform);

  return {
    state,
    action: pending ? lastAction : null,
    error: error || (readError === undefined || refreshing ? "" : errorText(readError)),
    retry(): void {
      clearError();
      void reload();
    },
    run,
  };
}

function WindowOptions() {
  const [isOpen, setOpen] = useState(false);
  const container = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const {state, action, error, retry, run} = useWindowOptions(() => setOpen(false));
  const isDevelopment = state?.developmentMode === true;
  const title = isDevelopment ? "Window options · Developer mode is on" : "Window options";

  const closeAndReturn = () => {
    setOpen(false);
    trigger.current?.focus();
  };
  useEscape("dialog", closeAndReturn, isOpen);
  useOutsideInteraction(
    target => container.current?.contains(target) === true,
    () => setOpen(false),
    isOpen,
  );
  useEffect(() => {
    const first = ".developer-window-panel :is(button, input):enabled";
    if (isOpen) container.current?.querySelector<HTMLElement>(first)?.focus();
  }, [isOpen]);

  const openByKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowDown") return;
    event.preventDefault();
    setOpen(true);
  };

  return (
    <div ref={container} className="developer-window-controls">
      <button
        ref={trigger}
        type="button"
        className={isDevelopment ? "developer-window-trigger is-development" : "developer-window-trigger"}
        aria-label={isDevelopment ? "Window options · Dev" : "Window options"}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        title={title}
        onClick={() => setOpen(!isOpen)}
        onKeyDown={openByKey}
      >
        {isDevelopment && <span className="developer-window-indicator">Dev</span>}
        <ChevronDown size={15} />
      </button>
      {isOpen && (
        <div
          role="dialog"
          aria-label="Window options"
          aria-busy={action !== null}
          className="floating-surface developer-window-panel"
        >
          <button
            type="button"
            className="menu-item developer-window-action"
            disabled={action !== null}
            onClick={() => run("window")}
          >
            {action === "window" ? <Spinner /> : <AppWindow size={16} />}
            New window
          </button>
          <label className="menu-item developer-window-mode">
            <input
              type="checkbox"
              checked={isDevelopment}
              disabled={!state || action !== null}
              onChange={() => run("mode")}
            />
            Enable dev mode
            {action === "mode" && <Spinner />}
          </label>
          {state?.developmentMode && <TestAccounts state={state} action={action} onRun={run} />}
          {error && (
            <div className="developer-window-error">
              <ErrorLine onRetry={state ? undefined : retry}>{error}</ErrorLine>
            </div>
          )}
        </div>
      )}
    </div>
  );
}

interface TestAccountsProps {
  readonly state: AccountWindowState;
  readonly action: WindowAction | null;
  readonly onRun: (slot: TestSlot) => void;
}

function TestAccounts({state, action, onRun}: TestAccountsProps) {
  const canOpen = bridge()?.signInDevelopmentAccount !== undefined;
  const note = !canOpen
    ? "Update the app to use test accounts."
    : !state.canUseTestAccounts && "Sign in to your regular account in the main window to use test accounts.";
  return (
    <section className="developer-window-testing">
      <h2>Developer mode</h2>
      <p>
        {state.isPrimaryWindow
          ? "Test accounts open in separate windows. Sign in to your regular account here first."
          : "Choose a test account for this window."}
      </p>
      <div className="developer-window-test-accounts">
        {TEST_SLOTS.map(slot => (
          <Button
            key={slot}
            disabled={action !== null || !canOpen || !state.canUseTestAccounts}
            busy={action === slot && `Test Tobble ${slot}`}
            onClick={() => onRun(slot)}
          >
            Test Tobble {slot}
          </Button>
        ))}
      </div>
      {note && <p className="developer-window-note">{note}</p>}
    </section>
  );
}
