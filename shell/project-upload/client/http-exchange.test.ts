import {once} from "node:events";
import {Agent, createServer, type RequestListener} from "node:http";
import {expect, onTestFinished, test, vi} from "vitest";
import {decodeAnswer, putChunkOverHttp, sendRequest, WRITE_SLICE_BYTES} from "./http-exchange.ts";

async function serve(listener: RequestListener) {
  const server = createServer(listener).listen(0, "127.0.0.1");
  await once(server, "listening");
  const agent = new Agent({keepAlive: true});
  onTestFinished(() => {
    agent.destroy();
    server.close().closeAllConnections();
  });
  const onConnection = vi.fn();
  server.on("connection", onConnection);
  return {url: `http://127.0.0.1:${Object(server.address()).port}`, agent, onConnection};
}

test("sends an explicit length, reports each flushed slice and reuses the connection", async () => {
  const {url, agent, onConnection} = await serve((request, response) =>
    request.resume().on("end", () => response.end(`${request.method} ${request.headers["content-length"]}`)),
  );
  const onBytes = vi.fn();
  const body = Buffer.alloc(WRITE_SLICE_BYTES + 1);
  expect((await putChunkOverHttp(url, {agent, body, onBytes})).text).toBe(`PUT ${body.length}`);
  expect(onBytes.mock.calls).toEqual([[WRITE_SLICE_BYTES], [1]]);
  expect((await sendRequest(url, {agent, method: "POST"})).text).toBe("POST 0");
  expect((await sendRequest(url, {agent, method: "DELETE"})).text).toBe("DELETE undefined");
  expect(onConnection).toHaveBeenCalledOnce();
});

test("returns an early response, stops writing and discards the connection", async () => {
  const {url, agent, onConnection} = await serve((_request, response) => {
    // Leaves the response open, so that the server does not drain the body.
    response.writeHead(413, {"Content-Length": 2}).write("no");
  });
  const onBytes = vi.fn();
  const slices = 256;
  const body = Buffer.alloc(slices * WRITE_SLICE_BYTES);
  expect(await putChunkOverHttp(url, {agent, body, onBytes})).toMatchObject({status: 413, text: "no"});
  expect(onBytes.mock.calls.length).toBeLessThan(slices);
  await sendRequest(url, {agent});
  expect(onConnection).toHaveBeenCalledTimes(2);
});

test("caps the response and rejects a truncated one", async () => {
  const {url} = await serve((request, response) => {
    if (request.url === "/half")
      response.writeHead(200, {"Content-Length": 9}).write("1", () => response.destroy());
    else response.end("12345");
  });
  expect(await sendRequest(url, {maxResponseBytes: 5})).toMatchObject({text: "12345"});
  await expect(sendRequest(url, {maxResponseBytes: 4})).rejects.toMatchObject({kind: "too-large"});
  await expect(sendRequest(`${url}/half`)).rejects.toMatchObject({kind: "network", code: "ECONNRESET"});
});

test("ends a silent request on abort, at its deadline, or when idle, also on a reused connection", async () => {
  const {url, agent, onConnection} = await serve((request, response) => {
    if (request.url === "/ok") response.end();
  });
  await expect(sendRequest(url, {signal: AbortSignal.abort()})).rejects.toMatchObject({kind: "aborted"});
  await sendRequest(`${url}/ok`, {agent});
  await expect(sendRequest(url, {agent, idleTimeoutMs: 10})).rejects.toThrow("The connection stalled.");
  expect(onConnection).toHaveBeenCalledOnce();
  await expect(sendRequest(url, {deadlineMs: 10})).rejects.toThrow("The request took too long.");
  await expect(sendRequest(url, {signal: AbortSignal.timeout(10)})).rejects.toMatchObject({kind: "aborted"});
});

test.for([
  ["0", 0],
  [" 7200 ", 120_000],
  [["3", "9"], 3000],
  ["Thu, 01 Jan 1970 00:01:05 GMT", 5000],
  ["Thu, 01 Jan 1970 00:00:05 GMT", 0],
  ["1.5", undefined],
  ["soon", undefined],
])("reads Retry-After %j as %j", ([value, retryAfterMs]) => {
  const headers = {"retry-after": Array.isArray(value) ? value : String(value)};
  expect(decodeAnswer({status: 503, headers, text: "<html>"}, 60_000)).toEqual({status: 503, retryAfterMs});
});
