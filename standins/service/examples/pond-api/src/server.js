/*
 * Serves today's tally as JSON on port 8080 of the local machine, and adds a sighting for any
 * method other than GET.
 */
import {createServer} from "node:http";
import {json} from "node:stream/consumers";
import {createTally} from "./tally.js";

const tally = createTally();

async function handle(request) {
  if (request.url !== "/sightings") return [404, {error: "Not found"}];
  if (request.method === "GET") return [200, tally.today()];
  const {species} = await json(request);
  return [201, {species, count: tally.add(species)}];
}

// A malformed body or an unknown species rejects, which becomes a 400.
createServer(async (request, response) => {
  const [status, body] = await handle(request).catch(error => [400, {error: error.message}]);
  response.writeHead(status, {"Content-Type": "application/json"}).end(JSON.stringify(body));
}).listen(8080, "127.0.0.1");
