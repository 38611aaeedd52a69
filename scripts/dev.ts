/**
 * Runs the stand-in service and Vite with hot reload, in Electron if it can run here. Changes to the main process or
 * the service need a restart.
 *
 *   npm run dev -- [--port 5173] [--browser]
 */
import {Agent} from "node:https";
import {join} from "node:path";
import {parseArgs} from "node:util";
import {createServer} from "vite";
import {buildProgram} from "./build.ts";
import {drawArtwork} from "./draw-artwork.ts";
import {findElectron, launchWithStandIn, printBrowserUrl, startService} from "./launcher.ts";

const {values} = parseArgs({options: {port: {type: "string", default: "5173"}, browser: {type: "boolean"}}});
const rendererOrigin = `https://127.0.0.1:${values.port}`;

const electron = values.browser ? undefined : findElectron();
await (electron ? buildProgram() : drawArtwork());
const service = await startService({});

// In a browser the renderer expects the service at its own origin, and only sends messages over HTTPS.
const {pem, privateKey} = service.certificate();
const proxy = {target: service.address(), ws: true, agent: new Agent({ca: pem})};
const vite = await createServer({
  root: join(import.meta.dirname, ".."),
  clearScreen: false,
  server: {
    host: "127.0.0.1",
    port: Number(values.port),
    strictPort: true,
    https: {cert: pem, key: privateKey},
    proxy: {"/api/": proxy, "/socket.io/": proxy, "/collaboration": proxy},
  },
});
await vite.listen().catch((error: Error) => {
  console.error(`${error.message}. To choose another: npm run dev -- --port <number>`);
  process.exit(1);
});

if (electron) await launchWithStandIn(electron, service, {KIVO_DEV_URL: rendererOrigin});
else printBrowserUrl(rendererOrigin);
