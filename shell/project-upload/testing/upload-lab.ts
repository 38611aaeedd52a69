import {onTestFinished} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import type {Fault} from "#standins/service/http/request-log.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import {startTestService} from "#standins/service/testing/client.ts";
import {uploads} from "#standins/service/uploads/uploads.ts";
import {verifyDigests} from "#standins/service/uploads/verification.ts";
import {abortableSleep} from "../client/http-exchange.ts";
import {createProjectUploadClient, type ProjectUploadClientOptions} from "../client/upload-client.ts";

const ROUTES = {
  capabilities: ["GET", /\/capabilities$/],
  create: ["POST", /\/project-uploads$/],
  state: ["GET", /\/project-uploads\/\w+$/],
  delete: ["DELETE", /\/project-uploads\/\w+$/],
  complete: ["POST", /\/complete$/],
  "manifest/0": ["PUT", /\/manifest\/chunks\/0$/],
  "history/0": ["PUT", /\/history\/chunks\/0$/],
  "history/1": ["PUT", /\/history\/chunks\/1$/],
} as const;

export type UploadRoute = keyof typeof ROUTES;

/** A fault that sends an error response. */
export const respond = (status: number, body: object = {}, retryAfter?: number): Fault => ({
  respond: {status, body, headers: retryAfter === undefined ? {} : {"Retry-After": String(retryAfter)}},
});

/** Starts the stand-in service with a signed-in account and a virtual clock that only the client's waits advance. */
export async function startUploadLab() {
  const clock = {time: Date.now()};
  const now = () => clock.time;
  const {service} = await startTestService({insecure: true, now});
  const store = uploads(service.core);
  store.setVerifier(verifyDigests);
  const signIn = (email = "ada@lumora.test") => service.signIn(email).token;
  const account: {token: string | null} = {token: signIn()};
  const waits: number[] = [];
  const fault = (route: UploadRoute, what: Fault) =>
    service.injectFault(ROUTES[route][0], ROUTES[route][1], what);

  return {
    service,
    store,
    account,
    signIn,
    clock,
    now,
    waits,
    root: testFolder(),
    fault,
    projectCount: () => rooms(service.core).all().length,

    /** Holds the next request to a route until `release` is called. */
    hold(route: UploadRoute) {
      const reached = Promise.withResolvers<void>();
      const released = Promise.withResolvers<void>();
      fault(route, {run: reached.resolve, delay: released.promise});
      return {reached: reached.promise, release: released.resolve};
    },

    /** The routes requested so far, in order. */
    requested: () =>
      service.requests.map(
        ({method, path}) =>
          Object.entries(ROUTES).find(([, route]) => route[0] === method && route[1].test(path))?.[0] ?? path,
      ),

    /** A client with one lane and no jitter. */
    client(options: Partial<ProjectUploadClientOptions> = {}) {
      const client = createProjectUploadClient({
        serviceUrl: service.address(),
        getToken: () => account.token,
        concurrency: 1,
        now,
        random: () => 0.5,
        async sleep(ms, signal) {
          waits.push(ms);
          clock.time += ms;
          await store.verified();
          await abortableSleep(0, signal);
        },
        ...options,
      });
      onTestFinished(client.close);
      return client;
    },
  };
}
