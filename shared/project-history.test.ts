import {expect, test} from "vitest";
import {redactSecrets, stripControl} from "./project-history.ts";
import {PRIVATE_KEY_TEXT} from "./secrets/private-keys.ts";

const keyLine = "MIIEvQIBADANBgkqhkiG9w0BAQEFAASCBKcwggSjAgEAAoIBAQC7VJTUt9Us8cKj";
const random = "a1B2c3D4e5F6g7H8i9J0k1L2m3N4o5P6q7R8s9T0";

test("control characters go, with the terminal sequences they begin; tabs and line breaks stay", () => {
  expect(stripControl("a\tb\r\nc\n")).toBe("a\tb\r\nc\n");
  expect(stripControl("\0a\x07b\x7fc\x85d\x1b")).toBe("abcd");
  expect(
    stripControl("\x1b[1;31mred\x1b[0m \x1b]8;;http://x\x1b\\link\x1b]8;;\x07 \x1b(Bplain \x1b]0;open"),
  ).toBe("red link plain ]0;open");
  expect(redactSecrets(stripControl("password=\x1b[01;31m\x1b[Khunter2\x1b[m"))).toBe("password=[redacted]");
});

test.each([
  // Assignments, headers and records, as they stand in shells, settings, code and quoted records.
  ["DB_PASSWORD=hunter2 npm start", "DB_PASSWORD=[redacted] npm start"],
  ['export API_KEY="two words"; ls', 'export API_KEY="[redacted]"; ls'],
  ["password: letmein\nport: 5432", "password: [redacted]\nport: 5432"],
  ["client_secret = s3cret!x", "client_secret = [redacted]"],
  ['{"accessToken": "a\\"b", "id": 1}', '{"accessToken": "[redacted]", "id": 1}'],
  [String.raw`{\"password\":\"a\\\"b\",\"id\":1}`, String.raw`{\"password\":\"[redacted]\",\"id\":1}`],
  ["connect(password='it', port=1)", "connect(password='[redacted]', port=1)"],
  ["'password' => 'hunter2',", "'password' => '[redacted]',"],
  ["https://x.test/?token=abc&page=2", "https://x.test/?token=[redacted]&page=2"],
  ["tool --api-key abc123def --verbose", "tool --api-key [redacted] --verbose"],
  ["Authorization: Basic dXNlcjpwYXNz", "Authorization: Basic [redacted]"],
  [`curl -H 'X: Bearer ${random}'`, "curl -H 'X: Bearer [redacted]'"],
  ["postgres://app:hunter2@db.test/main", "postgres://app:[redacted]@db.test/main"],
  // Tokens that show what they are.
  [`push with ghp_${random} now`, "push with [redacted] now"],
  [`github_pat_11AA_${random}.`, "[redacted]."],
  [`sk-ant-api03-${random}-x_y`, "[redacted]"],
  [String.raw`line\nsk-${random}`, String.raw`line\n[redacted]`],
  ["AKIAIOSFODNN7EXAMPLE", "[redacted]"],
  [`xoxb-123456789012-${random}`, "[redacted]"],
  [`id eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.${random} end`, "id [redacted] end"],
  [`client-key-data: ${btoa(`-----BEGIN EC PRIVATE KEY-----\n${keyLine}`)}`, "client-key-data: [redacted]"],
  // Private keys, whole and cut.
  [
    `key:\n-----BEGIN RSA PRIVATE KEY-----\n${keyLine}\n-----END RSA PRIVATE KEY-----\nrest`,
    "key:\n[redacted]\nrest",
  ],
  [
    `KEY="-----BEGIN PRIVATE KEY-----\n${keyLine}\n-----END PRIVATE KEY-----"\nrest`,
    'KEY="[redacted]"\nrest',
  ],
  [
    `-----BEGIN EC PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\n\n${keyLine}\n${keyLine}\nabc=\nNext words`,
    "[redacted]\nNext words",
  ],
  [
    `PuTTY-User-Key-File-3: ssh-rsa\nPrivate-Lines: 1\n${keyLine}\nPrivate-MAC: 0a1b\nrest`,
    "[redacted]\nrest",
  ],
  ['if (text.includes("-----BEGIN PRIVATE KEY-----")) stop();', 'if (text.includes("[redacted]")) stop();'],
])("the secret goes and the text around it stays: %s", (text, hidden) => {
  expect(redactSecrets(text)).toBe(hidden);
  expect(redactSecrets(hidden)).toBe(hidden);
});

