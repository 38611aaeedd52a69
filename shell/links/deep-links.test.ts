import {expect, test} from "vitest";
import {parseInvite, parseMagicLink} from "./deep-links.ts";

const code = "abcdefghij0123456789";
const value = (letter: string) => letter.repeat(43);
const signIn = `orbelle://auth?request=${value("r")}&code=${value("c")}`;

test.each([
  [`orbelle://join/${code}`, code],
  [`orbelle://join/${code.replace("a", "%61")}`, code],
  [`orbelle://join?invite=${code}`, code],
  [`orbelle://join/?code=${code}&invite=${code}x`, code],
  [`orbelle://join/${code.slice(1)}`, null],
  [`orbelle://join/a/b?code=${code}`, null],
  [`orbelle://join/%E0%A4%A?code=${code}`, null],
  [`orbelle://JOIN/${code}`, null],
  [`orbelle://user@join/${code}`, null],
  [`https://join/${code}`, null],
  [`orbelle://join?code=${code}&pad=${"x".repeat(2048)}`, null],
  ["not a URL", null],
  [undefined, null],
])("parses the invitation in %s", (link, invitation) => {
  expect(parseInvite(link)).toBe(invitation);
});

test("a sign-in link carries its request and exactly one secret", () => {
  expect(parseMagicLink(signIn)).toEqual({requestId: value("r"), code: value("c")});
  expect(parseMagicLink(signIn.replace("code=", "token="))).toEqual({
    requestId: value("r"),
    token: value("c"),
  });
  const refused = [
    `${signIn}&token=${value("t")}`,
    `${signIn}&code=${value("c")}`,
    `${signIn}&other=1`,
    `${signIn}x`,
    `${signIn}#`,
    signIn.replace("auth", "auth:80"),
    signIn.replace("auth", "auth/"),
    signIn.replace("auth", "me@auth"),
    `orbelle://auth?request=${value("r")}`,
    "orbelle://open/",
    42,
  ];
  expect(refused.filter(link => parseMagicLink(link))).toEqual([]);
});
