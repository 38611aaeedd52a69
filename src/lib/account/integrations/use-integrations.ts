/*
 * Holds the state behind the integrations view: the scope, the loaded list, a preview, a status
 * text and a change that may still need a retry. Loading by hand, previewing and changing run
 * through one action, which clears the status at the start and sets it from the step's result. A
 * change stays in the `changes` store until it succeeds or is dropped, and while it is there the
 * view is locked against new ones.
 */
import {useState} from "react";
import {errorText} from "#src/lib/service/api.ts";
import {createIdempotentRequest} from "#src/lib/service/request-id.ts";
import {useAction} from "#src/lib/service/use-action.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  type IntegrationChange,
  type IntegrationDraft,
  type IntegrationOperation,
  type IntegrationPreview,
  integrationsPath,
  loadCompatibility,
  loadIntegrations,
  previewIntegration,
  submitIntegrationChange,
} from "./integration-client.ts";

export type IntegrationScope = "user" | "workspace";

/** The saved skills and connections of the account or of the open project. Runs one request at a time. */
export function useIntegrations(workspaceId: string | undefined) {
  const [scope, setScope] = useState<IntegrationScope>("user");
  const [preview, setPreview] = useState<IntegrationPreview | null>(null);
  const [status, setStatus] = useState("");
  // Even a refused change is kept: only a retry, a refresh or another scope ends it.
  const [changes] = useState(() => createIdempotentRequest<IntegrationChange>({dropsOn: () => false}));
  const unconfirmed = useStore(changes.pending);
  const needsRetry = useStore(changes.needsRetry);

  // Falls back to the account's path when the workspace scope is chosen but no project is open.
  const basePath = integrationsPath(scope === "workspace" ? workspaceId : undefined);
  const list = useResource([basePath], signal => loadIntegrations(basePath, signal));
  // The path is the project's in both scopes, so without a project there is nothing to ask. The
  // list's revision is part of the key, so a changed list brings a new request.
  const compatibility = useResource(
    workspaceId && list.data ? [workspaceId, scope, list.data.revision] : null,
    signal => loadCompatibility(integrationsPath(workspaceId), signal),
  );

  /** Each step resolves to its status text. */
  const action = useAction(
    (step: () => Promise<string>) => {
      setStatus("");
      return step();
    },
    {onSuccess: setStatus},
  );
  const busy = list.loading || action.pending;

  const clearOutcome = () => {
    setPreview(null);
    setStatus("");
    action.clearError();
  };

  // A new change builds its body around the given request id. A retry passes a builder that
  // ignores that id and returns the kept change, with its first id and revision.
  const send = (build: (requestId: string) => IntegrationChange) =>
    void action.run(async () => {
      // The answer is the whole new list, so no second load is needed. If the call fails, the
      // preview stays open.
      list.setData(await changes.send(build, change => submitIntegrationChange(basePath, change)));
      setPreview(null);
      return "Saved. Engine loading is not available yet; this does not change your runs.";
    });

  return {
    scope,
    list: list.data,
    compatibility: compatibility.data,
    preview,
    status,
    error: action.error || (list.error && !busy ? errorText(list.error) : ""),
    busy,
    /** No new change may start. */
    locked: busy || unconfirmed !== null,
    /** Defined while a failed change is waiting or being retried. */
    retry: unconfirmed && needsRetry ? () => send(() => unconfirmed) : undefined,
    clearOutcome,

    switchScope(next: IntegrationScope): void {
      setScope(next);
      // The kept change was meant for the old scope's path; a retry after the switch would post it
      // to the new one.
      changes.pending.set(null);
      clearOutcome();
    },

    refresh: (): void =>
      void action.run(async () => {
        // The load comes first, so a failed refresh leaves the kept change ready for a retry.
        list.setData(await loadIntegrations(basePath));
        changes.pending.set(null);
        setPreview(null);
        return "Saved integrations refreshed.";
      }),

    requestPreview: (draft: IntegrationDraft): void =>
      void action.run(async () => {
        // Cleared before the request, so that a failed preview does not leave the previous one on
        // show.
        setPreview(null);
        setPreview(await previewIntegration(basePath, draft));
        return "Review the source and contents before saving.";
      }),

    submit(change: IntegrationOperation): void {
      // Without a loaded list there is no revision to base the change on, and nothing is sent.
      const expectedRevision = list.data?.revision;
      if (expectedRevision !== undefined) send(requestId => ({requestId, expectedRevision, change}));
    },
  };
}
