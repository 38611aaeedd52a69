import type {DiscoveryService} from "#shell/local-projects/project-discovery.ts";
import {canRunBrokers, type FeatureContext, inLumoraHome, inUserData} from "./context.ts";

/** Prepares GitHub repositories for Connect and provides Git with credentials. */
export function startGithub(context: FeatureContext, discovery: DiscoveryService) {
  const {
    services: {github},
    runtime,
    channels,
    serviceUrl,
    getOwner,
  } = context;
  if (!github || !canRunBrokers(context)) return undefined;
  const desktop = github.createTobbleGithubDesktop({
    serviceUrl,
    client: github.createTobbleGithubClient({
      serviceUrl,
      getOwnerToken: getOwner,
      openExternal: url => runtime.shell.openExternal(url),
    }),
    controlRoot: inUserData(context, "github-preparation"),
    brokerRoot: inLumoraHome("git-brokers"),
  });
  const {client, repository, onPrepared} = desktop;
  const handlers = github.registerTobbleGithub({...channels, discovery, client, repository, onPrepared});
  return {desktop, handlers};
}
