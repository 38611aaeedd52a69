import type {ConnectedFolder, ProjectMemoryBroker} from "./desktop-services.ts";

export type ProjectMemory = ReturnType<typeof createProjectMemory>;

/** Keeps the broker that lets agents read project knowledge, and replaces one that a quit closed in vain. */
export function createProjectMemory(startBroker: () => ProjectMemoryBroker) {
  let broker = startBroker();
  let closed = false;

  return {
    register: (folder: ConnectedFolder) => broker.register(folder),
    invalidate: () => broker.invalidate(),
    close() {
      closed = true;
      return broker.close();
    },
    /** True when a new broker had to start, which knows no folder yet. */
    reopen(): boolean {
      if (!closed) return false;
      broker = startBroker();
      closed = false;
      return true;
    },
  };
}
