import type {WindowPage} from "./platform-window.ts";

/** Work that must not outlive the window or account that started it. */
export interface StoppableWork {
  /** Cancels everything and resolves once it has stopped. */
  invalidate(): Promise<unknown>;
  /** Cancels the work started by one renderer. */
  invalidateSender(page: WindowPage): Promise<unknown>;
  /** Cancels everything and rejects new work. */
  shutdown(): unknown;
}
