const CREDENTIAL_NAME = /^(?:credentials?|secrets?)(?:\.|$)/;
const KEY_FILE_NAME = /\.(?:pem|key|p12|pfx|ppk|keystore)$/;

/** Whether a file or folder name, given in lower case, is one under which secrets are usually kept. */
export function isSecretName(lowerCaseName: string): boolean {
  return (
    lowerCaseName.startsWith(".env") ||
    CREDENTIAL_NAME.test(lowerCaseName) ||
    KEY_FILE_NAME.test(lowerCaseName)
  );
}
