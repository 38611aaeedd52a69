import type {Random} from "#scripts/fuzz/support/random.ts";
import {AWS_SECRETS, PASSWORDS, PROVIDER_TOKENS} from "./secret-kinds.ts";

export interface SecretContext {
  readonly kinds: Readonly<Record<string, (random: Random) => string>>;
  /** Each returns a text, or a JSON value as tool calls carry it, that contains the secret. */
  readonly samples: readonly ((secret: string) => unknown)[];
}

const passwords = (...samples: SecretContext["samples"]): SecretContext => ({kinds: PASSWORDS, samples});

/** Where secrets occur in the transcripts of coding agents. Redaction is developed against these phrasings. */
export const SECRET_CONTEXTS: Readonly<Record<string, SecretContext>> = {
  "environment variables": passwords(
    s => `DB_PASSWORD=${s}\nPORT=5432`,
    s => `export JWT_SECRET='${s}'`,
    s => `SMTP_PASS="${s}"\nSMTP_HOST=mail.test`,
    s => `SESSION_SECRET=${s} npm start`,
    s => `      - POSTGRES_PASSWORD=${s}\n      - POSTGRES_USER=app`,
    s => ({env: {ENCRYPTION_KEY: s, NODE_ENV: "test"}}),
    s => ({mcpServers: {db: {command: "npx", env: {DB_PASSWORD: s}}}}),
  ),
  "configuration files": passwords(
    s => `database:\n  user: app\n  password: ${s}\n  port: 5432`,
    s => `spring.datasource.password=${s}`,
    s => `[smtp]\nuser = mailer\npassword = ${s}\n`,
    s => `{"username": "ada", "password": "${s}", "port": 1}`,
    s => `<server>\n  <username>ada</username>\n  <password>${s}</password>\n</server>`,
    s => `<add key="ApiSecret" value="${s}" />`,
    s => `machine api.test login ada password ${s}`,
    s => `client_secret: "${s}"`,
    s => `//registry.test/:_password=${s}`,
  ),
  "source code": passwords(
    s => `const password = "${s}";`,
    s => `  apiKey: '${s}',`,
    s => `os.environ["API_SECRET"] = "${s}"`,
    s => `process.env.JWT_SECRET = process.env.JWT_SECRET || "${s}";`,
    s => `define('DB_PASSWORD', '${s}');`,
    s => `client = Client(user="ada", password="${s}")`,
    s => `static final String PASSWORD = "${s}";`,
    s => `await login({email: "ada@example.com", password: \`${s}\`});`,
    s => `const secretKey = process.env.SECRET_KEY ?? "${s}";`,
  ),
  "command options": passwords(
    s => `mysqladmin --password=${s} -u root status`,
    s => `tool login --user ada --password ${s}`,
    s => `vault-cli --token '${s}' read`,
    s => `deploy --api-key="${s}" --region eu`,
    s => `sshpass -p '${s}' ssh ada@host.test`,
    s => `mysql -uroot -p'${s}' main`,
    s => `curl -u 'ada:${s}' https://api.test`,
    s => `redis-cli -h cache.test -a '${s}' ping`,
    s => `docker login -u ada -p '${s}' registry.test`,
    s => `kubectl create secret generic db --from-literal=password='${s}'`,
    s => `gh secret set DB_PASSWORD --body '${s}'`,
    s => ({command: ["tool", "login", "--password", s, "--verbose"]}),
  ),
  "commands that read a secret": passwords(
    s => `echo '${s}' | sudo -S apt-get update`,
    s => `echo "${s}" | docker login --username ada --password-stdin`,
    s => `printf '%s' '${s}' | gh secret set API_TOKEN`,
    s => `echo 'ada:${s}' | sudo chpasswd`,
    s => `sudo -S systemctl restart nginx <<< '${s}'`,
    s => `unzip -P '${s}' backup.zip`,
    s => `openssl enc -d -aes-256-cbc -in a.enc -pass 'pass:${s}'`,
    s => `aws configure set aws_secret_access_key '${s}'`,
    s => `psql -c "ALTER USER app WITH PASSWORD '${s}'"`,
  ),
  headers: passwords(
    s => `curl -H "X-Api-Key: ${s}" https://api.test`,
    s => `> X-Auth-Token: ${s}\n> Accept: */*`,
    s => `headers: {"x-api-secret": "${s}"}`,
    s => `Authorization: Basic ${btoa(`ada:${s}`)}`,
    s => `Cookie: sid=${encodeURIComponent(s)}; theme=dark`,
    s => `Set-Cookie: session=${encodeURIComponent(s)}; Path=/; HttpOnly`,
  ),
  "URLs and connection strings": passwords(
    s => `postgres://app:${encodeURIComponent(s)}@db.test:5432/main`,
    s => `DATABASE_URL=mysql://root:${encodeURIComponent(s)}@localhost/app`,
    s => `redis://:${encodeURIComponent(s)}@cache.test:6379/0`,
    s => `https://api.test/v1/items?api_key=${encodeURIComponent(s)}&page=2`,
    s => `https://app.test/reset?token=${encodeURIComponent(s)}`,
    s => `Server=db.test;Database=app;User Id=sa;Password=${s};Encrypt=true`,
    s => `psql "host=db.test user=app password=${s} dbname=main"`,
    s => `git clone https://ada:${encodeURIComponent(s)}@git.test/app.git`,
  ),
  "name and value pairs": passwords(
    s => ({name: "JWT_SECRET", value: s}),
    s => ({key: "DB_PASSWORD", value: s, target: ["production"]}),
    s => `{"name": "JWT_SECRET", "value": "${s}"}`,
    s => `- name: DB_PASSWORD\n  value: ${s}\n- name: PORT`,
    s => `- name: DB_PASSWORD\n  value: "${s}"`,
    s =>
      JSON.stringify(
        {
          environment: [
            {name: "PORT", value: "1"},
            {name: "API_TOKEN", value: s},
          ],
        },
        null,
        2,
      ),
    s => ({envVars: [{key: "STRIPE_SECRET", type: "encrypted", value: s}]}),
    s => `variable "db_password" {\n  type    = string\n  default = "${s}"\n}`,
    s => ({ParameterKey: "DbPassword", ParameterValue: s}),
  ),
  "browser form tools": passwords(
    s => ({element: "Password textbox", ref: "e12", text: s}),
    s => ({element: "Password field", ref: "e12", text: s, submit: true}),
    s => JSON.stringify({element: "Password input", ref: "s1e14", text: s}),
    s => ({
      fields: [
        {name: "Email", type: "textbox", ref: "e3", value: "ada@example.com"},
        {name: "Password", type: "textbox", ref: "e5", value: s},
      ],
    }),
    s => ({selector: "#password", value: s}),
    s => ({selector: "input[type='password']", text: s}),
    s => JSON.stringify({selector: 'input[name="passwd"]', value: s}),
    s => `- textbox "Password" [ref=e14]: ${s}`,
  ),
  "browser automation code": passwords(
    s => `await page.fill('#password', '${s}');`,
    s => `await page.getByLabel("Password").fill("${s}");`,
    s => `await page.getByRole('textbox', { name: 'Password' }).fill('${s}');`,
    s => `await page.locator('input[type="password"]').fill('${s}');`,
    s => `driver.find_element(By.ID, "password").send_keys("${s}")`,
    s => `cy.get('[name=password]').type('${s}')`,
    s => `document.querySelector("#password").value = "${s}";`,
    s => `await page.type("input[name=password]", "${s}", {delay: 20});`,
  ),
  "tables and CSV": passwords(
    s => `name,email,password\nada,ada@example.com,${s}\n`,
    s => `| User | Password |\n|------|----------|\n| ada  | ${s} |`,
    s => ` id | username | password\n----+----------+---------\n  1 | ada      | ${s}\n(1 row)`,
    s => `username\tpassword\nada\t${s}`,
    s => `| Password | \`${s}\` |`,
    s => `| DB_PASSWORD | ${s} |`,
    s => `INSERT INTO users (name, password) VALUES ('ada', '${s}');`,
  ),
  prose: passwords(
    s => `Log in with ada@example.com and password ${s}`,
    s => `The password is ${s}.`,
    s => `use the password ${s} to sign in`,
    s => `Login: ada / password: ${s}`,
    s => `Username: ada\nPassword: ${s}\n`,
    s => `the admin password was changed to ${s}, please update it`,
    s => `My API key is ${s}`,
    s => `Here's the token: ${s}`,
    s => `- **Password:** \`${s}\``,
    s => `Sign in as ada with the password "${s}" and open the settings.`,
    s => `email ada@example.com pw ${s}`,
    s => `Credentials: ada@example.com / ${s}`,
  ),
  "logs and prompts": passwords(
    s => `[info] connecting with user=app password=${s} host=db`,
    s => `2026-03-01 12:00:00 DEBUG auth: password ${s} accepted for ada`,
    s => `Generated admin password: ${s}`,
    s => `Enter password: ${s}\nWelcome`,
    s => `{ username: 'ada', password: '${s}' }`,
    s => `Your new token is:\n\n    ${s}\n`,
    s => `+DB_PASSWORD=${s}\n-DB_PASSWORD=changeme`,
  ),
  "AWS credentials": {
    kinds: AWS_SECRETS,
    samples: [
      s => `AWS Access Key ID [None]: AKIAIOSFODNN7EXAMPLE\nAWS Secret Access Key [None]: ${s}\n`,
      s => `Access key ID,Secret access key\nAKIAIOSFODNN7EXAMPLE,${s}\n`,
      s => `User name,Access key ID,Secret access key\nada,AKIAIOSFODNN7EXAMPLE,${s}\n`,
      s => `AKIAIOSFODNN7EXAMPLE\n${s}\n`,
      s => `[default]\naws_access_key_id = AKIAIOSFODNN7EXAMPLE\naws_secret_access_key = ${s}`,
      s => `"AccessKeyId": "AKIAIOSFODNN7EXAMPLE",\n        "SecretAccessKey": "${s}",`,
    ],
  },
  "provider tokens": {
    kinds: PROVIDER_TOKENS,
    samples: [
      s => `I created the bot, here it is: ${s}`,
      s => `const bot = new Bot("${s}");`,
      s => `client.login('${s}')`,
      s => ({command: `node bot.js ${s}`}),
      s => `BOT=${s}`,
    ],
  },
};
