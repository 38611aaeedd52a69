/*
 * Manages who is friends with whom, and how friends bring each other into projects. An invitation
 * code is created by a host, can be previewed, and becomes a friendship when acceptInvitation
 * redeems it; only friends can then be offered a project, which they accept or decline. Everything
 * is held in arrays in memory, and users are compared by object identity, so callers must pass the
 * same User object for an account each time. Changes made through the routes or connect call the
 * listeners; a direct call of invite does not.
 */
import {z} from "zod";
import {accounts, type User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {publicProfile} from "./account-sockets.ts";

const INVITATION_TTL_MS = 7 * 24 * 60 * 60_000;

const empty = z.strictObject({});

interface PartyInvitation {
  readonly id: string;
  readonly code: string;
  readonly host: User;
  readonly createdAt: number;
  readonly expiresAt: number;
  /**
   * Unset until the code is redeemed. It keeps the user rather than a flag, so that a retry by the
   * same person can be recognized.
   */
  usedBy?: User;
  revoked: boolean;
}

/** An invitation to a friend to edit a project. */
interface Offer {
  readonly id: string;
  readonly room: Room;
  readonly from: User;
  readonly to: User;
}

/**
 * The view for the host. It tells whether the code was used, but not by whom.
 */
const describe = ({id, code, createdAt, expiresAt, usedBy, revoked}: PartyInvitation) => ({
  id,
  code,
  createdAt,
  expiresAt,
  used: usedBy !== undefined,
  revoked,
});

/** Friendships, the single-use invitations that create them, and offers to join a friend's project. */
export const friends = defineModule(core => {
  const {routes} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const invitations: PartyInvitation[] = [];
  const listeners: (() => void)[] = [];
  // Each friendship is stored once, in no particular order, so lookups must test both positions of
  // the pair.
  let friendships: (readonly [User, User])[] = [];
  let offers: Offer[] = [];

  const friendsOf = (user: User) =>
    friendships.flatMap(pair => (pair.includes(user) ? pair.filter(other => other !== user) : []));

  function notify(): void {
    for (const listener of listeners) listener();
  }

  function connect(a: User, b: User): void {
    // Connecting existing friends adds no second pair, which keeps friendsOf free of duplicates,
    // but the listeners still run.
    if (!friendsOf(a).includes(b)) friendships.push([a, b]);
    notify();
  }

  function friendOf(user: User, id: string): User {
    const friend = friendsOf(user).find(candidate => candidate.id === id);
    if (!friend) throw new HttpError(404, "This person is not in your party.");
    return friend;
  }

  /** A used invitation stays valid for the user who used it, so that a lost response can be retried. */
  async function invitationIn(ctx: RequestContext, user: User): Promise<PartyInvitation> {
    const {code} = await ctx.body(z.strictObject({code: z.string()}));
    const invitation = invitations.find(candidate => candidate.code === code);
    if (!invitation) throw new HttpError(404, "This party invitation is not valid. Ask for a new link.");
    const {host, usedBy, revoked, expiresAt} = invitation;
    if (host === user) throw new HttpError(400, "This is your own invitation. Send it to a friend.");
    // The friendship must still exist: once either person has removed the other, the used code
    // gives 410 even to the user who redeemed it. A genuine retry passes even if the code has
    // since expired or been revoked.
    const isRetry = usedBy === user && friendsOf(user).includes(host);
    if (!isRetry && (usedBy || revoked || expiresAt <= core.now()))
      throw new HttpError(410, "This party invitation is no longer active. Ask for a new link.");
    return invitation;
  }

  /** Registers a route that takes an empty body and changes the party. */
  function action(
    path: string,
    handle: (user: User, id: string, ctx: RequestContext) => object | undefined,
  ): void {
    routes.post(path, async (ctx, id = "") => {
      const user = people.authenticate(ctx);
      await ctx.body(empty);
      // The listeners run after the change, and not at all if the handler throws. A handler that
      // returns nothing is answered with an empty object.
      const response = handle(user, id, ctx) ?? {};
      notify();
      return response;
    });
  }

  // Removes the offer as it returns it, so a second accept or decline gets 404. Someone else's
  // offer gives the same 404 as a missing one.
  function takeOffer(user: User, id: string): Offer {
    const offer = offers.find(candidate => candidate.id === id && candidate.to === user);
    if (!offer) throw new HttpError(404, "This project invitation is no longer available.");
    offers = offers.filter(other => other !== offer);
    return offer;
  }

  function invite(host: User): PartyInvitation {
    const createdAt = core.now();
    const invitation = {
      id: core.id("invitation"),
      code: `party_${core.secret()}`,
      host,
      createdAt,
      expiresAt: createdAt + INVITATION_TTL_MS,
      revoked: false,
    };
    invitations.push(invitation);
    return invitation;
  }

  action("/party/invitations", host => describe(invite(host)));
  action("/party/invitations/:id/revoke", (user, id) => {
    const invitation = invitations.find(candidate => candidate.id === id && candidate.host === user);
    if (!invitation) throw new HttpError(404, "This invitation no longer exists.");
    // Revoking stops further use of the code, but a friendship that it already created remains.
    invitation.revoked = true;
  });
  // Applies the same checks as redeeming, without marking the code as used. It is not registered
  // through action because it takes a code and changes nothing.
  routes.post("/party/invitations/preview", async ctx => ({
    person: publicProfile((await invitationIn(ctx, people.authenticate(ctx))).host),
  }));

  action("/party/friends/:id/remove", (user, id) => {
    const friend = friendOf(user, id);
    const isBetweenThem = (pair: readonly User[]) => pair.includes(user) && pair.includes(friend);
    friendships = friendships.filter(pair => !isBetweenThem(pair));
    // Open offers between the two are withdrawn in both directions, so neither can still join a
    // project on the strength of the ended friendship.
    offers = offers.filter(({from, to}) => !isBetweenThem([from, to]));
  });

  routes.post("/party/projects/:room/invite", async (ctx, id) => {
    const {user, room, member} = projects.authorize(ctx, id);
    if (member.role !== "owner") throw new HttpError(403, "Only the project’s owner can invite friends.");
    const to = friendOf(user, (await ctx.body(z.strictObject({friendId: z.string()}))).friendId);
    if (room.members.has(to.id)) throw new HttpError(409, `${to.name} is already in this project.`);
    // A repeated invitation keeps the first offer and its id, and the request still succeeds.
    if (!offers.some(offer => offer.room === room && offer.to === to))
      offers.push({id: core.id("offer"), room, from: user, to});
    notify();
    return {};
  });
  action("/party/offers/:id/accept", (user, id, ctx) => {
    // The offer must be taken before joining, since it names the room and proves that this user
    // was invited.
    const {room} = takeOffer(user, id);
    projects.join(room, user, "editor");
    return projects.bundle(ctx, room.id);
  });
  action("/party/offers/:id/decline", (user, id) => void takeOffer(user, id));

  return {
    friendsOf,
    /** Returns the user's friend with this id, or throws 404. */
    friendOf,
    connect,
    invite,
    invitationsOf: (user: User) => invitations.filter(({host}) => host === user).map(describe),
    // Returns the stored offers with their full User records, unlike invitationsOf, which returns
    // reduced views.
    offersTo: (user: User) => offers.filter(({to}) => to === user),
    onChanged: (listener: () => void) => void listeners.push(listener),

    /** Redeems the invitation code in the request's body. */
    async acceptInvitation(ctx: RequestContext, user: User): Promise<void> {
      const invitation = await invitationIn(ctx, user);
      // On a retry this stores the same user again and connect finds the friendship in place, so
      // redeeming twice has the effect of redeeming once.
      invitation.usedBy = user;
      connect(invitation.host, user);
    },
  };
});
