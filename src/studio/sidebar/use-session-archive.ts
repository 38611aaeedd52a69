import {useState} from "react";
import type {Thread} from "#shared/service/records.ts";
import {useStudio} from "../studio-context.ts";

/** By session id: true for archiving, false for restoring. */
type Requests = ReadonlyMap<string, boolean>;

const without = (requests: Requests, threadId: string): Requests =>
  new Map([...requests].filter(([id]) => id !== threadId));

/** Archives and restores sessions optimistically, with a separate request and failure per session. */
export function useSessionArchive() {
  const {setSessionArchived} = useStudio();
  const [pending, setPending] = useState<Requests>(new Map());
  const [failed, setFailed] = useState<Requests>(new Map());
  const [announcement, setAnnouncement] = useState("");

  return {
    pending,
    failed,
    announcement,
    isArchived: (thread: Thread): boolean => pending.get(thread.id) ?? Boolean(thread.archivedAt),

    async request(threadId: string, archived: boolean): Promise<void> {
      setPending(current => new Map(current).set(threadId, archived));
      setFailed(current => without(current, threadId));
      setAnnouncement("");
      try {
        await setSessionArchived(threadId, archived);
        setAnnouncement(archived ? "Session archived." : "Session restored.");
      } catch {
        setFailed(current => new Map(current).set(threadId, archived));
      } finally {
        setPending(current => without(current, threadId));
      }
    },
  };
}
