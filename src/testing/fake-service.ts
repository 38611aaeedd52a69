import {onTestFinished, vi} from "vitest";
import type {AccountUser, SessionBundle} from "#shared/service/records.ts";

/** A status refuses; a function sees the request; anything else is the answer. */
type Answer = number | object | ((body: unknown) => unknown);

/**
 * Answers the page's requests to the service from a table of "METHOD /path" keys, which a test may change as it
 * goes. What is not listed is not there. Answers the list of the requests made.
 */
export function fakeService(answers: Record<string, Answer>): string[] {
  const requests: string[] = [];
  const realFetch = globalThis.fetch;
  const spy = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input, location.href);
    if (!url.pathname.startsWith("/api/")) return realFetch(input, init);
    const key = `${init?.method ?? "GET"} ${url.pathname.slice("/api".length)}`;
    requests.push(key);
    const listed = answers[key] ?? 404;
    const body: unknown = typeof init?.body === "string" ? JSON.parse(init.body) : undefined;
    const answer: unknown = typeof listed === "function" ? await listed(body) : listed;
    return typeof answer === "number" ? Response.json({}, {status: answer}) : Response.json(answer);
  });
  onTestFinished(() => spy.mockRestore());
  return requests;
}

export const ADA: AccountUser = {id: "ada", name: "Ada", email: "ada@lumora.test", emailVerified: true};

/** The service's answer to opening a project. */
export function openedProject(id: string, name: string): SessionBundle {
  return {
    room: {id, name, revision: 1, threads: [], messages: [], activeRuns: []},
    member: {id: ADA.id, name: ADA.name, role: "owner"},
    token: "token-of-ada",
    inviteCode: "code",
  };
}
