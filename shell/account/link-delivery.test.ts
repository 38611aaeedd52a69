/*
 * Exercises deep link delivery against fake windows, from command-line links held during start-up
 * to links arriving in a running application. The setup opens one window, spies on the messages
 * sent to its contents and replaces the vault, router and restore function with mocks. Readiness
 * and link acceptance live in a mutable state object that the delivery code reads through
 * callbacks, so a test can change them after creation.
 */
import {expect, onTestFinished, test, vi} from "vitest";
import {openFakeWindows} from "../windows/testing/fake-windows.ts";
import {createLinkDelivery} from "./link-delivery.ts";

const invite = "abcdefghij0123456789";
const signIn = `orbelle://auth?request=${"r".repeat(43)}&code=${"c".repeat(43)}`;
const pending = {
  requestId: "r".repeat(43),
  email: "ada@example.com",
  requestedAt: 0,
  expiresAt: "",
  persistent: true,
  ready: true,
};

async function setUp(startArguments: string[] = []) {
  const app = openFakeWindows();
  onTestFinished(app[Symbol.dispose]);
  const window = await app.open("a");
  const send = vi.spyOn(window.webContents, "send");
  const state = {ready: true, accepts: true};
  const vault = {get: vi.fn((): string | null => null), set: vi.fn(() => ({persistent: true}))};
  // False means that no account window claimed the link, so by default sign-in links fall through
  // to the lead window.
  const routeMagicLink = vi.fn(async () => false);
  const restoreWindows = vi.fn(async () => {});
  const links = createLinkDelivery({
    startArguments,
    isReady: () => state.ready,
    windows: app.windows,
    restoreWindows,
    inviteVault: vault,
    magicLink: {accept: () => state.accepts, metadata: () => pending},
    routeMagicLink,
  });
  return {links, window, send, state, vault, routeMagicLink, restoreWindows};
}

test("command-line links are queued until the windows are open", async () => {
  const {links, state, send, vault, routeMagicLink} = await setUp([
    `orbelle://join/${invite}`,
    signIn,
    signIn,
  ]);
  // While not ready, a sign-in link joins the queue instead of being routed, which the next
  // assertions confirm.
  state.ready = false;
  expect(links.pendingInvite()).toBe(invite);
  links.deliverUrl(signIn);
  expect(routeMagicLink).not.toHaveBeenCalled();

  state.ready = true;
  links.syncInviteVault();
  expect(vault.set).toHaveBeenCalledWith(invite);
  send.mockClear();
  await links.deliverQueued();
  await links.deliverQueued();
  // Two links came from the command line and one from deliverUrl, with duplicates kept, which
  // makes three messages. The second deliverQueued call adds none because the first emptied the
  // queue.
  expect(send.mock.calls).toEqual(Array(3).fill(["kivo:magic-link", pending.requestId]));
  links.clearInvite();
  expect([links.pendingInvite(), vault.set.mock.lastCall]).toEqual([null, [null]]);
});

test("an invitation from an earlier run stays pending", async () => {
  const {links, vault} = await setUp();
  // With no invitation on the command line, syncing reads the stored one instead of writing to the
  // vault.
  vault.get.mockReturnValue(invite);
  links.syncInviteVault();
  expect(links.pendingInvite()).toBe(invite);
});

test("a running application delivers links to the lead window", async () => {
  const {links, window, state, send, vault, routeMagicLink} = await setUp();
  window.visible = false;
  links.deliverUrl("orbelle://open");
  expect(window.visible).toBe(true);
  // An argument that is neither kind of link parses to null and is ignored.
  links.deliverUrl("--flag");
  links.deliverUrl(`orbelle://join/${invite}`);
  expect(vault.set).toHaveBeenCalledWith(invite);

  // A rejected route counts as unclaimed, so the link goes to the lead window; as it is not
  // accepted there, the message carries an empty request id.
  routeMagicLink.mockRejectedValueOnce(new Error("a child closed"));
  state.accepts = false;
  links.deliverUrl(signIn);
  // deliverUrl does not wait for routing, so the result has to be polled for.
  await expect.poll(() => send).toHaveBeenLastCalledWith("kivo:magic-link", "");

  send.mockClear();
  routeMagicLink.mockResolvedValueOnce(true);
  links.deliverUrl(signIn);
  await expect.poll(() => routeMagicLink).toHaveBeenCalledTimes(2);
  expect(send).not.toHaveBeenCalled();
});

test("a link restores the windows if none is open, except during start-up", async () => {
  const {links, window, restoreWindows} = await setUp();
  window.close();
  await expect.poll(() => window.destroyed).toBe(true);
  // Nothing is restored yet, because deliverQueued has not marked start-up as finished. After that
  // call, even with an empty queue, the next link restores the windows once.
  links.focusLead();
  expect(restoreWindows).not.toHaveBeenCalled();
  await links.deliverQueued();
  links.deliverUrl("orbelle://open");
  expect(restoreWindows).toHaveBeenCalledTimes(1);
});
