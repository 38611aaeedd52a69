/*
 * Fills a new account with two browser sign-ins and two installed integrations, a skill and a
 * connection, by calling the same modules that hold the account's real settings.
 */
import type {User} from "../accounts/accounts.ts";
import {browserSignIns} from "../accounts/browser-sign-ins.ts";
import {packageConnection, packageSkill} from "../accounts/integration-packages.ts";
import {integrations} from "../accounts/integrations.ts";
import type {Core} from "../core.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

/** Gives a new account something to see in each tab of the account dialog. */
export function seedAccountSettings(core: Core, user: User): void {
  // Counts back from the service's clock rather than the system's, so the ages stay right when a
  // test sets the time.
  const daysAgo = (days: number) => new Date(core.now() - days * DAY_MS).toISOString();
  const signIns = browserSignIns(core);
  signIns.save(user, "birdcount.example", {lastUsedAt: daysAgo(1)});
  // Covers the other state of a sign-in, one that has ended.
  signIns.save(user, "weather.example", {lastUsedAt: daysAgo(12), signedOut: true});

  const {install} = integrations(core);
  install(
    user.id,
    packageSkill({
      repository: "https://github.com/lumora-examples/skills",
      path: "skills/release-notes",
      revision: "4f2c9d1e7ab85c3064de19f0b7a2c8d5e6f31a90",
    }),
  );
  install(
    user.id,
    packageConnection({
      name: "field-guide",
      description: "Looks up pond species by name.",
      definition: {transport: "http", url: "https://field-guide.example/mcp"},
    }),
  );
}
