import {isAbsolute} from "node:path";
import {isSecretName} from "#shared/paths/secret-names.ts";

/** Folders of tools and accounts. Nothing below them is ever offered as a project. Names are compared in lower case. */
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

/** What a copy of a project's files leaves out whole, be it a folder or a file. Compared in lower case. */
export const EXCLUDED_DIRECTORIES: ReadonlySet<string> = new Set([
  ...SENSITIVE_DIRECTORIES,
  ".runs",
  ".venv",
  "venv",
  "node_modules",
  "bower_components",
  "dist",
  "build",
  ".next",
  ".nuxt",
  ".cache",
  "coverage",
  "target",
  "__pycache__",
]);

export const PRIVATE_NAMES: ReadonlySet<string> = new Set([
  ".npmrc",
  ".pypirc",
  ".netrc",
  ".git-credentials",
  ".gitconfig",
  ".claude.json",
  ".codex-global-state.json",
  ".bash_history",
  ".zsh_history",
  ".python_history",
  ".bashrc",
  ".zshrc",
  ".profile",
  ".bash_profile",
  ".zprofile",
  ".ds_store",
  "auth.json",
  "id_rsa",
  "id_dsa",
  "id_ecdsa",
  "id_ed25519",
]);

/** Whether a file or folder of this name is private to its owner. */
export function privateName(name: string): boolean {
  const lower = name.toLowerCase();
  return PRIVATE_NAMES.has(lower) || isSecretName(lower);
}

/** Whether a value is a path below a project that means the same on every system. */
export function validRelative(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= 240 &&
    !/[\0-\x1f\\:]/.test(value) &&
    !isAbsolute(value) &&
    value.split("/").every(part => part !== "" && part !== "." && part !== "..")
  );
}
