import {onTestFinished} from "vitest";
import {type BridgeEvents, SUBSCRIPTIONS} from "#shared/bridge/contract.ts";
import type {ShellBridge} from "../lib/bridge.ts";

type Subscription = keyof typeof SUBSCRIPTIONS;
type Payload<Name extends Subscription> = BridgeEvents[(typeof SUBSCRIPTIONS)[Name]];

/**
 * Installs `window.orbelle` until the test ends, with every subscription and only the given operations. `native`
 * is fixed when the page loads and stays false; code under test should call `bridge()` or take it as a prop.
 */
export function fakeBridge(members: ShellBridge = {}) {
  const events = new EventTarget();

  const subscribe = (name: string) => (listener: (payload: unknown) => void) => {
    const forward = (event: Event) => event instanceof CustomEvent && listener(event.detail);
    events.addEventListener(name, forward);
    return () => events.removeEventListener(name, forward);
  };

  const subscriptions = Object.fromEntries(Object.keys(SUBSCRIPTIONS).map(name => [name, subscribe(name)]));
  const value = {platform: "linux", ...subscriptions, ...members};
  Object.defineProperty(window, "orbelle", {value, configurable: true});
  onTestFinished(() => void Reflect.deleteProperty(window, "orbelle"));

  return {
    /** Sends an event from the shell to its current subscribers. */
    emit<Name extends Subscription>(name: Name, payload: Payload<Name>): void {
      events.dispatchEvent(new CustomEvent(name, {detail: payload}));
    },
  };
}
