import {useEffect, useState} from "react";
import {shallowEqual} from "#src/lib/state/shallow-equal.ts";
import type {PartyOwnProject} from "./party-records.ts";

type OwnProjects = readonly PartyOwnProject[] | undefined;

const isSame = (a: OwnProjects, b: OwnProjects) =>
  a?.length === b?.length && (a ?? []).every((project, index) => shallowEqual(project, b?.[index]));

/** The run activity of the account's projects; undefined without a token or while the party is disconnected. */
export function useOwnProjects(token: string | undefined): OwnProjects {
  const [projects, setProjects] = useState<OwnProjects>();

  useEffect(() => {
    if (!token) return;
    const scope = new AbortController();
    // Most party updates are about friends, and must not re-render the root.
    let shown: OwnProjects;
    const show = (next: OwnProjects) => {
      if (isSame(shown, next)) return;
      shown = next;
      setProjects(next);
    };

    import("./party-connection.ts").then(
      ({acquirePartyConnection}) => {
        if (scope.signal.aborted) return;
        const {connection, release} = acquirePartyConnection(token);
        show(connection.snapshot().state?.ownProjects);
        scope.signal.addEventListener(
          "abort",
          connection.subscribeState(({state}) => show(state?.ownProjects)),
        );
        scope.signal.addEventListener("abort", release);
      },
      () => {
        // Without the socket client the rail works as it does while disconnected.
      },
    );
    return () => {
      scope.abort();
      show(undefined);
    };
  }, [token]);

  return token ? projects : undefined;
}
