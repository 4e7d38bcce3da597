/**
 * Has the Tavren cloud tell the engine at once when something changes in a mailbox at Google or Microsoft. The engine listens
 * by itself; here is what needs the user's session: the relay learns of each mailbox, and gives a key that opens nothing else.
 * Where that is not to be had, the mailbox says why, and mail is synchronised as before.
 */
import type { AccountConfig, AccountId } from '../../engine/accounts.ts';
import type { ClientCommand } from '../../engine/commands.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { RELAY_AUTH_FAILED_PREFIX } from '../../engine/failures.ts';
import { failureText } from '../../shared/failureText.ts';
import type { Fetch } from '../auth/cloudRequests.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import type { ProviderTokenResult } from './providerToken.ts';
import type { PushRelayOrigin } from './relayOrigin.ts';
import {
  type AskRelay,
  createRelayRequests,
  type HopFailure,
  parseBearer,
  parseStatus,
  PUSH_RELAY_ROUTES,
  relayAccountId,
  type RelayBearer,
  type RelayProvider,
  type RelayStatus,
} from './relayRequests.ts';

export interface PushRelayPorts {
  relay: PushRelayOrigin;
  fetch: Fetch;
  getJwt(): string | null;
  /** For good. In an outage there is no token either. */
  isSignedOut?(): boolean;
  engine: EngineCommandPort;
  resolveConfig(accountId: AccountId): AccountConfig | null;
  providerAccessToken(config: AccountConfig): Promise<ProviderTokenResult>;
  log(line: string): void;
  /** Both return what ends them. */
  every?(ms: number, run: () => void): () => void;
  after?(ms: number, run: () => void): () => void;
  now?(): number;
}

const RECONCILE_INTERVAL_MS = 10 * 60_000;
const RECONCILE_DEBOUNCE_MS = 2000;
/** Longer than the pause between two looks, so that none ends between them. */
const BEARER_LEAD_MS = 15 * 60_000;

const PROVIDER_LABEL: Record<RelayProvider, string> = { gmail: 'Gmail', graph: 'Microsoft 365' };

const UNREACHABLE = 'Tavren push service unreachable';
const SIGNED_OUT = 'signed out of Tavren — mail keeps syncing by polling';

interface EligibleAccount {
  accountId: AccountId;
  relayId: string;
  provider: RelayProvider;
  config: AccountConfig;
}

/** What the engine was told last: that the mailbox listens, or why not. */
type Told = { isStarted: true } | { reason: string };

const systemEvery = (ms: number, run: () => void) => {
  const timer = setInterval(run, ms).unref();
  return () => clearInterval(timer);
};
const systemAfter = (ms: number, run: () => void) => {
  const timer = setTimeout(run, ms).unref();
  return () => clearTimeout(timer);
};

const httpNote = ({ status }: HopFailure) => (status === undefined ? '' : ` (HTTP ${status})`);

export class PushRelayHost {
  readonly #ports: Required<PushRelayPorts>;
  readonly #hop: AskRelay;
  readonly #known = new Set<AccountId>();
  readonly #accountOf = new Map<string, AccountId>();
  readonly #told = new Map<AccountId, Told>();
  /** By relay id: when the provider last wanted to be asked again, as far as the engine knows. */
  readonly #reauthorizations = new Map<string, string>();
  #bearer: RelayBearer | null = null;
  #running: Promise<void> | null = null;
  #isWantedAgain = false;
  #pass: Promise<void> = Promise.resolve();
  #signingOut: Promise<void> = Promise.resolve();
  /** Grows with each sign-out, and at the end: what a pass has learned before is worth nothing then. */
  #turn = 0;
  #cancelDebounce = () => {};
  #endings: (() => void)[] = [];
  #isStopped = false;

