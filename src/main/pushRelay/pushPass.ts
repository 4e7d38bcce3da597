/**
 * Brings the push relay and the engine in line with the mailboxes that there are: one look at all of them, after which each
 * either listens or says why not.
 */
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import { WITHOUT_PUSH } from '../../engine/failures.ts';
import type { EngineSide } from './engineSide.ts';
import type { ProviderTokenResult } from './providerToken.ts';
import type { PushRelayOrigin } from './relayOrigin.ts';
import {
  type AskRelay,
  httpNote,
  parseBearer,
  parseStatus,
  PUSH_RELAY_ROUTES,
  relayAccountId,
  type RelayBearer,
  type RelayProvider,
  type RelayStatus,
} from './relayRequests.ts';

/**
 * What a pass needs from outside. `isOver` is asked again after waits, because a sign-out can come
 * during any of them.
 */
export interface PassPorts {
  relay: PushRelayOrigin;
  ask: AskRelay;
  engine: EngineSide;
  getJwt(): string | null;
  /** For good. In an outage there is no token either. */
  isSignedOut(): boolean;
  /**
   * Null means that nothing can be said at present; the mailbox is then passed over and keeps its
   * state.
   */
  resolveConfig(accountId: AccountId): AccountConfig | null;
  providerAccessToken(config: AccountConfig): Promise<ProviderTokenResult>;
  log(line: string): void;
  now(): number;
  /** The user has signed out, or the program ends: nothing more may be begun. */
  isOver(): boolean;
}

/** What outlasts a pass. */
export interface RelayMemory {
  /**
   * Replaced by a later mint, and dropped when the engine refuses it.
   */
  bearer: RelayBearer | null;
  /** By relay id: when the provider last wanted to be asked again, as far as the engine knows. */
  reauthorizations: Map<string, string>;
}

/**
 * A mailbox that may have push, with the id under which the relay knows it.
 */
interface Mailbox {
  accountId: AccountId;
  relayId: string;
  provider: RelayProvider;
  config: AccountConfig;
}

/** Longer than the pause between two passes, so that none ends between them. */
const BEARER_LEAD_MS = 15 * 60_000;

const PROVIDER_LABEL: Record<RelayProvider, string> = { gmail: 'Gmail', graph: 'Microsoft 365' };
const UNREACHABLE = 'Tavren push service unreachable';

/**
 * The moment of expiry itself no longer counts. Callers may pass a later time than now to ask
 * whether the key will last until then.
 */
export const isUsable = (bearer: RelayBearer | null, nowMs: number): bearer is RelayBearer =>
  bearer !== null && nowMs < bearer.expiresAtMs;

/**
 * Works in a fixed order: sort out the mailboxes, read the relay's status, make unknown mailboxes
 * known, get a key and start, then pass on what the provider wants. If the status cannot be had, a
 * usable key from before keeps running channels untouched; without one every eligible mailbox is
 * told why.
 */
export async function makePass(known: Iterable<AccountId>, ports: PassPorts, memory: RelayMemory): Promise<void> {
  const { relay, ask, engine, getJwt, log, now, isOver } = ports;
  const mailboxes = await findEligible(known, ports);
  if (mailboxes.length === 0) return;
  // Looks at `isOver` before each mailbox, since every report waits for the engine.
  const giveUp = async (reason: string) => {
    for (const { accountId } of mailboxes) if (!isOver()) await engine.markUnavailable(accountId, reason);
  };

  if (relay.origin === null) return giveUp(relay.reason);
  const jwt = getJwt();
  if (jwt === null) {
    if (ports.isSignedOut()) return giveUp(WITHOUT_PUSH.signedOut);
    // No session, yet not signed out, is an outage. Channels with a usable key go on, and only
    // without one is the service called unreachable.
    return isUsable(memory.bearer, now()) ? undefined : giveUp(UNREACHABLE);
  }
  if (isOver()) return;
  const answer = await ask('GET', PUSH_RELAY_ROUTES.status, jwt);
  const status = answer.ok ? parseStatus(answer.payload) : null;
  if (!status) {
    if (isUsable(memory.bearer, now())) return log('[push] relay status unreadable; existing push channels continue');
    // Without an HTTP status no reply arrived at all. A reply with an error, or one that cannot be
    // parsed, is reported as unavailable instead.
    const isSilent = !answer.ok && answer.status === undefined;
    return giveUp(isSilent ? UNREACHABLE : `Tavren push service unavailable${httpNote(answer)}`);
  }

  const { registered, hasNew } = await register(mailboxes, status, jwt, ports);
  if (registered.length > 0 && !isOver()) await start(registered, hasNew, jwt, ports, memory);
  // Uses the status read at the beginning, so a mailbox registered in this very pass is not in it
  // and gets its turn in the next.
  if (!isOver()) await passOnLifecycle(mailboxes, status, engine, memory);
}

