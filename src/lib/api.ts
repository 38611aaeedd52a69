/** The service client's public surface. Code outside `service/` imports it from here. */
export {ApiError, errorStatus, isAccessRefusal, isTokenRefusal} from "./service/api-error.ts";
export {apiPath} from "./service/api-path.ts";
export {accountErrorText, errorText} from "./service/error-text.ts";
export {
  API_ACCEPT_HEADER,
  type ApiOptions,
  type ApiRequest,
  api,
  authApi,
  createServiceClient,
  downloadApiFile,
  parseResponse,
  REQUEST_TIMEOUT_MS,
} from "./service/service-client.ts";
