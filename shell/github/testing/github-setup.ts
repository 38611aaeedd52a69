import {join} from "node:path";
import {onTestFinished, vi} from "vitest";
import {COMPILE_CACHE} from "#shared/processes/testing/compile-cache.ts";
import {shellQuote} from "#shared/text/shell-quote.ts";
import {type TestFiles, writeTestFiles} from "#shell/git/testing/repositories.ts";
import {testWorkshop} from "#shell/git/testing/test-workshop.ts";
import {githubAuthorization} from "#standins/service/github/authorization.ts";
import {githubRepositories} from "#standins/service/github/repositories.ts";
import type {ServiceOptions} from "#standins/service/service.ts";
import {startTestService} from "#standins/service/testing/client.ts";
import {createTobbleGithubClient} from "../client/github-client.ts";
import {createTobbleGithubDesktop} from "../github-desktop.ts";
import {creationFolderOf} from "../preparation/creation-records.ts";
import {socketFolder} from "./socket-folder.ts";

// Starting a worker thread from the sources costs more than the export, and a creation runs up to seven.
vi.mock(import("#shell/complete-export/complete-export.ts"), async original => ({
  ...(await original()),
  createFullProjectExport: async (path, options) =>
    (await import("#shell/complete-export/project-export.ts")).exportProject(path, options),
}));

/** Runs the credential helper, which Git starts twice per command, with a compile cache and only for `get`. */
const HELPER_RUNTIME = `#!/bin/sh
[ "$3" = get ] || exit 0
NODE_COMPILE_CACHE=${shellQuote(COMPILE_CACHE)} exec ${shellQuote(process.execPath)} "$@"
`;

/** The real GitHub feature, signed in as Ada against the stand-in service. She approves GitHub when asked. */
export async function setUpGithub(options: ServiceOptions = {}) {
  const workshop = testWorkshop();
  const {service} = await startTestService({githubFolder: join(workshop.folder, "github"), ...options});
  vi.stubEnv("NODE_EXTRA_CA_CERTS", service.certificate().file);
  const session = service.signIn("ada@lumora.test", "Ada");
  const owner: {token: string | null} = {token: session.token};
  const openExternal = vi.fn(async (url: string) => githubAuthorization(service.core).approve(url));
  const client = createTobbleGithubClient({
    serviceUrl: service.address(),
    getOwnerToken: () => owner.token,
    openExternal,
  });
  const controlRoot = join(workshop.folder, "control");
  const brokerRoot = await socketFolder();
  const folderKeys = new Map<string, string>();
  writeTestFiles(workshop.home, {runtime: {executable: HELPER_RUNTIME}});
  const desktop = createTobbleGithubDesktop({
    client,
    serviceUrl: service.address(),
    controlRoot,
    brokerRoot,
    folderKey: async path => folderKeys.get(path) ?? path,
    runtimeExecutable: join(workshop.home, "runtime"),
  });
  onTestFinished(async () => {
    await desktop.shutdown();
    vi.unstubAllEnvs();
  });
  const hosted = githubRepositories(service.core);

  return {
    workshop,
    service,
    user: session.user,
    owner,
    openExternal,
    client,
    desktop,
    controlRoot,
    brokerRoot,
    folderKeys,
    hosted,
    create: (folder: string, {name = "engine", signal}: {name?: string; signal?: AbortSignal} = {}) =>
      desktop.repository.createPrivate(folder, name, {client, signal}),
    creationOf: (folder: string) => creationFolderOf(controlRoot, folder),
    /** The logged requests whose path ends like this. */
    requestsTo: (ending: string) => service.requests.filter(request => request.path.endsWith(ending)),
    /** The only repository on GitHub. */
    remote() {
      const [repository, ...others] = hosted.all();
      if (!repository || others.length > 0)
        throw new Error(`GitHub has ${hosted.all().length} repositories.`);
      return workshop.at(repository.path);
    },
    plainFolder(files: TestFiles) {
      const path = join(workshop.folder, "plain");
      writeTestFiles(path, files);
      return workshop.at(path);
    },
    /** A checkout whose origin is a repository that exists on GitHub. */
    githubCheckout(name: string) {
      const repository = hosted.create(session.user, name);
      const checkout = workshop.repository(name);
      checkout.git("remote", "add", "origin", `git@github.com:ada/${name}.git`);
      return {repository, checkout};
    },
  };
}
