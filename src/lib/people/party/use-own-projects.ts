import {useEffect, useState} from "react";
import {isSameJson} from "#src/lib/state/equal-entries.ts";
import type {PartyOwnProject} from "./party-records.ts";

type OwnProjects = readonly PartyOwnProject[] | undefined;

/** The run activity of the account's projects; undefined without a token or while the party is disconnected. */
export function useOwnProjects(token: string | undefined): OwnProjects {
  const [projects, setProjects] = useState<OwnProjects>();

  useEffect(() => {
    if (!token) return;
    const scope = new AbortController();
    // Most party updates are about friends, and must not re-render the root.
    let shown: OwnProjects;
    const show = (next: OwnProjects) => {
      if (isSameJson(shown, next)) return;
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
