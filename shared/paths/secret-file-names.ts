// Every list and test here works on lower-case names.

/** Folders that hold the settings and credentials of tools and accounts. */
export const SENSITIVE_DIRECTORIES: ReadonlySet<string> = new Set([
  ".git",
  ".ssh",
  ".aws",
  ".azure",
  ".kube",
  ".gnupg",
  ".config",
  ".docker",
  ".codex",
  ".claude",
]);

const SECRET_FILES: ReadonlySet<string> = new Set([
  ".npmrc",
  ".pypirc",
  ".netrc",
  ".git-credentials",
  ".gitconfig",
  ".claude.json",
  ".codex-global-state.json",
  ".bash_history",
  ".zsh_history",
  "auth.json",
  "id_rsa",
  "id_dsa",
  "id_ecdsa",
  "id_ed25519",
]);

/** File names that are never copied: the secret files, plus personal ones that are safe to read locally. */
export const PRIVATE_NAMES: ReadonlySet<string> = new Set([
  ...SECRET_FILES,
  ".python_history",
  ".bashrc",
  ".zshrc",
  ".profile",
  ".bash_profile",
  ".zprofile",
  ".ds_store",
]);

const CREDENTIAL_NAME = /^(?:credentials?|secrets?)(?:\.|$)/;
const KEY_FILE_NAME = /\.(?:pem|key|p12|pfx|ppk|keystore)$/;

/** Whether a file or folder with this name usually contains secrets. */
export function isSecretName(lowerCaseName: string): boolean {
  return (
    SECRET_FILES.has(lowerCaseName) ||
    lowerCaseName.startsWith(".env") ||
    CREDENTIAL_NAME.test(lowerCaseName) ||
    KEY_FILE_NAME.test(lowerCaseName)
  );
}
