import {expect, onTestFinished, test, vi} from "vitest";
import {setMemoryAccountToken} from "#src/lib/service/account-token.ts";
import {fakeService} from "#src/testing/fake-service.ts";
import {ADA_ACCOUNT} from "#src/testing/records.ts";
import {signIn} from "#src/testing/render-signed-in.tsx";
import {createRepositoryClient} from "./repository-client.ts";

const client = createRepositoryClient("r", ADA_ACCOUNT.token);

test("retries a listing that is being prepared ten times, with clamped waits", async () => {
  const hints = [50, undefined, 60_000];
  const requests = fakeService({
    "GET /rooms/r/repository": () => ({preparing: true, retryAfterMs: hints.shift()}),
  });
  vi.useFakeTimers({toFake: ["setTimeout", "clearTimeout", "Date"]});
  onTestFinished(() => void vi.useRealTimers());
  const waits: number[] = [];
  const skipWait = () => {
    const start = Date.now();
    vi.advanceTimersToNextTimer();
    waits.push(Date.now() - start);
  };

  const listing = client.fetchListing(new AbortController().signal, () => queueMicrotask(skipWait));
  await expect(listing).rejects.toThrow("Your project files are still being prepared. Refresh to try again.");
  expect(waits.slice(0, 3)).toEqual([250, 1000, 15_000]);
  expect(requests).toHaveLength(11);
});

test("a file may lack its size but not its mode, which an edit saves back", async () => {
  const files: object[] = [
    {path: "a", mode: "100644"},
    {path: "b", mode: "100755", size: "12"},
  ];
  fakeService({"GET /rooms/r/repository": () => ({reference: {bundleSha256: "1"}, files})});
  const list = () => client.fetchListing(new AbortController().signal, () => undefined);
  expect((await list()).files).toEqual([
    {path: "a", mode: "100644"},
    {path: "b", mode: "100755", size: 12},
  ]);
  files.push({path: "c", size: 1});
  await expect(list()).rejects.toThrow();
});

test("a 401 on a download ends the session only while its token is still the current one", async () => {
  signIn();
  const onExpired = vi.fn();
  window.addEventListener("orbelle:session-expired", onExpired);
  onTestFinished(() => window.removeEventListener("orbelle:session-expired", onExpired));
  fakeService({"GET /rooms/r/repository/file": 401});
  const download = () =>
    client.fetchRepositoryFile("a.txt", {bundleSha256: "1", fileCount: 1, totalBytes: 1});

  await expect(download()).rejects.toThrow("Could not load this file (401).");
  expect(onExpired).toHaveBeenCalledOnce();

  const late = download();
  setMemoryAccountToken("the-next-account");
  await expect(late).rejects.toThrow();
  expect(onExpired).toHaveBeenCalledOnce();
});
