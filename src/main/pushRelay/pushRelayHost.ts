/**
 * Has the Tavren cloud tell the engine at once when something changes in a mailbox at Google or Microsoft. The engine listens
 * by itself; here is what needs the user's session: the relay learns of each mailbox, and gives a key that opens nothing else.
 * Where that is not to be had, the mailbox says why, and mail is synchronised as before.
 */
import type { AccountId } from '../../engine/accounts.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { RELAY_AUTH_FAILED_PREFIX } from '../../engine/failures.ts';
import type { Fetch } from '../auth/cloudRequests.ts';
import type { EngineCommandPort } from '../engine/ports.ts';
import { createEngineSide, type EngineSide } from './engineSide.ts';
import { isUsable, makePass, type PassPorts, type RelayMemory } from './pushPass.ts';
import { type AskRelay, createRelayRequests, httpNote, PUSH_RELAY_ROUTES, relayAccountId } from './relayRequests.ts';

export interface PushRelayPorts extends Pick<
  PassPorts,
  'getJwt' | 'log' | 'providerAccessToken' | 'relay' | 'resolveConfig'
> {
  fetch: Fetch;
  engine: EngineCommandPort;
  isSignedOut?(): boolean;
  /** Both return what ends them. */
  every?(ms: number, run: () => void): () => void;
  after?(ms: number, run: () => void): () => void;
  now?(): number;
}

const RECONCILE_INTERVAL_MS = 10 * 60_000;
const RECONCILE_DEBOUNCE_MS = 2000;

const SIGNED_OUT = 'signed out of Tavren — mail keeps syncing by polling';

const systemEvery = (ms: number, run: () => void) => {
  const timer = setInterval(run, ms).unref();
  return () => clearInterval(timer);
};
const systemAfter = (ms: number, run: () => void) => {
  const timer = setTimeout(run, ms).unref();
  return () => clearTimeout(timer);
};

export class PushRelayHost {
  readonly #ports: Required<PushRelayPorts>;
  readonly #ask: AskRelay;
  readonly #engine: EngineSide;
  readonly #known = new Set<AccountId>();
  readonly #memory: RelayMemory = { bearer: null, reauthorizations: new Map() };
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
    this.#ask = createRelayRequests(ports.relay, ports.fetch);
    this.#engine = createEngineSide(ports.engine, ports.log);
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
    this.#memory.bearer = null;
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
    return isUsable(this.#memory.bearer, this.#ports.now());
  }

  onEngineEvent(event: EngineEvent): void {
    if (event.event === 'account_state') {
      const { account_id: accountId, state } = event;
      if (state.state === 'updated') return;
      this.#engine.forget(accountId);
      if (state.state === 'added') {
        this.#known.add(accountId);
        this.schedule();
      } else {
        this.#known.delete(accountId);
        void this.#deprovision(accountId);
      }
    } else if (event.event === 'push_status' && event.state === 'unavailable') {
      if (!event.message.includes(RELAY_AUTH_FAILED_PREFIX)) return;
      // It may be gone already, with a mailbox that was removed, while the engine still came with it.
      this.#memory.bearer = null;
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
    const { log, relay } = this.#ports;
    // While the bearer still opens the relay.
    await Promise.all(
      Array.from(this.#known, async (accountId) => {
        const fault = await this.#engine.stop(accountId, SIGNED_OUT);
        if (fault) log(`[push] sign-out teardown incomplete for an account: ${fault}`);
      }),
    );
    // What a pass is just asking the relay for is to be gone afterwards too.
    await this.#pass;
    this.#memory.bearer = null;
    this.#memory.reauthorizations.clear();
    if (endingJwt === null || relay.origin === null) return;
    const answer = await this.#ask('POST', PUSH_RELAY_ROUTES.signOut, endingJwt);
    if (!answer.ok) log(`[push] relay sign-out failed${httpNote(answer)}`);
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
    const ports = { ...this.#ports, ask: this.#ask, engine: this.#engine, isOver };
    if (!isOver()) await makePass(this.#known, ports, this.#memory);
  }

  async #readKnown(): Promise<void> {
    const { engine } = this.#ports;
    const request_id = engine.nextRequestId();
    const answer = await engine.sendCommand({ command: 'list_accounts', request_id }).catch(() => null);
    // Else what the engine's events have told stands.
    if (answer?.event !== 'accounts') return;
    this.#known.clear();
    for (const { account_id: accountId } of answer.accounts) this.#known.add(accountId);
  }

  async #deprovision(accountId: AccountId): Promise<void> {
    const relayId = relayAccountId(accountId);
    this.#memory.reauthorizations.delete(relayId);
    const jwt = this.#ports.getJwt();
    if (jwt === null || this.#ports.relay.origin === null) return;
    const answer = await this.#ask('DELETE', `${PUSH_RELAY_ROUTES.accounts}/${relayId}`, jwt);
    if (answer.ok || answer.status === 404) {
      if (this.#memory.bearer?.relayIds.has(relayId)) this.#memory.bearer = null;
    } else this.#ports.log(`[push] relay de-provisioning failed${httpNote(answer)}`);
  }
}
