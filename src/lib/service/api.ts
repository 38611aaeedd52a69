/** The service client's public surface. Code outside `service/` imports it from here. */
export {ApiError, errorStatus, isAccessRefusal, isTokenRefusal} from "./api-error.ts";
export {apiPath} from "./api-path.ts";
export {accountErrorText, errorText} from "./error-text.ts";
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
} from "./service-client.ts";
