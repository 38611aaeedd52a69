/*
 * Loads the account's browser sign-ins and lets a view remove them one by one. The hook keeps the
 * ids of removed entries in local state, leaves them out of the loaded list and sorts the rest by
 * recency. A removal hides its row before the request goes out; a failure other than 404 brings
 * the row back with an error text.
 */
import {useState} from "react";
import * as z from "zod/mini";
import {booleanOrFalse, id, lenientList, stringOrEmpty, timeOrEmpty} from "#shared/service/lenient.ts";
import {api, apiPath, errorStatus, errorText, REQUEST_TIMEOUT_MS} from "../service/api.ts";
import {useResource} from "../state/use-resource.ts";

const NOT_LOADED = "Couldn’t load your browser sign-ins. Check your connection and try again.";

const signInSchema = z.object({
  id,
  site: stringOrEmpty,
  signedOut: booleanOrFalse,
  /** "" until an agent has used it. */
  lastUsedAt: timeOrEmpty,
  updatedAt: timeOrEmpty,
  createdAt: timeOrEmpty,
});
export type BrowserSignIn = z.infer<typeof signInSchema>;

const listSchema = z.object({signIns: lenientList(signInSchema)});

/**
 * A sign-in without a last use is ranked by its last update, so it still gets a place in the
 * order.
 */
const recency = ({lastUsedAt, updatedAt}: BrowserSignIn) => lastUsedAt || updatedAt;

/** Only a deliberate refusal has a message worth showing. */
const loadErrorText = (error: unknown) =>
  (errorStatus(error) ?? 500) === 500 ? NOT_LOADED : errorText(error, NOT_LOADED);

/** The sites that agents may browse as the user, most recently used first. Removal is optimistic. */
export function useBrowserSignIns() {
  const list = useResource([], signal => api("/browser-sign-ins", {signal, schema: listSchema}));
  const [removedIds, setRemovedIds] = useState<readonly string[]>([]);
  const [removeError, setRemoveError] = useState("");

  return {
    signIns: list.data?.signIns
      .filter(({id}) => !removedIds.includes(id))
      .sort((a, b) => recency(b).localeCompare(recency(a))),
    error: list.error && !list.refreshing ? loadErrorText(list.error) : removeError,
    reload: list.reload,

    async remove({id, site}: BrowserSignIn): Promise<void> {
      setRemoveError("");
      setRemovedIds(ids => [...ids, id]);
      try {
        await api(apiPath`/browser-sign-ins/${id}`, {method: "DELETE", timeoutMs: REQUEST_TIMEOUT_MS});
      } catch (error) {
        // A 404 means the sign-in is already gone, so the row stays hidden and no error shows.
        if (errorStatus(error) === 404) return;
        // Takes out this id alone, so that other removals still under way stay hidden.
        setRemovedIds(ids => ids.filter(other => other !== id));
        setRemoveError(`Couldn’t remove ${site}. Check your connection and try again.`);
      }
    },
  };
}
