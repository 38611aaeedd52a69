/*
 * Lets a Git client fetch from and push to the hosted repositories. A connected account first asks
 * for a credential, which Git then sends as its Basic password. Once that is checked, `git
 * http-backend` answers the request. Credentials live in memory, each tied to one repository and
 * one account token.
 */
import {devNull} from "node:os";
import {z} from "zod";
import {runProcess} from "#shared/processes/run-process.ts";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {githubAuthorization} from "./authorization.ts";
import {githubRepositories, type HostedRepository} from "./repositories.ts";

const CREDENTIAL_LIFETIME_MS = 240_000;
const BACKEND_TIMEOUT_MS = 120_000;

interface RelayCredential {
  readonly repository: HostedRepository;
  readonly accountToken: string;
  readonly expiresAt: number;
}

/** Serves repositories over Git's smart HTTP protocol, to holders of a short-lived credential for that repository. */
export const githubRelay = defineModule(core => {
  const {routes} = core;
  const people = accounts(core);
  const {connectedSession} = githubAuthorization(core);
  const repositories = githubRepositories(core);
  const credentials = new Map<string, RelayCredential>();

  function authenticate(ctx: RequestContext, name: string): HostedRepository {
    const encoded = /^Basic (\S+)$/.exec(ctx.header("authorization") ?? "")?.[1] ?? "";
    const token = /^lumora:(.+)$/.exec(Buffer.from(encoded, "base64").toString())?.[1] ?? "";
    const credential = credentials.get(token);
    // The account token is looked up again for each request, so a credential ends with it even
    // before its four minutes are over.
    if (!credential || credential.expiresAt <= core.now() || !people.byToken(credential.accountToken)) {
      ctx.response.setHeader("WWW-Authenticate", 'Basic realm="Lumora"');
      throw new HttpError(401, "This request needs a relay credential.");
    }
    // The credential decides which repository is opened. The name in the address only has to match
    // it: id 12 needs `12.git`.
    if (name !== `${credential.repository.id}.git`)
      throw new HttpError(403, "This credential is for another repository.");
    return credential.repository;
  }

  routes.post("/tobble/github/repositories/:id/credential", async (ctx, id) => {
    const {user, token: accountToken} = connectedSession(ctx);
    await ctx.body(z.strictObject({}));
    const repository = repositories.byId(user, Number(id));
    const token = `lumoragit_${core.secret()}`;
    const expiresAt = core.now() + CREDENTIAL_LIFETIME_MS;
    credentials.set(token, {repository, accountToken, expiresAt});
    return {token, expiresAt};
  });
  // Git reads `info/refs` first, then fetches through `git-upload-pack` or pushes through
  // `git-receive-pack`. The `routes` methods are called without their object here, so they must
  // not depend on `this`.
  for (const [add, endpoint] of [
    [routes.get, "info/refs"],
    [routes.post, "git-upload-pack"],
    [routes.post, "git-receive-pack"],
  ] as const)
    add(`/tobble/github/repositories/:name/${endpoint}`, (ctx, name) =>
      runBackend(ctx, authenticate(ctx, name), endpoint),
    );
});

/** Runs `git http-backend` as a CGI program and returns its response body. */
async function runBackend(ctx: RequestContext, {path}: HostedRepository, endpoint: string): Promise<Buffer> {
  // The repository itself is the project root, so `PATH_INFO` holds just the endpoint. Switching
  // off the system and global Git settings keeps those of the machine from changing the result.
  const {stdout, failure} = await runProcess("git", ["http-backend"], {
    env: {
      PATH: process.env.PATH,
      GIT_CONFIG_NOSYSTEM: "1",
      GIT_CONFIG_GLOBAL: devNull,
      GIT_PROJECT_ROOT: path,
      GIT_HTTP_EXPORT_ALL: "1",
      PATH_INFO: `/${endpoint}`,
      QUERY_STRING: ctx.query.toString(),
      REQUEST_METHOD: ctx.method,
      CONTENT_TYPE: ctx.header("content-type"),
      HTTP_CONTENT_ENCODING: ctx.header("content-encoding"),
      GIT_PROTOCOL: ctx.header("git-protocol"),
      // Enables pushing.
      REMOTE_USER: "lumora",
    },
    input: Buffer.concat(await ctx.request.toArray()),
    stdout: {},
    timeoutMs: BACKEND_TIMEOUT_MS,
  });
  // CGI output is headers, an empty line and the body, which starts four bytes after `headerEnd`.
  // The body stays a buffer, because pack data is binary.
  const headerEnd = stdout.indexOf("\r\n\r\n");
  if (failure || headerEnd < 0) throw new HttpError(502, "The repository could not be reached.");
  // CGI sets the status with a header: `Status: 404 Not Found` becomes 404. Without one the
  // response keeps its status.
  for (const [, name = "", value = ""] of stdout.toString("latin1", 0, headerEnd).matchAll(/^(.+?): (.*)$/gm))
    if (name === "Status") ctx.response.statusCode = Number.parseInt(value, 10);
    else ctx.response.setHeader(name, value);
  return stdout.subarray(headerEnd + 4);
}
