import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import {type FeatureContext, inUserData} from "./context.ts";
import {createLocalFileScopes} from "./local-file-scopes.ts";

/** Shares local files with the agents of the sessions that the user has allowed. */
export function startLocalFiles(context: FeatureContext) {
  const {services, channels, serviceUrl, getOwner} = context;
  if (!services.localFiles) return undefined;
  const sharing = services.localFiles.createLocalFileSharing({
    serviceUrl,
    getAccount: () => {
      const token = getOwner();
      return token ? {id: token, token} : null;
    },
    preferencesFile: inUserData(context, "local-file-preferences.json"),
  });
  const {rememberLocalFiles, releaseLocalFiles} = createLocalFileScopes(scope => sharing.release(scope));

  const {handle} = onlyTrusted(channels.handlers, channels.trusted);
  handle("kivo:local-files:get", ({sender}, scope) => {
    rememberLocalFiles(sender, scope);
    return sharing.get(scope);
  });
  handle("kivo:local-files:set", ({sender}, scope, allowed) => {
    rememberLocalFiles(sender, scope);
    return sharing.set(scope, allowed);
  });
  return {invalidate: () => sharing.invalidate(), releaseLocalFiles};
}
