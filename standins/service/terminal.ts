import {accounts} from "./accounts/accounts.ts";
import {signIn} from "./accounts/sign-in.ts";
import {seedAccountSettings} from "./examples/example-account.ts";
import {createExampleParty} from "./examples/example-party.ts";
import {createExampleProject} from "./examples/example-project.ts";
import {githubAuthorization} from "./github/authorization.ts";
import {createService, type ServiceOptions, type StandInService} from "./service.ts";

/**
 * Starts the service for manual use: realistic agent delays, an example project for each new account, and
 * sign-in links printed to the console.
 */
export async function startTerminalService(options: ServiceOptions): Promise<StandInService> {
  const service = createService({agentPace: 1, ...options});
  accounts(service.core).onCreated(
    user => void createExampleProject(service.core, user).then(() => createExampleParty(service.core, user)),
  );
  accounts(service.core).onCreated(user => seedAccountSettings(service.core, user));
  // The real GitHub has no OAuth app for this service, so it cannot be approved there.
  accounts(service.core).onCreated(githubAuthorization(service.core).connect);
  signIn(service.core).onMail(({to, link}) => {
    console.log(`\nSign-in link for ${to}:\n  ${link}`);
  });
  await service.start();
  for (const signal of ["SIGINT", "SIGTERM"] as const)
    process.once(signal, () => void service.stop().then(() => process.exit(0)));
  return service;
}
