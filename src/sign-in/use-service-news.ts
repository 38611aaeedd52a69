import {useEffect, useState} from "react";
import {textOf} from "#shared/service/fields.ts";
import {api, apiPath} from "../lib/api.ts";

const DELIVERY_POLL_MS = 30_000;

/** A text field of an answer that the screen can do without. */
async function ask(path: string, field: string, signal: AbortSignal): Promise<string | undefined> {
  try {
    return textOf(await api(path, {signal}), field);
  } catch {
    return undefined;
  }
}

/** How sign-in links are delivered: "local", "email", "unavailable" or another way. */
export function useEmailDelivery(): string {
  const [delivery, setDelivery] = useState("");
  useEffect(() => {
    const stop = new AbortController();
    const load = async () => {
      const answer = await ask("/account/config", "emailDelivery", stop.signal);
      if (answer !== undefined && !stop.signal.aborted) setDelivery(answer);
    };
    void load();
    const timer = setInterval(load, DELIVERY_POLL_MS);
    return () => {
      clearInterval(timer);
      stop.abort();
    };
  }, []);
  return delivery;
}

/** Who may join: "invite-only" until the service says otherwise. */
export function useSignupMode(): string {
  const [mode, setMode] = useState("invite-only");
  useEffect(() => {
    const stop = new AbortController();
    void ask("/access/config", "signupMode", stop.signal).then(answer => {
      if (answer !== undefined && !stop.signal.aborted) setMode(answer);
    });
    return () => stop.abort();
  }, []);
  return mode;
}

/** The name of the project that an invitation leads to, once the service has told it. */
export function useInvitedProject(code: string): string {
  const [project, setProject] = useState({code: "", name: ""});
  useEffect(() => {
    if (!code) return;
    const stop = new AbortController();
    void ask(apiPath`/invitations/${code}`, "roomName", stop.signal).then(name => {
      if (name !== undefined && !stop.signal.aborted) setProject({code, name});
    });
    return () => stop.abort();
  }, [code]);
  return project.code === code ? project.name : "";
}
