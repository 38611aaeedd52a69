import {expect, test} from "vitest";
import {credentialRule, credentialRuleByName, isPrivateKeyHead} from "./credential-rules.ts";

test("recognises credential files by name", () => {
  const names: Record<string, readonly string[]> = {
    "env-file": [".env", ".env.local", ".ENVRC", "app/.env.production", ".env/readme.md", ".env/id.pem"],
    "auth-json": ["x/Auth.JSON"],
    pem: ["server.pem", ".pem", "id_rsa.pem"],
    key: ["a.b.KEY", "putty.ppk"],
    p12: ["cert.p12", "cert.pfx"],
    "git-credentials": [".git-credentials"],
    pypirc: [".pypirc"],
    netrc: [".netrc", "_netrc"],
    pgpass: [".pgpass", "pgpass.conf"],
    "aws-credentials": [".aws/credentials", "deploy/.AWS/credentials"],
    "docker-config": [".docker/config.json"],
    "kube-config": [".kube/config"],
    "service-account": ["service-account.json", "keys/service_account-prod.json"],
    "credentials-json": [".credentials.json"],
    "probe-ssh-key": ["id_rsa", "keys/id_ed25519_work", "id_rsa.old"],
  };
  for (const [rule, paths] of Object.entries(names))
    for (const path of paths) expect(credentialRuleByName(path), path).toBe(rule);
  for (const path of [
    ".env.example",
    "environment",
    "credentials.json",
    ".npmrc",
    "store.jks",
    ".aws/config",
    "credentials",
    "config",
    "aws/.aws/x/credentials",
    "service-account.schema.json",
    "service-accounts.json",
    "id_rsa.pub",
    "id_rsa.PUB",
    "ID_RSA",
    "id_",
    "key",
  ])
    expect(credentialRuleByName(path), path).toBe(undefined);
});

test("a file named like an SSH key is a credential only if it starts with a key header", () => {
  const key = Buffer.from("-----BEGIN OPENSSH PRIVATE KEY-----\nabc");
  expect(credentialRule("id_ed25519", key)).toBe("ssh-private-key");
  expect(credentialRule("server.pem", Buffer.from("text"))).toBe("pem");
  for (const head of [undefined, Buffer.alloc(0), Buffer.from("ssh-ed25519 AAAA"), Buffer.from(` ${key}`)])
    expect(credentialRule("id_ed25519", head)).toBe(undefined);

  const beyond = `-----BEGIN ${"A".repeat(40)} PRIVATE KEY-----`;
  expect(isPrivateKeyHead(Buffer.from(beyond))).toBe(false);
  expect(isPrivateKeyHead(Buffer.from("-----BEGIN PGP PRIVATE KEY BLOCK-----"))).toBe(false);
  expect(isPrivateKeyHead(Buffer.concat([Buffer.from("xx"), key]).subarray(2))).toBe(true);
  expect(() => isPrivateKeyHead(key.buffer as unknown as Uint8Array)).toThrow(TypeError);
});
