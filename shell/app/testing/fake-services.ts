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

  github: {
    createTobbleGithubClient: vi.fn(),
    createTobbleGithubDesktop: () => ({
      ...stoppable(),
      client: {},
      repository: {},
      onPrepared: vi.fn(),
      beforeCreate: vi.fn(),
      beforeConnect: vi.fn(),
      resumeCredentials: vi.fn(),
    }),
    registerTobbleGithub: stoppable,
  },

  projectMemory: {createProjectMemoryBroker: vi.fn()},
};