  constructor(ports: PushRelayPorts) {
    this.#ports = {
      every: systemEvery,
      after: systemAfter,
      now: Date.now,
      isSignedOut: () => ports.getJwt() === null,
      ...ports,
    };
    this.#hop = createRelayRequests(ports.relay, ports.fetch);
  }

  start(): void {
    if (this.#endings.length > 0 || this.#isStopped) return;
    const { engine, every } = this.#ports;
    this.#endings = [
      engine.onEvent((event) => this.onEngineEvent(event)),
      every(RECONCILE_INTERVAL_MS, () => this.schedule()),
    ];
  }

  /** The engine ends by itself, and the relay keeps what it knows for the next start. */
  stop(): void {
    this.#isStopped = true;
    this.#turn += 1;
    this.#cancelDebounce();
    for (const end of this.#endings) end();
    this.#bearer = null;
  }

  onJwtChange(jwt: string | null): void {
    if (jwt !== null) this.schedule();
  }

  /** However many reasons there are at once, they are one pass. */
  schedule(): void {
    if (this.#isStopped) return;
    this.#cancelDebounce();
    this.#cancelDebounce = this.#ports.after(RECONCILE_DEBOUNCE_MS, () => void this.reconcile());
  }

  tokenUsable(): boolean {
    return this.#bearer !== null && this.#ports.now() < this.#bearer.expiresAtMs;
  }

  onEngineEvent(event: EngineEvent): void {
    if (event.event === 'account_state') {
      const { account_id: accountId, state } = event;
      if (state.state === 'updated') return;
      this.#told.delete(accountId);
      if (state.state === 'added') {
        this.#known.add(accountId);
        this.schedule();
      } else {
        this.#known.delete(accountId);
        void this.#deprovision(accountId);
      }
    } else if (event.event === 'push_status' && event.state === 'unavailable') {
      if (!this.#bearer || !event.message.includes(RELAY_AUTH_FAILED_PREFIX)) return;
      this.#bearer = null;
      this.schedule();
    }
  }

  /** One pass at a time. What is wanted meanwhile is one more after it. */
  reconcile(): Promise<void> {
    if (this.#running) this.#isWantedAgain = true;
    return (this.#running ??= this.#run());
  }

  /** With the token that ends. Nobody has to wait for it. */
  signOut(endingJwt: string | null): Promise<void> {
    this.#turn += 1;
    this.#signingOut = this.#leave(endingJwt);
    return this.#signingOut;
  }

  async #leave(endingJwt: string | null): Promise<void> {
    // While the bearer still opens the relay.
    await Promise.all(
      [...this.#known].map(async (accountId) => {
        const fault = await this.#stopPush(accountId, SIGNED_OUT);
        if (fault) this.#ports.log(`[push] sign-out teardown incomplete for an account: ${fault}`);
      }),
    );
    // What a pass is just asking the relay for is to be gone afterwards too.
    await this.#pass;
    this.#bearer = null;
    this.#reauthorizations.clear();
    if (endingJwt === null || this.#ports.relay.origin === null) return;
    const answer = await this.#hop('POST', PUSH_RELAY_ROUTES.signOut, endingJwt);
    if (!answer.ok) this.#ports.log(`[push] relay sign-out failed${httpNote(answer)}`);
  }

  async #run(): Promise<void> {
    try {
      do {
        this.#isWantedAgain = false;
        await this.#signingOut;
        this.#pass = this.#makePass();
        await this.#pass;
      } while (this.#isWantedAgain && !this.#isStopped);
    } finally {
      this.#running = null;
    }
  }

  async #makePass(): Promise<void> {
    const turn = this.#turn;
    const isOver = () => this.#turn !== turn;
    await this.#readKnown();
    if (isOver()) return;
    const eligible = await this.#findEligible(isOver);
    if (eligible.length === 0 || isOver()) return;

    const { relay, getJwt, isSignedOut, log } = this.#ports;
    const giveUp = (reason: string) => this.#markAll(eligible, reason, isOver);
    if (relay.origin === null) return giveUp(relay.reason);
    const jwt = getJwt();
    if (jwt === null) {
      if (isSignedOut()) return giveUp('sign in to Tavren to turn on push');
      // An outage is no sign-out.
      return this.tokenUsable() ? undefined : giveUp(UNREACHABLE);
    }

    const answer = await this.#hop('GET', PUSH_RELAY_ROUTES.status, jwt);
    if (isOver()) return;
    const status = answer.ok ? parseStatus(answer.payload) : null;
    if (!status) {
      if (this.tokenUsable()) return log('[push] relay status unreadable; existing push channels continue');
      const isSilent = !answer.ok && answer.status === undefined;
      return giveUp(isSilent ? UNREACHABLE : `Tavren push service unavailable${answer.ok ? '' : httpNote(answer)}`);
    }

    const provisioned = await this.#provisionAll(eligible, status, jwt, isOver);
    if (isOver()) return;
    await this.#startAll(provisioned.accounts, provisioned.hasNew, jwt, isOver);
    if (!isOver()) await this.#passOnLifecycle(status);
  }

  async #readKnown(): Promise<void> {
    const { engine } = this.#ports;
    const answer = await engine
      .sendCommand({ command: 'list_accounts', request_id: engine.nextRequestId() })
      .catch(() => null);
    // Else what the engine's events have told stands.
    if (answer?.event !== 'accounts') return;
    this.#known.clear();
    for (const { account_id: accountId } of answer.accounts) this.#known.add(accountId);
  }

  async #findEligible(isOver: () => boolean): Promise<EligibleAccount[]> {
    const eligible: EligibleAccount[] = [];
    for (const accountId of this.#known) {
      if (isOver()) break;
      // Without one, as while the keychain is locked, nothing changes.
      const config = this.#ports.resolveConfig(accountId);
      if (!config) continue;
      if (!config.oauth) await this.#markUnavailable(accountId, 'IMAP accounts use IDLE instead of cloud push');
      else if (config.mailbox_address) {
        await this.#markUnavailable(accountId, 'shared and delegated mailboxes stay on polling');
      } else {
        const relayId = relayAccountId(accountId);
        this.#accountOf.set(relayId, accountId);
        eligible.push({ accountId, relayId, config, provider: config.oauth.provider === 'google' ? 'gmail' : 'graph' });
      }
    }
    return eligible;
  }

  async #provisionAll(eligible: EligibleAccount[], status: RelayStatus, jwt: string, isOver: () => boolean) {
    const registered = new Set(status.accounts.map(({ account_id: relayId }) => relayId));
    const accounts: EligibleAccount[] = [];
    let hasNew = false;
    for (const account of eligible) {
      const { accountId, provider, relayId } = account;
      const { available, status: words } = status.providers[provider];
      if (!available) {
        const reason = /^push unavailable \((.+)\)$/.exec(words)?.[1] ?? (words || 'no reason given');
        await this.#markUnavailable(accountId, `Tavren push for ${PROVIDER_LABEL[provider]} is not set up (${reason})`);
      } else if (registered.has(relayId)) accounts.push(account);
      else {
        const fault = await this.#provision(account, jwt, isOver);
        if (isOver()) break;
        if (fault) await this.#markUnavailable(accountId, fault);
        else {
          hasNew = true;
          accounts.push(account);
        }
      }
      if (isOver()) break;
    }
    return { accounts, hasNew };
  }

  /** Answers why it failed. */
  async #provision(
    { config, provider, relayId }: EligibleAccount,
    jwt: string,
    isOver: () => boolean,
  ): Promise<string | undefined> {
    const access = await this.#ports.providerAccessToken(config);
    if (!access.ok) return `waiting to verify this mailbox for push (${access.reason})`;
    if (isOver()) return undefined;
    const body = { account_id: relayId, provider, access_token: access.token };
    const answer = await this.#hop('POST', PUSH_RELAY_ROUTES.accounts, jwt, body);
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
        return `Tavren push service refused this mailbox (HTTP ${answer.status}${answer.code ? `, ${answer.code}` : ''})`;
    }
  }

  async #startAll(accounts: EligibleAccount[], hasNew: boolean, jwt: string, isOver: () => boolean): Promise<void> {
    if (accounts.length === 0) return;
    const { log, now, relay } = this.#ports;
    const covers = ({ relayId }: EligibleAccount) => this.#bearer?.relayIds.has(relayId) === true;
    const isEnding = !this.#bearer || this.#bearer.expiresAtMs - now() < BEARER_LEAD_MS;
    const isMintDue = hasNew || isEnding || !accounts.every(covers);
    let fault = UNREACHABLE;
    if (isMintDue) {
      const answer = await this.#hop('POST', PUSH_RELAY_ROUTES.token, jwt);
      if (isOver()) return;
      const minted = answer.ok ? parseBearer(answer.payload) : null;
      if (minted) this.#bearer = minted;
      else if (!this.tokenUsable()) this.#bearer = null;
      if (answer.ok || answer.status !== undefined) {
        fault = `Tavren push service gave no key for this mailbox${answer.ok ? '' : httpNote(answer)}`;
      }
    }
    for (const { accountId } of accounts.filter((account) => !covers(account))) {
      await this.#markUnavailable(accountId, fault);
      if (isOver()) return;
    }

    const waiting = accounts.filter((account) => covers(account) && !this.#isStarted(account.accountId));
    if (!this.#bearer || relay.origin === null || !(isMintDue || waiting.length > 0)) return;
    const credential = { relay_origin: relay.origin, relay_bearer: this.#bearer.token };
    const refusal = await this.#send({ command: 'set_push_relay_credential', ...credential });
    if (refusal) {
      // Its words may repeat what it was given.
      log('[push] the engine did not take the key of the relay');
      this.#bearer = null;
      return;
    }
    for (const { accountId, config, relayId } of waiting) {
      if (isOver()) return;
      const failure = await this.#send({ command: 'start_cloud_push', config, relay_account_id: relayId });
      if (failure) log(`[push] push did not start for an account: ${failure}`);
      else if (!isOver()) this.#told.set(accountId, { isStarted: true });
    }
  }

  async #passOnLifecycle({ accounts }: RelayStatus): Promise<void> {
    for (const { account_id: relayId, grant_removed: isRemoved, reauthorization_required_at: wantedAt } of accounts) {
      const accountId = this.#accountOf.get(relayId);
      if (accountId === undefined) continue;
      const tell = (event: 'reauthorization_required' | 'subscription_removed') =>
        this.#send({ command: 'cloud_push_lifecycle', account_id: accountId, event });
      if (isRemoved) await tell('subscription_removed');
      if (wantedAt === null || this.#reauthorizations.get(relayId) === wantedAt) continue;
      if (!(await tell('reauthorization_required'))) this.#reauthorizations.set(relayId, wantedAt);
    }
  }

  #isStarted(accountId: AccountId): boolean {
    const told = this.#told.get(accountId);
    return told !== undefined && 'isStarted' in told;
  }

  async #markAll(accounts: EligibleAccount[], reason: string, isOver: () => boolean): Promise<void> {
    for (const { accountId } of accounts) {
      if (isOver()) return;
      await this.#markUnavailable(accountId, reason);
    }
  }

  async #markUnavailable(accountId: AccountId, reason: string): Promise<void> {
    const told = this.#told.get(accountId);
    if (told && 'reason' in told && told.reason === reason) return;
    const fault = await this.#stopPush(accountId, reason);
    if (fault) this.#ports.log(`[push] could not record push state for an account: ${fault}`);
  }

  /** Answers why it failed. */
  async #stopPush(accountId: AccountId, reason: string): Promise<string | undefined> {
    const fault = await this.#send({ command: 'stop_cloud_push', account_id: accountId, reason });
    if (!fault) this.#told.set(accountId, { reason });
    return fault;
  }

  async #deprovision(accountId: AccountId): Promise<void> {
    const relayId = relayAccountId(accountId);
    this.#accountOf.delete(relayId);
    this.#reauthorizations.delete(relayId);
    const jwt = this.#ports.getJwt();
    if (jwt === null || this.#ports.relay.origin === null) return;
    const answer = await this.#hop('DELETE', `${PUSH_RELAY_ROUTES.accounts}/${relayId}`, jwt);
    if (answer.ok || answer.status === 404) {
      if (this.#bearer?.relayIds.has(relayId)) this.#bearer = null;
    } else this.#ports.log(`[push] relay de-provisioning failed${httpNote(answer)}`);
  }

  /** Answers why it failed. */
  async #send(command: DistributiveOmit<ClientCommand, 'request_id'>): Promise<string | undefined> {
    const { engine } = this.#ports;
    try {
      const answer = await engine.sendCommand({ ...command, request_id: engine.nextRequestId() } as ClientCommand);
      if (answer.event !== 'task_result') return `unexpected engine reply ${answer.event}`;
      return answer.ok ? undefined : failureText(answer.error, 'refused');
    } catch (error) {
      return failureText(error, 'refused');
    }
  }
}

type DistributiveOmit<Any, Key extends PropertyKey> = Any extends unknown ? Omit<Any, Key> : never;
