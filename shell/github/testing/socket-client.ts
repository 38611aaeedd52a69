import {createConnection} from "node:net";

/** Sends text to a Unix socket and returns everything received until the connection closes. */
export function exchange(path: string, text: string, {halfClose = false} = {}): Promise<string> {
  return new Promise((resolve, reject) => {
    let received = "";
    const connection = createConnection(path, () => {
      // A server that drops a request resets the connection.
      connection.off("error", reject).on("error", () => {});
      connection.write(text);
      if (halfClose) connection.end();
    });
    connection.on("error", reject).on("close", () => resolve(received));
    connection.on("data", chunk => {
      received += chunk;
    });
  });
}
