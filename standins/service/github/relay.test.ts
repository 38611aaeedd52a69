/*
 * Checks who can get a relay credential and how long it works, using real HTTP requests with Basic
 * authorization. The clock is a variable, so the test can jump to the expiry.
 */
import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {startTestService} from "../testing/client.ts";
import {githubAuthorization} from "./authorization.ts";
import {githubRepositories} from "./repositories.ts";

test("the relay accepts only a live credential for that repository", async () => {
  let time = Date.now();
  const {service, request} = await startTestService({githubFolder: testFolder(), now: () => time});
  const ada = service.signIn("ada@lumora.test");
  const bob = service.signIn("bob@lumora.test");
  for (const {user} of [ada, bob]) githubAuthorization(service.core).connect(user);
  const engine = githubRepositories(service.core).create(ada.user, "engine");
  const other = githubRepositories(service.core).create(ada.user, "other");
  const mint = (token: string) =>
    request("POST", `/tobble/github/repositories/${engine.id}/credential`, token, {});
  const statusFor = async (password: string, {id} = engine) => {
    const url = `${service.address()}/api/tobble/github/repositories/${id}.git/info/refs?service=git-receive-pack`;
    return (await fetch(url, {headers: {Authorization: `Basic ${btoa(`lumora:${password}`)}`}})).status;
  };

  // Bob is connected to GitHub but is no collaborator, so he gets a 404 and not a 403.
  expect((await mint(bob.token)).status).toBe(404);
  const {token, expiresAt} = (await mint(ada.token)).body;
  expect(await statusFor(token)).toBe(200);
  expect(await statusFor(token, other)).toBe(403);
  expect(await statusFor(ada.token)).toBe(401);
  // A credential has ended at `expiresAt` itself, not just after it.
  time = expiresAt;
  expect(await statusFor(token)).toBe(401);

  // This credential is still within its time, so the 401 comes from the expired account token.
  const renewed = (await mint(ada.token)).body.token;
  service.expireToken(ada.token);
  expect(await statusFor(renewed)).toBe(401);
});
