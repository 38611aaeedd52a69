import {EventEmitter} from "node:events";
import type {Event} from "electron";

/** Asked of any object by the language or by Node itself, which take "nothing" for an answer. */
const ASKED_OF_ANYTHING = new Set(["then", "toJSON", "constructor"]);

export interface PartOptions {
  /** Gives the part its listeners. */
  readonly emitter?: EventEmitter;
  /** From then on only `isDestroyed` and the listeners answer, as in the real runtime. */
  readonly isDestroyed?: () => boolean;
}

/**
 * Lets an object play a part of the desktop runtime. A member that it lacks fails by name instead of reading as
 * nothing.
 */
export function playing<T extends object>(
  part: string,
  members: Partial<T>,
  {emitter, isDestroyed = () => false}: PartOptions = {},
): T {
  const check = (name: string | symbol) => {
    if (isDestroyed() && name !== "isDestroyed") throw new TypeError("Object has been destroyed");
    if (!(name in members))
      throw new Error(`The stand-in runtime has no ${part}.${String(name)}. Add it in standins/runtime.`);
  };
  return new Proxy(members, {
    get: (target, name) => {
      if (typeof name === "symbol" || ASKED_OF_ANYTHING.has(name)) return Reflect.get(target, name);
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

/** An emitter that refuses listeners for events it will never send. */
export function emitterOf(part: string, events: readonly string[]): EventEmitter {
  const emitter = new EventEmitter();
  emitter.setMaxListeners(50);
  const known = new Set(["newListener", "removeListener", "error", ...events]);
  emitter.on("newListener", name => {
    if (!known.has(name))
      throw new Error(
        `The stand-in runtime never sends ${part}'s event "${name}". Add it in standins/runtime.`,
      );
  });
  return emitter;
}

/** An event whose default effect a listener can prevent, with what it tells besides. */
export function preventable<Details extends object>(details?: Details): Event<Details> {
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
