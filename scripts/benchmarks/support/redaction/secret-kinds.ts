import type {Random} from "#scripts/fuzz/support/random.ts";

const DIGITS = "0123456789";
const LOWER = "abcdefghijklmnopqrstuvwxyz";
const UPPER = LOWER.toUpperCase();
const ALPHANUMERIC = UPPER + LOWER + DIGITS;
const WORDS =
  "Summer Winter Autumn Spring Dragon Monkey Welcome Sunshine Football Berlin London Tiger Purple Coffee Rocket Pepper";

const text = (random: Random, alphabet: string, length: number): string =>
  Array.from({length}, () => random.pick([...alphabet])).join("");

/** A generated password with characters of each group, as password managers make them. */
function password(random: Random, length: number, ...groups: readonly string[]): string {
  for (;;) {
    const candidate = text(random, groups.join(""), length);
    if (groups.every(group => [...group].some(character => candidate.includes(character)))) return candidate;
  }
}

const bytes = (random: Random, length: number) => Buffer.from(Array.from({length}, () => random.number(256)));
const passphrase = (random: Random) =>
  `${random.pick(WORDS.split(" "))}${random.pick(["", "", "-", "_"])}${1 + random.number(2_030)}${random.pick(["", "", "!", "#"])}`;

/** Generators of fresh secrets, as people, password managers and command lines create them. */
export const PASSWORDS = {
  hex: random => bytes(random, random.pick([16, 20, 32])).toString("hex"),
  base64: random => bytes(random, random.pick([16, 24, 32])).toString("base64"),
  base64url: random => bytes(random, random.pick([24, 32])).toString("base64url"),
  alphanumeric: random => password(random, 12 + random.number(13), LOWER, UPPER, DIGITS),
  passphrase,
  symbols: random => password(random, 12 + random.number(9), LOWER, UPPER, DIGITS, "!@#%^&*-_+=.?~"),
  brackets: random => password(random, 14 + random.number(7), LOWER, UPPER, DIGITS, "!#%*-_", "()[]{}<>"),
  dollar: random => `$${password(random, 11 + random.number(8), LOWER, UPPER)}${random.pick(["", "7", "!"])}`,
} satisfies Record<string, (random: Random) => string>;

/** Tokens that providers issue. */
export const PROVIDER_TOKENS = {
  "Telegram bot": random =>
    `${1 + random.number(8)}${text(random, DIGITS, 9)}:AA${text(random, `${ALPHANUMERIC}-_`, 33)}`,
  "Discord bot": random =>
    [
      Buffer.from(`1${text(random, DIGITS, 17 + random.number(2))}`).toString("base64url"),
      `G${text(random, `${ALPHANUMERIC}-_`, 5)}`,
      text(random, `${ALPHANUMERIC}-_`, 38),
    ].join("."),
  GitHub: random => `${random.pick(["ghp", "gho", "ghs"])}_${text(random, ALPHANUMERIC, 36)}`,
  OpenAI: random => `sk-proj-${text(random, `${ALPHANUMERIC}-_`, 80)}`,
  Stripe: random => `sk_live_${text(random, ALPHANUMERIC, 24)}`,
  JWT: random =>
    [{alg: "HS256", typ: "JWT"}, {sub: text(random, DIGITS, 9)}]
      .map(part => Buffer.from(JSON.stringify(part)).toString("base64url"))
      .concat(text(random, `${ALPHANUMERIC}-_`, 43))
      .join("."),
} satisfies Record<string, (random: Random) => string>;

export const AWS_SECRETS = {
  "AWS secret key": random => text(random, `${ALPHANUMERIC}+/`, 40),
} satisfies Record<string, (random: Random) => string>;
