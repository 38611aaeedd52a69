import {parseArgs} from "node:util";
import {accounts} from "./accounts.ts";
import {createExampleProject} from "./example-project.ts";
import {createService} from "./service.ts";
import {signIn} from "./sign-in.ts";

/** The service in a terminal: node standins/service/main.ts [--port N] [--interface folder] [--data folder] */

const {values} = parseArgs({
  options: {
    port: {type: "string", default: "3001"},
    interface: {type: "string"},
    data: {type: "string"},
  },
});

const service = createService({
  port: Number(values.port),
  interfaceFolder: values.interface,
  agentPace: 1,
  ...(values.data && {keyFolder: values.data}),
});
accounts(service.core).onCreated(user => void createExampleProject(service.core, user));
signIn(service.core).onMail(({to, link}) => console.log(`\nSign-in link for ${to}:\n  ${link}`));

await service.start().catch(error => {
  console.error(`The service could not start on port ${values.port}: ${error.message}`);
  process.exit(1);
});
console.log(`Lumora's service is at ${service.address()}`);
console.log(`Its certificate, for NODE_EXTRA_CA_CERTS: ${service.certificate().file}`);

for (const signal of ["SIGINT", "SIGTERM"] as const)
  process.once(signal, () => void service.stop().then(() => process.exit(0)));
