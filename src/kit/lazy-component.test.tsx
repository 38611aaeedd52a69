import {expect, onTestFinished, test, vi} from "vitest";
import {render} from "vitest-browser-react";
import {ErrorBoundary} from "./error-boundary.tsx";
import {ChunkLoadError, lazyComponent} from "./lazy-component.tsx";

test("a failed import reaches the error boundary and is retried on reset or a new reset key", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  const importPane = vi.fn(async () => ({default: () => <h1>Editor</h1>}));
  importPane.mockRejectedValueOnce(new TypeError("offline")).mockRejectedValueOnce(new TypeError("offline"));
  const Pane = lazyComponent(importPane);
  const view = (resetKey: string) => (
    <ErrorBoundary
      resetKey={resetKey}
      fallback={(error, reset) => (
        <button type="button" onClick={reset}>
          {error instanceof ChunkLoadError ? `Attempt ${importPane.mock.calls.length} failed` : "Crashed"}
        </button>
      )}
    >
      <Pane />
    </ErrorBoundary>
  );

  const screen = await render(view("first"));
  await screen.getByRole("button", {name: "Attempt 1 failed"}).click();
  await expect.element(screen.getByRole("button", {name: "Attempt 2 failed"})).toBeVisible();
  await screen.rerender(view("second"));
  await expect.element(screen.getByRole("heading", {name: "Editor"})).toBeVisible();
});
