import type {Schedule} from "#shared/schedule.ts";
import type {WindowPage} from "./platform-window.ts";

/** How long a responsive main frame may take. */
const HANG_PROBE_MS = 5_000;

/** Resolves once the main frame has responded or was replaced. Calls `onHang` if that takes too long. */
export async function probeMainFrame(
  contents: WindowPage,
  schedule: Schedule,
  onHang: () => void,
): Promise<void> {
  const stopTimer = schedule(onHang, HANG_PROBE_MS);
  try {
    await contents.mainFrame.executeJavaScript("0");
  } catch {
    // The frame was replaced.
  }
  stopTimer();
}
