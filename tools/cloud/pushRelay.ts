/**
 * The push relay, which tells a mail engine that something has changed in a mailbox:
 *
 *     cloud.pushRelay.tellOf('alice@gmail.com');                   // as Google does when mail has come
 *     cloud.pushRelay.providers.gmail = 'gmail topic not configured';
 *     cloud.pushRelay.registered;                                  // with the address of each, and what is wrong there
 *     cloud.pushRelay.refuseBearers();                             // those that it gave out until now
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Frame } from './cloud.ts';
import { event, eventStream, HEARTBEAT } from './events.ts';
import type { SignInProviders } from './mailboxes.ts';
import { inEnvelope, refusal, type Routes } from './routes.ts';

/**
 * One account of a mail engine, known by relayId and person together, so two people may use the
 * same relayId. The last two fields start as false and null, and the status route reports them as
 * they stand.
 */
interface Registration {
  relayId: string;
  person: string;
  provider: 'gmail' | 'graph';
  mailbox: string;
  grantRemoved: boolean;
  reauthorizationRequiredAt: string | null;
}

/**
 * The relayIds are those the person had when the token was given out. An account registered later
 * is heard only with a newer token.
 */
interface Bearer {
  token: string;
  person: string;
  relayIds: string[];
}

const HEARTBEAT_MS = 1000;
const BEARER_MS = 12 * 3_600_000;

export function createPushRelay({ secret }: Frame, { google, m365 }: SignInProviders) {
  /** Why there is no push for a provider's mailboxes; empty where there is. */
  const providers = { gmail: '', graph: '' };
  let registered: Registration[] = [];
  let bearers: Bearer[] = [];
  // One entry for each open event stream, through which tellOf reaches it.
  const listening = new Set<{ relayIds: string[]; say(text: string): void }>();

  const availability = (reason: string) => ({
    available: reason === '',
    status: reason === '' ? 'push available' : `push unavailable (${reason})`,
  });

  // Runs as long as its reader does. The first piece is a heartbeat, sent at once because nothing
  // is waiting yet; after that comes whatever tellOf has said, or a heartbeat after each quiet
  // second.
  async function* notices(relayIds: string[]) {
    let waiting = '';
    let wake = () => {};
    // Text is appended, not replaced, so several notices that come before the next turn leave
    // together as one piece. Before the first wait there is nobody to wake, and wake does nothing.
    const listener = { relayIds, say: (text: string) => ((waiting += text), wake()) };
    listening.add(listener);
    try {
      for (;;) {
        const text = waiting || HEARTBEAT;
        // Emptied before the yield, because the reader may take its time there: what is said
        // meanwhile must not be wiped out.
        waiting = '';
        yield text;
        // Text that arrived during the yield is sent without a wait. Otherwise whichever comes
        // first ends the wait, the second or a call of wake.
        if (!waiting) await Promise.race([sleep(HEARTBEAT_MS), new Promise<void>((done) => (wake = done))]);
      }
    } finally {
      // Reached when the reader closes the stream, so that tellOf neither writes to it nor counts
      // it any longer.
      listening.delete(listener);
    }
  }

  const routes: Routes = {
    'POST /api/v1/tavren-mail/push/accounts': async ({ person, body }) => {
      const { account_id: relayId, provider, access_token } = body as Record<string, string>;
      if (!relayId || !access_token || (provider !== 'gmail' && provider !== 'graph')) {
        return refusal(400, 'invalid_request');
      }
      // Any text that is not empty is a reason why push is off, and turns registration away before
      // the access token is looked at.
      if (providers[provider]) return refusal(503, 'push_not_configured');
      const { identity } = provider === 'gmail' ? google : m365;
      // The address comes from whoever holds the access token, not from the request, so a person
      // can register only a mailbox they have a token for.
      const mailbox = (await identity.holder(access_token))?.address;
      if (!mailbox) return refusal(403, 'ownership_not_proven');
      // Registering the same id again replaces the old entry, which also resets its two flags. The
      // filter runs after the await, so it works on the list as it is by then.
      registered = registered.filter((known) => known.relayId !== relayId || known.person !== person);
      registered.push({ relayId, person, provider, mailbox, grantRemoved: false, reauthorizationRequiredAt: null });
      return inEnvelope({ account_id: relayId, provider, mailbox }, 201);
    },

    'DELETE /api/v1/tavren-mail/push/accounts/:id'({ person, path }) {
      // Both id and person must fit for an entry to go. The id of somebody else's account leaves
      // the list as long as it was, which gives the 404.
      const others = registered.filter((known) => known.relayId !== path['id'] || known.person !== person);
      const isKnown = others.length < registered.length;
      registered = others;
      return isKnown ? { status: 204 } : refusal(404, 'unknown_account');
    },

    'POST /api/v1/tavren-mail/push/token'({ person }) {
      const relayIds = registered.filter((known) => known.person === person).map(({ relayId }) => relayId);
      if (relayIds.length === 0) return refusal(409, 'no_provisioned_accounts');
      const bearer = { token: `tvpush_${secret('key')}`, person, relayIds };
      bearers.push(bearer);
      return inEnvelope({ token: bearer.token, expires_at_ms: Date.now() + BEARER_MS, account_ids: relayIds }, 201);
    },

    'GET /api/v1/tavren-mail/push/status': ({ person }) =>
      inEnvelope({
        providers: { gmail: availability(providers.gmail), graph: availability(providers.graph) },
        accounts: registered
          .filter((known) => known.person === person)
          .map(({ relayId, provider, mailbox, grantRemoved, reauthorizationRequiredAt }) => ({
            account_id: relayId,
            provider,
            mailbox,
            grant_removed: grantRemoved,
            reauthorization_required_at: reauthorizationRequiredAt,
          })),
      }),

    'POST /api/v1/tavren-mail/push/sign-out'({ person }) {
      // Counted first, because the answer reports the differences: three accounts before and one
      // after make accounts_removed 2.
      const before = { accounts: registered.length, tokens: bearers.length };
      registered = registered.filter((known) => known.person !== person);
      bearers = bearers.filter((known) => known.person !== person);
      return inEnvelope({
        accounts_removed: before.accounts - registered.length,
        tokens_revoked: before.tokens - bearers.length,
      });
    },
  };

  const openRoutes: Routes = {
    'GET /api/v1/tavren-mail/push/events'({ bearer }) {
      // The token is looked up when the stream opens, and the stream then keeps the token's
      // relayIds for itself.
      const found = bearers.find(({ token }) => token === bearer);
      return found ? eventStream(notices(found.relayIds)) : refusal(401, 'unauthorized');
    },
  };

  return {
    providers,
    routes,
    openRoutes,
    get registered(): readonly Registration[] {
      return registered;
    },
    /** That are still good. */
    get bearerCount(): number {
      return bearers.length;
    },
    /** How many engines hear it. */
    tellOf(mailbox: string): number {
      // Only accounts still registered are told of, so a stream that outlives its registration
      // gets nothing but heartbeats for it. The number returned is that of streams, not of events:
      // one stream that hears two accounts of this mailbox gets two events and counts once.
      const relayIds = registered.filter((known) => known.mailbox === mailbox).map(({ relayId }) => relayId);
      const hearing = [...listening].filter((listener) => relayIds.some((id) => listener.relayIds.includes(id)));
      for (const { say } of hearing) for (const id of relayIds) say(event('mailbox_changed', { account_id: id }));
      return hearing.length;
    },
    // Registrations stay, so an engine can ask for a new token at once without registering again.
    refuseBearers(): void {
      bearers = [];
    },
  };
}
