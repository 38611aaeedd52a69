import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import {createLocalFileSharing} from "#shell/device/local-files/local-file-sharing.ts";
import {type FeatureContext, inUserData} from "./context.ts";
import {createLocalFileScopes} from "./local-file-scopes.ts";

/** Shares local files with the agents of the sessions that the user has allowed. */
export function startLocalFiles(context: FeatureContext) {
  const {channels, serviceUrl, getOwner} = context;
  const sharing = createLocalFileSharing({
    serviceUrl,
    getAccount: () => {
      const token = getOwner();
      return token ? {id: token, token} : null;
    },
    preferencesFile: inUserData(context, "local-file-preferences.json"),
  });
  const {rememberLocalFiles, releaseLocalFiles} = createLocalFileScopes(sharing.release);

  const {handle} = onlyTrusted(channels.handlers, channels.trusted);
  handle("kivo:local-files:get", ({sender}, scope) => {
    rememberLocalFiles(sender, scope);
    return sharing.get(scope);
  });
  handle("kivo:local-files:set", ({sender}, scope, allowed) => {
    rememberLocalFiles(sender, scope);
    return sharing.set(scope, allowed);
  });
  return {invalidate: sharing.invalidate, releaseLocalFiles};
}
