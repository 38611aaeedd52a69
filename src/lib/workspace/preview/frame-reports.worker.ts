import {fieldOf} from "#shared/service/fields.ts";

/**
 * Receives a token, and a port that a preview has sent. Forwards the messages that contain the token. Accessing the
 * data of one of the page's own messages can take many seconds, which must not block the window.
 */
addEventListener("message", ({data: token, ports: [port]}: MessageEvent<unknown>) => {
  port?.addEventListener("message", ({data}) => {
    if (fieldOf(data, "token") === token) postMessage(data);
    else port.close();
  });
  port?.start();
});
