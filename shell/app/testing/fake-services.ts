import {vi} from "vitest";
import type {DesktopServices} from "../desktop-services.ts";

const stoppable = () => ({invalidate: vi.fn(), invalidateSender: vi.fn(), shutdown: vi.fn()});

/** Inert fakes of the features that are not implemented yet. */
export const fakeServices: DesktopServices = {
  tobble: {
    createTobbleSyncService: vi.fn(),
    readRegistry: vi.fn(),
    installLauncher: vi.fn(),
    launcherReady: vi.fn(),
    runnerFor: vi.fn(),
    registerTobbleConnect: stoppable,
  },

  projectMemory: {createProjectMemoryBroker: vi.fn()},
};