/**
 * Mailboxes that can never have push are reported here and left out. When the pass is over the
 * list comes back empty, which ends `makePass` as well.
 */
async function findEligible(known: Iterable<AccountId>, { engine, resolveConfig, isOver }: PassPorts) {
  const mailboxes: Mailbox[] = [];
  for (const accountId of known) {
    if (isOver()) return [];
    // Without one, as while the keychain is locked, nothing changes.
    const config = resolveConfig(accountId);
    if (!config) continue;
    if (!config.oauth) await engine.markUnavailable(accountId, WITHOUT_PUSH.imap);
    else if (config.mailbox_address) {
      await engine.markUnavailable(accountId, WITHOUT_PUSH.shared);
    } else {
      // Every provider other than Google is treated as Microsoft's.
      const provider = config.oauth.provider === 'google' ? 'gmail' : 'graph';
      mailboxes.push({ accountId, relayId: relayAccountId(accountId), config, provider });
    }
  }
  return mailboxes;
}

/** Answers those that the relay knows, and whether some are new to it. */
async function register(mailboxes: Mailbox[], { accounts, providers }: RelayStatus, jwt: string, ports: PassPorts) {
  const registered: Mailbox[] = [];
  let hasNew = false;
  for (const mailbox of mailboxes) {
    if (ports.isOver()) break;
    const { available: isAvailable, status } = providers[mailbox.provider];
    const isKnown = accounts.some(({ account_id: relayId }) => relayId === mailbox.relayId);
    // Unwraps the relay's phrase: `push unavailable (no topic)` becomes `no topic`. Any other
    // status is quoted whole, and an empty one becomes `no reason given`.
    const why = /^push unavailable \((.+)\)$/.exec(status)?.[1] ?? (status || 'no reason given');
    // Availability comes first, so even a mailbox that the relay knows is marked when its provider
    // has no push. Only an unknown one is provisioned.
    const fault = !isAvailable
      ? `Tavren push for ${PROVIDER_LABEL[mailbox.provider]} is not set up (${why})`
      : isKnown
        ? undefined
        : await provision(mailbox, jwt, ports);
    if (fault === undefined) {
      registered.push(mailbox);
      hasNew ||= !isKnown;
    } else if (!ports.isOver()) await ports.engine.markUnavailable(mailbox.accountId, fault);
  }
  return { registered, hasNew };
}

/** Shows the relay that the mailbox is the user's own. Answers why it failed. */
async function provision(
  { config, provider, relayId }: Mailbox,
  jwt: string,
  { ask, providerAccessToken, isOver }: PassPorts,
): Promise<string | undefined> {
  const access = await providerAccessToken(config);
  if (!access.ok) return `waiting to verify this mailbox for push (${access.reason})`;
  // Only stops the request. The text is not reported, because `register` asks `isOver` again
  // before it marks a mailbox.
  if (isOver()) return UNREACHABLE;
  const body = { account_id: relayId, provider, access_token: access.token };
  const answer = await ask('POST', PUSH_RELAY_ROUTES.accounts, jwt, body);
  if (answer.ok) return undefined;
  const label = PROVIDER_LABEL[provider];
  switch (answer.status) {
    case undefined:
      return UNREACHABLE;
    case 403:
      return 'Tavren could not verify this mailbox for push';
    case 502:
      return `${label} did not answer the mailbox check — will retry`;
    case 503:
      return `Tavren push for ${label} is not set up`;
    default:
      // With status 429 and the code `on_order` the end reads `(HTTP 429, on_order)`.
      return `Tavren push service refused this mailbox (HTTP ${answer.status}${answer.code ? `, ${answer.code}` : ''})`;
  }
}

