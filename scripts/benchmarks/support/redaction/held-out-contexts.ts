import type {SecretContext} from "./secret-contexts.ts";
import {PASSWORDS} from "./secret-kinds.ts";

const passwords = (...samples: SecretContext["samples"]): SecretContext => ({kinds: PASSWORDS, samples});

/**
 * Other phrasings, which measure how well redaction generalises. Write new ones without looking at its rules. Once
 * redaction was improved for one of them, it belongs into `SECRET_CONTEXTS`, and this list needs new ones.
 */
export const HELD_OUT_CONTEXTS: Readonly<Record<string, SecretContext>> = {
  "source code": passwords(
    s => `imap = imaplib.IMAP4_SSL("mail.test")\nimap.login("ada", "${s}")`,
    s => `val auth = Credentials.basic("ada", "${s}")`,
    s => `$auth = base64_encode('ada:${s}');`,
    s => `config.Producer.Net.SASL.Password = "${s}"`,
    s => `let key = Hmac::<Sha256>::new_from_slice(b"${s}")?;`,
    s => `it("signs in", () => signIn("ada@example.com", "${s}"));`,
    s => `http.basicAuth('ada', '${s}')`,
    s => `DEFAULTS = {"admin": "${s}"}  # initial password`,
    s => `new MongoClient(uri, {auth: {username: "ada", password: "${s}"}})`,
    s => `private readonly pepper = "${s}";`,
    s => `SMTP.start('mail.test', 587, 'shop.test', 'ada', '${s}', :login)`,
    s => `cluster.authenticate("Administrator", "${s}")`,
    s => `const SECRET = Buffer.from("${s}");`,
  ),
  commands: passwords(
    s => ({command: `pg_dump "postgres://ada:${encodeURIComponent(s)}@db/shop" > dump.sql`}),
    s => ({command: `influx setup --username ada --password '${s}' --org shop --force`}),
    s => ({command: `snmpwalk -v3 -u ada -A '${s}' -l authNoPriv router`}),
    s => ({command: `lftp -u ada,'${s}' files.test`}),
    s => ({command: `curl -d "client_id=shop&client_secret=${encodeURIComponent(s)}" id.test/token`}),
    s => ({command: `wget --header="X-Token: ${s}" files.test/a`}),
    s => ({command: `echo "DB_PASSWORD=${s}" >> $GITHUB_ENV`}),
    s => ({command: `ansible all -m user -a "name=ada password=${s}"`}),
    s => ({command: `echo '${s}' | gpg --batch --passphrase-fd 0 -d a.gpg`}),
    s => ({command: `mc alias set local http://minio:9000 admin '${s}'`}),
    s => ({command: `keytool -importkeystore -srcstorepass '${s}' -srckeystore a.jks`}),
    s => ({command: `rabbitmqctl add_user ada '${s}'`}),
    s => ({command: `pulumi config set --secret dbPassword '${s}'`}),
    s => ({command: `doppler secrets set API_KEY='${s}'`}),
  ),
  files: passwords(
    s => `[ftp]\nhost = files.test\nuser = ada\npass = ${s}`,
    s => `Host=db\nUID=ada\nPWD=${s}`,
    s => `grafana:\n  adminUser: admin\n  adminPassword: ${s}`,
    s => `credentials:\n  - ada:${s}`,
    s => `<Password>${s}</Password>`,
    s => `{"type": "login", "login": {"username": "ada", "password": "${s}"}}`,
    s => `OAUTH_CLIENT_SECRET="${s}"`,
    s => `jwt.signing-key=${s}`,
    s => `site,user,pass\nshop.test,ada,${s}`,
    s => `encryption: { passphrase: "${s}" }`,
  ),
  "tool calls": passwords(
    s => ({ref: "e5", element: "Passphrase", text: s}),
    s => ({to: "input#pwd", keys: s}),
    s => ({script: `document.getElementById("pass").value = "${s}"; document.forms[0].submit()`}),
    s => ({username: "ada", password: s, remember: true}),
    s => ({name: "API_KEY", secretText: s}),
    s => ({headers: {"x-api-key": s}, url: "https://api.test"}),
    s => ({steps: [{fill: ["#password", s]}]}),
  ),
  output: passwords(
    s => `Your temporary password: ${s}\nPlease change it after signing in.`,
    s => `[db] auth failed user=ada pw=${s}`,
    s => `Created service account. Secret (will not be shown again): ${s}`,
    s => `ada's password has been reset to ${s}`,
    s => `{"user":"ada","secretAccessKey":"${s}"}`,
    s => `Login with admin:${s}`,
    s => `  API key      ${s}`,
    s => `Server started. Admin login: admin / ${s}`,
  ),
  prose: passwords(
    s => `for the login use ada@example.com with ${s}`,
    s => `passwd is ${s} if you need it`,
    s => `Pass: ${s}`,
    s => `the db creds are user ada, pass ${s}`,
    s => `add this to the secrets:\nSTRIPE_KEY ${s}`,
    s => `I think you typed the wrong password, it is ${s}`,
    s => `can you check if ${s} still works as the admin password`,
    s => `root / ${s} on the test server`,
    s => `password is\n${s}`,
    s => `api key: "${s}" (prod!)`,
    s => `here is the login\nada\n${s}`,
    s => `I changed it, now it's ${s}`,
    s => `here's my api key\n${s}\nplease add it to the config`,
    s => `Password\n${s}`,
  ),
};
