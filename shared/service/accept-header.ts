/** Lists the repository formats this client understands. The upload routes return 426 without the v2 type. */
export const REPOSITORY_CLIENT_ACCEPT =
  "application/json, application/vnd.lumora.repository-v1+json, application/vnd.lumora.repository-v2+json";
