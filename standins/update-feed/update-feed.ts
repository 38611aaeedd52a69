import {hash} from "node:crypto";
import {once} from "node:events";
import type {ServerResponse} from "node:http";
import {createServer} from "node:https";
import type {InstallerContent} from "../runtime/macos/bundle.ts";
import type {ServiceCertificate} from "../service/http/certificate.ts";

const FOLDER = "/updates/darwin/arm64/";

/** A file's bytes, or a function that writes a faulty response in its place. */
export type FeedFile = Buffer | ((response: ServerResponse) => void);

/** Simulates the update feed: a static HTTPS server on loopback. */
export async function startUpdateFeed({pem, privateKey}: ServiceCertificate) {
  const files = new Map<string, FeedFile>();
  const server = createServer({key: privateKey, cert: pem}, (request, response) => {
    const [path = ""] = (request.url ?? "").split("?", 1);
    const file = request.method === "GET" && path.startsWith(FOLDER) && files.get(path.slice(FOLDER.length));
    if (!file) response.writeHead(404).end();
    else if (typeof file === "function") file(response);
    else response.writeHead(200, {"content-length": file.length}).end(file);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = server.address();
  if (!address || typeof address === "string") throw new Error("The feed has no port.");

  return {
    url: `https://127.0.0.1:${address.port}${FOLDER}`,
    get: (name: string) => files.get(name),
    put: (name: string, file: FeedFile) => void files.set(name, file),

    /** Publishes an application release the way electron-builder does. */
    publishApplication(content: InstallerContent): void {
      const installer = Buffer.from(JSON.stringify(content));
      const url = `Lumora-${content.version}-mac.zip`;
      const sha512 = hash("sha512", installer, "base64");
      const info = {
        version: content.version,
        files: [{url, sha512, size: installer.length}],
        path: url,
        sha512,
      };
      files.set(url, installer);
      files.set("beta-mac.yml", Buffer.from(JSON.stringify(info)));
    },

    stop(): void {
      server.close();
      server.closeAllConnections();
    },
  };
}