async function start(registered: Mailbox[], hasNew: boolean, jwt: string, ports: PassPorts, memory: RelayMemory) {
  const { relay, ask, engine, log, now, isOver } = ports;
  // Reads `memory.bearer` at each call, so the same test sees the new key once one is minted.
  const isCovered = ({ relayId }: Mailbox) => memory.bearer?.relayIds.has(relayId) === true;
  // A key is due when a mailbox is new, when the present key ends within 15 minutes, or when it
  // leaves out a registered mailbox. One with 10 minutes left is replaced, one with 20 is kept.
  const isMintDue = hasNew || !isUsable(memory.bearer, now() + BEARER_LEAD_MS) || !registered.every(isCovered);
  if (isMintDue) {
    const answer = await ask('POST', PUSH_RELAY_ROUTES.token, jwt);
    // Leaves before the answer is stored, so that a key which arrives after a sign-out is not
    // remembered.
    if (isOver()) return;
    const minted = answer.ok ? parseBearer(answer.payload) : null;
    // The one before may still be good for a while.
    memory.bearer = minted ?? (isUsable(memory.bearer, now()) ? memory.bearer : null);
    const isSilent = !answer.ok && answer.status === undefined;
    const fault = isSilent ? UNREACHABLE : `Tavren push service gave no key for this mailbox${httpNote(answer)}`;
    // Runs after the memory is settled: mailboxes that the older key still covers are spared, and
    // only the uncovered ones hear the fault.
    for (const mailbox of registered) {
      if (!isCovered(mailbox) && !isOver()) await engine.markUnavailable(mailbox.accountId, fault);
    }
  }

  const waiting = registered.filter((mailbox) => isCovered(mailbox) && !engine.isStarted(mailbox.accountId));
  // With no mint due and nobody waiting, the engine has all it needs. After a mint the key is
  // handed over even if every mailbox runs already.
  if (isOver() || !memory.bearer || relay.origin === null || (!isMintDue && waiting.length === 0)) return;
  // Must come before the first start, and a text in return means that the engine refused.
  if (await engine.giveCredential(relay.origin, memory.bearer.token)) {
    // The engine's words may repeat what it was given.
    log('[push] the engine did not take the key of the relay');
    // Without a remembered key the next pass has to mint another.
    memory.bearer = null;
    return;
  }
  for (const { config, relayId } of waiting) {
    if (isOver()) return;
    const fault = await engine.start(config, relayId);
    // The engine side does not count it as started, so the next pass finds it waiting again. One
    // failure does not hold up the others.
    if (fault) log(`[push] push did not start for an account: ${fault}`);
  }
}

async function passOnLifecycle(
  mailboxes: Mailbox[],
  { accounts }: RelayStatus,
  engine: EngineSide,
  { reauthorizations }: RelayMemory,
): Promise<void> {
  for (const { account_id: relayId, grant_removed: isRemoved, reauthorization_required_at: wantedAt } of accounts) {
    const mailbox = mailboxes.find((one) => one.relayId === relayId);
    if (!mailbox) continue;
    // Told in every pass for as long as the relay reports it.
    if (isRemoved) await engine.tellOf(mailbox.accountId, 'subscription_removed');
    if (wantedAt === null || reauthorizations.get(relayId) === wantedAt) continue;
    const fault = await engine.tellOf(mailbox.accountId, 'reauthorization_required');
    // Remembers the time only after the engine took it, so that a failed report is repeated and
    // the same time is not reported twice.
    if (!fault) reauthorizations.set(relayId, wantedAt);
  }
}