test("a program that only names a key's two lines keeps the code between them", () => {
  const program = (opening: string) =>
    `const BEGIN = "${opening}";\n${"code;\n".repeat(4_000)}const END = "-----END PRIVATE KEY-----";`;
  expect(redactSecrets(program("-----BEGIN PRIVATE KEY-----"))).toBe(program("[redacted]"));
});

test.each([
  "",
  "Two issues with the token: first, it expires.",
  "max_tokens: 4096, token_count=12, tokens: 123456",
  "const token = await createToken(user);\ninterface A { token: string }",
  "const password = process.env.PASSWORD;\npassword: {{ secrets.PASSWORD }}\nTOKEN=$OTHER make",
  'const answer = ask("Password: ") + prompt("Token:", {kind: "text"});',
  "if (token === 'if') tokens.map(token => token.text)",
  "http://localhost:3000/@vite/client and user@example.com",
  "headers: {Authorization: 'Bearer {token}'}, 'password = ****'",
  'const authorization = token ? "Bearer" : "";',
  `task-${random} deadbeef${random}`,
])("a text without secrets stays as it is: %s", text => {
  expect(redactSecrets(stripControl(text))).toBe(text);
});

const words = (text: string) => text.trim().split(/\s+/);

/** What secrets are made of, and what stands around them. */
const pieces = [
  ...words(`
    password token --api-key Authorization = => := \\n \\ " \\" ' \` ( [ ] { } $ < > @ :// u: , ; & - _ . a1 word
    hunter2 [redacted] ghp_${random} sk-${random} sk- AKIAIOSFODNN7EXAMPLE eyJ eyJhbGciOiJI.eyJzdWIiOiIx.abc
    ${keyLine} PuTTY-User-Key-File-2: \x1b[0m \x1b]
  `),
  ...["Bearer ", "basic ", ": ", " ", "\n", "-----BEGIN ", "Private-MAC: 0a"],
  ...["-----BEGIN PRIVATE KEY-----", "-----END PRIVATE KEY-----"],
];

test("a second pass changes nothing, however secrets stand together", () => {
  let state = 7;
  const next = (below: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
  for (let round = 0; round < 40_000; round++) {
    const text = Array.from({length: 2 + next(12)}, () => pieces[next(pieces.length)]).join("");
    const once = redactSecrets(stripControl(text));
    if (redactSecrets(stripControl(once)) !== once) expect.fail(`${JSON.stringify(text)} is not stable.`);
    if (PRIVATE_KEY_TEXT.test(once)) expect.fail(`${JSON.stringify(text)} keeps a private key.`);
  }
});

test("hostile text takes no more than linear time", () => {
  // Beginnings without an end, and runs that nearly are what a rule looks for.
  const attacks = [
    ...pieces,
    ...words(`
      a A : \x1b[ \x1b( --a --a- token= token: token=" token=\\" token=a password={ secret=< ://a: ://a:b \\neyJ
      eyJaaaaaaaa. eyJaaaaaaaa.eyJaaaaaaaa, SG. SG.aaaaaaaaaaaaaaaa xoxb-
    `),
    ...["token ", "secret = a", "bearer ", "-----BEGIN A", "-----BEGIN PRIVATE KEY-----a "],
    `${"a".repeat(59)} `,
  ];
  for (const piece of attacks)
    for (const opening of ["", 'password="', "eyJ", "bearer ", "-----BEGIN PRIVATE KEY-----"]) {
      const text = opening + piece.repeat(300_000 / piece.length);
      const start = performance.now();
      redactSecrets(stripControl(text));
      const milliseconds = performance.now() - start;
      // Quadratic work on this much text takes minutes.
      if (milliseconds > 2_000) expect.fail(`${JSON.stringify(opening + piece)} took ${milliseconds} ms.`);
    }
});
