import {EventEmitter} from "node:events";
import type {Event} from "electron";

/** Probed on arbitrary objects by `await`, `JSON.stringify` and Node, so they must read as undefined, not throw. */
const PROBED_KEYS = new Set(["then", "toJSON", "constructor"]);

export interface FakeApiOptions {
  /** Supplies the EventEmitter methods. */
  readonly emitter?: EventEmitter;
  /** Once true, everything but `isDestroyed` and the emitter methods throws, as in Electron. */
  readonly isDestroyed?: () => boolean;
}

/** Presents `members` as the Electron API `T`. Accessing a member that is missing throws an error naming it. */
export function fakeApi<T extends object>(
  apiName: string,
  members: Partial<T>,
  {emitter, isDestroyed = () => false}: FakeApiOptions = {},
): T {
  const check = (name: string | symbol) => {
    if (isDestroyed() && name !== "isDestroyed") throw new TypeError("Object has been destroyed");
    if (!(name in members))
      throw new Error(`The stand-in runtime has no ${apiName}.${String(name)}. Add it in standins/runtime.`);
  };
  return new Proxy(members, {
    get: (target, name) => {
      if (typeof name === "symbol" || PROBED_KEYS.has(name)) return Reflect.get(target, name);
      if (emitter && name in emitter) {
        const member = Reflect.get(emitter, name);
        return typeof member === "function" ? member.bind(emitter) : member;
      }
      check(name);
      return Reflect.get(target, name);
    },
    set: (target, name, value) => {
      check(name);
      return Reflect.set(target, name, value);
    },
  }) as T;
}

/** An emitter that throws when a listener is added for an event that the stand-in never emits. */
export function strictEmitter(apiName: string, events: readonly string[]): EventEmitter {
  const emitter = new EventEmitter();
  emitter.setMaxListeners(50);
  const known = new Set(["newListener", "removeListener", "error", ...events]);
  emitter.on("newListener", name => {
    if (!known.has(name))
      throw new Error(
        `The stand-in runtime never emits ${apiName}'s event "${name}". Add it in standins/runtime.`,
      );
  });
  return emitter;
}

/** Creates an Electron event with `preventDefault` and the given extra fields. */
export function createEvent<Details extends object>(details?: Details): Event<Details> {
  let defaultPrevented = false;
  return Object.defineProperty(
    Object.assign(
      {
        preventDefault: () => {
          defaultPrevented = true;
        },
        defaultPrevented,
      },
      details,
    ),
    "defaultPrevented",
    {get: () => defaultPrevented},
  );
}
