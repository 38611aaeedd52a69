import type {SecretContext} from "./secret-contexts.ts";
import {AWS_SECRETS, PASSWORDS, PROVIDER_TOKENS} from "./secret-kinds.ts";

const passwords = (...samples: SecretContext["samples"]): SecretContext => ({kinds: PASSWORDS, samples});

/**
 * Other phrasings of the same contexts, which measure how well redaction generalises. Once redaction was improved for
 * one of them, it belongs into `SECRET_CONTEXTS`, and this list needs new ones.
 */
export const HELD_OUT_CONTEXTS: Readonly<Record<string, SecretContext>> = {
  "environment variables": passwords(
    s => `heroku config:set MAIL_PASSWORD='${s}' --app shop`,
    s => `RUN export NPM_TOKEN=${s} && npm ci`,
  ),
  "configuration files": passwords(
    s => `[client]\nuser=root\npassword="${s}"`,
    s => `services:\n  db:\n    environment:\n      MYSQL_ROOT_PASSWORD: ${s}\n`,
    s => `auth_token = "${s}" # rotate me`,
  ),
  "source code": passwords(
    s => `self.client = Api(token="${s}", timeout=5)`,
    s => `val apiSecret = "${s}"`,
    s => `$pdo = new PDO($dsn, 'ada', '${s}');`,
  ),
  "command options": passwords(
    s => `gpg --batch --yes --passphrase ${s} -c notes.txt`,
    s => `mariadb-dump -u backup -p'${s}' shop > shop.sql`,
    s => `curl -X POST -d 'user=ada&password=${encodeURIComponent(s)}' https://app.test/login`,
  ),
  "commands that read a secret": passwords(s => `echo '${s}' | sudo -S systemctl restart nginx`),
  headers: passwords(
    s => `-H 'X-Auth-Token:${s}'`,
    s => `{"headers": {"Authorization": "Token ${s}"}}`,
  ),
  "URLs and connection strings": passwords(
    s => `rediss://default:${encodeURIComponent(s)}@cache.test:6380`,
    s => `wss://live.test/socket?auth_token=${encodeURIComponent(s)}`,
  ),
  "name and value pairs": passwords(
    s => ({name: "POSTGRES_PASSWORD", value: s, sensitive: true}),
    s => `{"key":"stripe_secret","type":"string","value":"${s}"}`,
  ),
  "browser form tools": passwords(
    s => ({element: "password input on the login form", ref: "e7", text: s, submit: true}),
    s => ({selector: 'input[name="login[password]"]', value: s}),
  ),
  "browser automation code": passwords(
    s => `await page.locator('#user_password').fill("${s}")`,
    s => `await page.getByRole("textbox", {name: "Password"}).pressSequentially("${s}");`,
  ),
  "tables and CSV": passwords(
    s => `id,username,secret\n1,ada,${s}\n2,grace,none\n`,
    s => `| Service | Login | Password |\n|:--|:--|:--|\n| Grafana | admin | \`${s}\` |`,
  ),
  prose: passwords(
    s => `You'll need the password: ${s}`,
    s => `please log in with user ada and the password ${s}, then check the invoice page`,
    s => `The old password was ${s}`,
    s => `its api key is ${s}`,
    s => `I changed it, now it's ${s}`,
  ),
  "logs and prompts": passwords(s => `INFO seeded admin@example.com with password=${s}`),
  "AWS credentials": {
    kinds: AWS_SECRETS,
    samples: [s => `id AKIAIOSFODNN7EXAMPLE\nsecret ${s}`, s => `set AWS_SECRET_ACCESS_KEY=${s}`],
  },
  "provider tokens": {
    kinds: PROVIDER_TOKENS,
    samples: [s => `"${s}"`, s => `curl https://api.test -d key=${s}`],
  },
};
