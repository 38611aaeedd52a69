import type {SecretContext} from "./secret-contexts.ts";
import {AWS_SECRETS, PASSWORDS, PROVIDER_TOKENS} from "./secret-kinds.ts";

const passwords = (...samples: SecretContext["samples"]): SecretContext => ({kinds: PASSWORDS, samples});

/**
 * Other phrasings of the same contexts, for measuring how well redaction generalises. Do not develop against these: if
 * one leaks, fix its class in the tables, and replace it here.
 */
export const HELD_OUT_CONTEXTS: Readonly<Record<string, SecretContext>> = {
  "environment variables": passwords(
    s => `ENV ADMIN_PASSWORD=${s}`,
    s => `set -x MAIL_PASSWORD '${s}'`,
    s => `$env:SERVICE_TOKEN = "${s}"`,
    s => `docker run -e MYSQL_ROOT_PASSWORD=${s} -d mysql:8`,
    s => ({environment: {APP_SECRET: s, TZ: "UTC"}}),
    s => `REDIS_PASSWORD=${s}   # local only`,
  ),
  "configuration files": passwords(
    s => `auth:\n    username: grace\n    passwd: ${s}\n    timeout: 30`,
    s => `[database]\npassword="${s}"\nhost="db"`,
    s => `{"smtp":{"host":"mail.test","pass":"${s}"}}`,
    s => `hibernate.connection.password = ${s}`,
    s => `<property name="password" value="${s}"/>`,
    s => `jwt:\n  secret: '${s}'`,
    s => `requirepass ${s}`,
  ),
  "source code": passwords(
    s => `$config['db']['password'] = '${s}';`,
    s => `DB = {"user": "root", "passwd": "${s}"}`,
    s => `let token: &str = "${s}";`,
    s => `var dbPassword string = "${s}"`,
    s => `jwt.sign(payload, "${s}", {expiresIn: "1h"}) // secret: "${s}"`,
    s => `password := "${s}"`,
    s => `private const string ApiSecret = "${s}";`,
    s => `auth=("grace", "${s}")`,
  ),
  "command options": passwords(
    s => `restic -r repo --password '${s}' backup`,
    s => `az login --service-principal -u app --password '${s}' --tenant t`,
    s => `npm run seed -- --admin-password=${s}`,
    s => `heroku config:set SECRET_KEY_BASE='${s}'`,
    s => `wget --user=grace --password='${s}' https://files.test/a`,
    s => `mongosh --username root --password ${s} --eval "db.stats()"`,
    s => `ldapsearch -D cn=admin -w '${s}' -b dc=test`,
    s => ({args: ["serve", "--auth-token", s]}),
  ),
  "commands that read a secret": passwords(
    s => `echo ${s} | sudo -S ls /root`,
    s => `printf "${s}" | docker secret create db_password -`,
    s => `echo -n "${s}" | gcloud secrets create api --data-file=-`,
    s => `echo '${s}' | gh auth login --with-token`,
    s => `echo "${s}" | sudo -S -u postgres psql`,
    s => `gpg --batch --passphrase '${s}' -d a.gpg`,
    s => `7z x -p'${s}' backup.7z`,
    s => `mysql -e "CREATE USER 'app'@'%' IDENTIFIED BY '${s}'"`,
  ),
  headers: passwords(
    s => `http GET api.test X-Access-Token:${s}`,
    s => `fetch(url, {headers: {"X-Auth-Key": "${s}"}})`,
    s => `PRIVATE-TOKEN: ${s}`,
    s => `< set-cookie: auth=${encodeURIComponent(s)}; Max-Age=3600`,
    s => `proxy-authorization: Basic ${btoa(`grace:${s}`)}`,
  ),
  "URLs and connection strings": passwords(
    s => `mongodb+srv://grace:${encodeURIComponent(s)}@cluster0.test/app`,
    s => `amqp://guest:${encodeURIComponent(s)}@mq.test:5672`,
    s => `jdbc:mysql://db.test/app?user=root&password=${encodeURIComponent(s)}`,
    s => `Data Source=db;Initial Catalog=app;User ID=sa;Pwd=${s};`,
    s => `https://hooks.test/callback?client_secret=${encodeURIComponent(s)}`,
    s => `open https://grace:${encodeURIComponent(s)}@staging.test/`,
  ),
  "name and value pairs": passwords(
    s => ({id: "1", name: "MAIL_PASSWORD", value: s, secret: true}),
    s => ({variable: "APP_SECRET", value: s}),
    s => `{"Key":"DbPassword","Value":"${s}"}`,
    s => `[{"key": "SENTRY_AUTH_TOKEN", "scope": "all", "value": "${s}"}]`,
    s => `  - name: REDIS_PASSWORD\n    value: '${s}'\n    secure: true`,
    s => ({
      env: [
        {name: "TZ", value: "UTC"},
        {name: "SIGNING_KEY", value: s},
      ],
    }),
  ),
  "browser form tools": passwords(
    s => ({element: "Confirm password input box", ref: "e31", text: s, slowly: true}),
    s => ({selector: "[data-testid=login-password]", value: s}),
    s => JSON.stringify({fields: [{name: "Your password", type: "textbox", ref: "e9", value: s}]}),
    s => ({locator: "input#user_password", text: s}),
    s => ({label: "Current password", value: s}),
    s => ({placeholder: "Enter your password", text: s}),
  ),
  "browser automation code": passwords(
    s => `page.locator("#login-password").fill("${s}")`,
    s => `await page.getByPlaceholder('Your password').fill('${s}');`,
    s => `await user.type(screen.getByLabelText(/password/i), "${s}");`,
    s => `fill_in "Password", with: "${s}"`,
    s => `$("#password").val("${s}")`,
    s => `await page.getByTestId('password-input').pressSequentially('${s}');`,
  ),
  "tables and CSV": passwords(
    s => `login,password,role\ngrace,${s},admin`,
    s => `| Email | Password | Role |\n| --- | --- | --- |\n| grace@example.com | ${s} | admin |`,
    s =>
      `+----+-------+----------+\n| id | login | password |\n+----+-------+----------+\n|  1 | grace | ${s} |\n+----+-------+----------+`,
    s => `API_SECRET    ${s}`,
    s => `| Admin password | ${s} |`,
  ),
  prose: passwords(
    s => `You can sign in using grace@example.com with password ${s}`,
    s => `password for the staging site is ${s}`,
    s => `I set the database password to ${s} for now`,
    s => `user: grace, pass: ${s}`,
    s => `Try grace@example.com / ${s}`,
    s => `test account grace@example.com password: ${s} then click Save`,
    s => `the secret is "${s}"`,
    s => `Use this password: ${s}`,
    s => `my password's ${s}`,
  ),
  "logs and prompts": passwords(
    s => `Initial root password: ${s}`,
    s => `DEBUG login attempt user=grace pass=${s} ip=10.0.0.1`,
    s => `[sudo] password for grace: ${s}`,
    s => `A temporary password is generated for root@localhost: ${s}`,
    s => `Password [hidden]: ${s}`,
    s => `Object { user: "grace", token: "${s}" }`,
  ),
  "AWS credentials": {
    kinds: AWS_SECRETS,
    samples: [
      s => `Access key: AKIAIOSFODNN7EXAMPLE\nSecret key: ${s}`,
      s => `AWS_ACCESS_KEY_ID=AKIAIOSFODNN7EXAMPLE AWS_SECRET_ACCESS_KEY=${s} aws s3 ls`,
      s => `AKIAIOSFODNN7EXAMPLE ${s}`,
      s => `ACCESSKEY\tAKIAIOSFODNN7EXAMPLE\t${s}\tActive\tada`,
      s => `new AWS.Credentials("AKIAIOSFODNN7EXAMPLE", "${s}")`,
    ],
  },
  "provider tokens": {
    kinds: PROVIDER_TOKENS,
    samples: [
      s => `Done! Use this to access the HTTP API:\n${s}\nKeep it safe.`,
      s => `bot = telebot.TeleBot('${s}')`,
      s => `["run","${s}"]`,
      s => `(${s})`,
    ],
  },
};
