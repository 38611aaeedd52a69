import type {SecretContext} from "./secret-contexts.ts";
import {AWS_SECRETS, PASSWORDS, PROVIDER_TOKENS} from "./secret-kinds.ts";

const passwords = (...samples: SecretContext["samples"]): SecretContext => ({kinds: PASSWORDS, samples});

/**
 * Other phrasings of the same contexts, which measure how well redaction generalises. Once redaction was improved for
 * one of them, it belongs into `SECRET_CONTEXTS`, and this list needs new ones.
 */
export const HELD_OUT_CONTEXTS: Readonly<Record<string, SecretContext>> = {
  "environment variables": passwords(
    s => `Environment="APP_PASSWORD=${s}"`,
    s => `MINIO_ROOT_USER=minio MINIO_ROOT_PASSWORD='${s}' minio server /data`,
    s => `process.env.SESSION_SECRET = "${s}";`,
  ),
  "configuration files": passwords(
    s => `basic_auth:\n  username: prom\n  password: '${s}'`,
    s => `smtp_sasl_password = ${s}`,
    s => `  "jwtSecret": "${s}",`,
    s => `rabbitmq.default_pass = ${s}`,
  ),
  "source code": passwords(
    s => `const SECRET = Buffer.from("${s}");`,
    s => `User.create!(email: "ada@example.com", password: "${s}")`,
    s => `expect(await verify("ada", "${s}")).toBe(true)`,
    s => `private String dbPassword = "${s}";`,
  ),
  "command options": passwords(
    s => `aws rds modify-db-instance --master-user-password '${s}'`,
    s => `createuser --pwprompt ada # ${s}`,
    s => `flyway -user=ada -password='${s}' migrate`,
    s => `mongosh -u ada -p '${s}' --authenticationDatabase admin`,
  ),
  "commands that read a secret": passwords(
    s => `printf '%s\\n' '${s}' | sudo -S true`,
    s => `echo "${s}" | helm registry login registry.test -u ada --password-stdin`,
    s => `echo "${s}" | npx wrangler secret put API_TOKEN`,
  ),
  headers: passwords(
    s => `axios.get(url, {headers: {"X-Access-Token": "${s}"}})`,
    s => `req.Header.Set("X-Api-Key", "${s}")`,
    s => `X-Vault-Token: ${s}`,
  ),
  "URLs and connection strings": passwords(
    s => `DATABASE_URL="postgresql://postgres:${encodeURIComponent(s)}@localhost:5433/app?schema=public"`,
    s => `sftp://ada:${encodeURIComponent(s)}@files.test/home`,
    s => `Host=db;Username=app;Password=${s};Database=main`,
  ),
  "name and value pairs": passwords(
    s => ({ParameterName: "/app/db-password", Type: "SecureString", Value: s}),
    s => `<entry key="smtp.password">${s}</entry>`,
    s => ({variables: [{name: "DEPLOY_TOKEN", protected: true, value: s}]}),
  ),
  "browser form tools": passwords(
    s => ({element: "Passwort Eingabefeld", ref: "e44", text: s}),
    s => ({selector: "form input[autocomplete=current-password]", text: s, clear: true}),
    s => ({fields: [{label: "Secret key", type: "text", value: s}]}),
  ),
  "browser automation code": passwords(
    s => `await page.locator('input[name="user[password]"]').fill('${s}');`,
    s => `await signInPage.passwordField.setValue("${s}");`,
    s => `cy.findByLabelText("Password").clear().type("${s}{enter}");`,
  ),
  "tables and CSV": passwords(
    s => `email,first_name,password\nada@example.com,Ada,${s}\ngrace@example.com,Grace,x`,
    s => `│ user │ password │\n├──────┼──────────┤\n│ ada  │ ${s} │`,
    s => `| Test account | ada@example.com | password: ${s} |`,
  ),
  prose: passwords(
    s => `For the demo use ada@example.com and ${s} as the password.`,
    s => `Can you sign in? The password should be ${s}`,
    s => `It asks for a password, try ${s}`,
    s => `wifi password: ${s}`,
    s => `the api token you asked for: ${s}`,
  ),
  "logs and prompts": passwords(
    s => `Please use the following password to proceed to installation:\n\n${s}\n`,
    s => `+ ADMIN_PASSWORD=${s}`,
    s => `Created user ada with password ${s}`,
  ),
  "AWS credentials": {
    kinds: AWS_SECRETS,
    samples: [
      s => `AccessKeyId: AKIAIOSFODNN7EXAMPLE\nCreateDate: '2026-03-01'\nSecretAccessKey: ${s}`,
      s => `aws_secret_key: ${s}`,
      s => `| AKIAIOSFODNN7EXAMPLE | ${s} |`,
    ],
  },
  "provider tokens": {
    kinds: PROVIDER_TOKENS,
    samples: [
      s => `- ${s}\n- next`,
      s => `Bot token (from the portal) → ${s}`,
      s => `new Client({auth: '${s}'})`,
    ],
  },
};
