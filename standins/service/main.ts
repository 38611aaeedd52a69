/*
 * Starts the service with the command line's options and prints its address and the certificate
 * file that Node clients need.
 */
import {parseArgs} from "node:util";
import {startTerminalService} from "./terminal.ts";

/** Usage: npx node standins/service/main.ts [--port N] [--interface folder] [--data folder] */

const {values} = parseArgs({
  options: {
    port: {type: "string", default: "3001"},
    interface: {type: "string"},
    data: {type: "string"},
  },
});

try {
  const service = await startTerminalService({
    port: Number(values.port),
    interfaceFolder: values.interface,
    ...(values.data && {keyFolder: values.data}),
  });
  console.log(`Lumora's service is at ${service.address()}`);
  console.log(`Its certificate, for NODE_EXTRA_CA_CERTS: ${service.certificate().file}`);
} catch (error) {
  console.error(`The service could not start on port ${values.port}: ${error}`);
  // Setting the code instead of exiting at once lets the error message be written before the
  // process ends.
  process.exitCode = 1;
}
