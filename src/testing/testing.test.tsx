import {expect, test, vi} from "vitest";
import {bridge} from "../lib/bridge.ts";
import {api} from "../lib/service/api.ts";
import {fakeBridge} from "./fake-bridge.ts";
import {fakeService, withRequest} from "./fake-service.ts";
import {renderSignedIn} from "./render-signed-in.tsx";

test("the fake service decrypts run-bound bodies and sees the signed-in token", async () => {
  await renderSignedIn(<p>Hello</p>);
  const echo = withRequest(({headers}, body) => ({body, authorization: headers.get("Authorization")}));
  fakeService({"POST /rooms/r/messages": echo, "POST /rooms/r/steer": echo});
  for (const path of ["/rooms/r/messages", "/rooms/r/steer"])
    expect(await api(path, {method: "POST", body: {content: "Hi"}})).toEqual({
      body: {content: "Hi"},
      authorization: "Bearer token-of-ada",
    });
});

test("the fake service fails requests the way the real one does", async () => {
  fakeService({
    "GET /conflict": Response.json({error: "Too late.", code: "finished"}, {status: 409}),
    "GET /slow": () => new Promise(() => {}),
  });
  await expect(api("/conflict")).rejects.toMatchObject({message: "Too late.", code: "finished"});
  await expect(api("/missing")).rejects.toMatchObject({status: 404});
  await expect(api("/slow", {timeoutMs: 1})).rejects.toThrow("did not respond in time");
});

test("the fake bridge delivers events until the listener unsubscribes", () => {
  const shell = fakeBridge();
  const listener = vi.fn();
  const unsubscribe = bridge()?.onInvite?.(listener);
  shell.emit("onInvite", "first");
  unsubscribe?.();
  shell.emit("onInvite", "second");
  expect(listener.mock.calls).toEqual([["first"]]);
});
