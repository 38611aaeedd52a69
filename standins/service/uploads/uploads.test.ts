/*
 * Runs whole uploads against a service over HTTP and checks how each ends. One exported copy is
 * sent several times, intact or with a single flaw, and `upload` returns the first chunk error,
 * the verification error or the final status. Each flaw is made to pass the checks before the one
 * it is meant for, so the expected code shows which check caught it.
 */
import {readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {createFullProjectExport} from "#shell/complete-export/complete-export.ts";
import {testWorkshop} from "#shell/git/testing/test-workshop.ts";
import {createSampleCheckout} from "#shell/project-upload/testing/sample-checkout.ts";
import {startTestService} from "../testing/client.ts";
import {uploads} from "./uploads.ts";

test("commits an intact copy, and rejects a wrong chunk, part, summary or bundle", async () => {
  const workshop = testWorkshop();
  const copy = await createFullProjectExport(createSampleCheckout(workshop, 100).path, {
    outputDirectory: join(workshop.folder, "copy"),
    globalExcludesFile: null,
  });
  // With `insecure` set, the helper leaves the certificates of this process alone.
  const {service} = await startTestService({insecure: true});
  const {token} = service.signIn("ada@lumora.test");
  const clientHeaders = {
    authorization: `Bearer ${token}`,
    accept: "application/vnd.lumora.repository-v2+json",
  };

  async function send(method: string, path: string, body: object, headers: object = {}) {
    const response = await fetch(`${service.address()}/api/project-uploads${path}`, {
      method,
      body: body instanceof Buffer ? new Uint8Array(body) : JSON.stringify(body),
      headers: {
        ...clientHeaders,
        "x-tobble-upload-protocol": "1",
        "content-type": body instanceof Buffer ? "application/octet-stream" : "application/json",
        ...headers,
      },
    });
    // `Object` turns null into an empty object, so callers can destructure any answer.
    return Object(await response.json());
  }

  /** `corrupt` flips a byte of the history: before both digests, between the part’s and the chunk’s, or after. */
  async function upload({corrupt = "", summary = copy.summary}) {
    const parts = copy.parts.map(({name, file}) => {
      const intact = readFileSync(file);
      const body = Buffer.from(intact);
      // Flipping the lowest bit keeps the length, so the chunk passes the length check and only
      // its content is wrong.
      if (corrupt && name === "history")
        body.writeUInt8(body.readUInt8(body.length - 30) ^ 1, body.length - 30);
      // "after hashing" takes both digests from the intact bytes, so the chunk check fails.
      // "between the digests" takes only the part's digest from them, so the chunk passes and the
      // part fails. "before hashing" takes both from the corrupt bytes, which leaves the damage
      // for Git to find.
      const chunkSha256 = sha256Hex(corrupt === "after hashing" ? intact : body);
      return {name, body, chunkSha256, sha256: sha256Hex(corrupt === "before hashing" ? body : intact)};
    });
    // A fresh request id opens a new session, where a repeated one would return the earlier
    // session.
    const {uploadId} = await send("POST", "", {
      requestId: crypto.randomUUID(),
      name: "tidepool",
      format: "git-history-v1",
      manifestSha256: copy.manifestSha256,
      parts: parts.map(({name, body, sha256}) => ({name, bytes: body.length, sha256})),
      summary,
      client: {app: "lumora-desktop", version: "1", git: "2"},
    });
    for (const {name, body, chunkSha256} of parts) {
      const headers = {"x-tobble-chunk-sha256": chunkSha256};
      // Only chunk 0 is sent, so each part has to fit into a single chunk.
      const {code} = await send("PUT", `/${uploadId}/parts/${name}/chunks/0`, body, headers);
      if (code) return code;
    }
    await send("POST", `/${uploadId}/complete`, {});
    // The request above is answered while verification is still running, so its outcome has to be
    // awaited.
    await uploads(service.core).verified();
    // Sessions are listed oldest first, so the last one belongs to this call.
    const session = uploads(service.core).sessions().at(-1);
    return session?.error?.code ?? session?.status;
  }

  expect(await upload({})).toBe("committed");
  const roomId = uploads(service.core).sessions()[0]?.project?.roomId;
  const listing = await fetch(`${service.address()}/api/rooms/${roomId}/repository`, {
    headers: clientHeaders,
  });
  expect(await listing.json()).toMatchObject({files: [{path: "README.md"}, {path: "src/main.ts"}]});

  expect(await upload({corrupt: "after hashing"})).toBe("CHUNK_CHECKSUM");
  expect(await upload({corrupt: "between the digests"})).toBe("PART_CHECKSUM");
  expect(await upload({corrupt: "before hashing"})).toBe("OBJECT_INVALID");
  // The manifest itself stays intact, and only the summary declared beside it differs.
  expect(await upload({summary: {...copy.summary, refCount: 9}})).toBe("MANIFEST_INVALID");
});
