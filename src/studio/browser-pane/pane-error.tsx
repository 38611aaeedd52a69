import type {ReactNode} from "react";
import {ErrorLine} from "#src/kit/controls.tsx";
import {ErrorBoundary} from "#src/kit/error-boundary.tsx";
import {errorText} from "#src/lib/service/api.ts";

const paneError = (error: unknown, retry: () => void) => (
  <div className="pane-empty">
    <ErrorLine onRetry={retry}>{errorText(error)}</ErrorLine>
  </div>
);

/** Keeps a failure inside the pane: the open pane is remembered, and would fail again with every start. */
export function PaneErrorBoundary({children}: {readonly children: ReactNode}) {
  return <ErrorBoundary fallback={paneError}>{children}</ErrorBoundary>;
}
