export {
  getAccountToken,
  loadAccountToken,
  onAccountTokenChange,
  saveAccountToken,
  setMemoryAccountToken,
} from "./account/account-token.ts";
export {native} from "./bridge.ts";
export {copy} from "./clipboard.ts";
export {parseInvite} from "./lobby/invitations/invitation-codes.ts";
export {collaborationUrl, serverUrl} from "./service/addresses.ts";
export {ApiError} from "./service/api-error.ts";
export {api, downloadApiFile} from "./service/service-client.ts";
export {
  forget,
  getPreferenceAccountId,
  persist,
  removeLegacySessions,
  setPreferenceScope,
  stored,
} from "./storage/preferences.ts";
