/**
 * Holds the one token with which the main process talks to the cloud, renews it before it ends, and tells when it is over
 * and why. An outage is retried without end and is no sign-out; only a refusal ends a sign-in.
 */
import type {
  AuthState,
  LinkAwaitResult,
  LinkBeginResult,
  RememberState,
  TavrenLoginResult,
  TavrenSessionLapse,
} from '../../../bridge/auth.ts';
import type { Clock } from './clock.ts';
import type { TavrenDeviceSession } from './deviceSession.ts';
import type { TavrenAuthService } from './passwordSignIn.ts';
import type { RememberedCredential, RememberedCredentialStore } from './rememberedCredentials.ts';
import { expiryDelayMs, renewalDelayMs, renewalRetryDelaySeconds } from './renewalTimes.ts';
import { DEFAULT_ACCESS_TOKEN_TTL_SECONDS, expiryOf, subjectOf, ttlSecondsFromJwt } from './sessionFromJwt.ts';
import { isAuthFailureReason, type MintResult } from './surfaceSession.ts';

export interface SignInPorts {
  auth: TavrenAuthService;
  deviceSession: TavrenDeviceSession;
  /** Absent where nobody can be remembered. */
  rememberedCredentials?: RememberedCredentialStore;
  mintSurface(jwt: string): Promise<MintResult>;
  /** A sign-in is kept here that can't be read before the keychain is unlocked. */
  isStoreLocked(): boolean;
  /** There is mail here that only a new sign-in brings up to date. */
  isMissed?(): boolean;
  /** For the stream of tools that the cloud offers. */
  onSurfaceToken?(token: string): void;
  /** Tells others of a sign-out with the token that ends. Nobody waits for it. */
  beforeLogout?(jwt: string | null): Promise<void>;
  pushLapse(lapse: TavrenSessionLapse | null): void;
  clock: Clock;
}

type Rail = TavrenSessionLapse['rail'];
/** "superseded": the user signed in or out meanwhile, so nothing of it counts. */
type Renewal = 'armed' | 'superseded' | TavrenSessionLapse['reason'];
type Arming = { ok: true } | { ok: false; reason: string; isRejected: boolean };

/** A token that ends while a request is on its way is no use. */
const DROPPED_BEFORE_EXPIRY_MS = 5000;
/** Between two attempts, however many ask for the cloud. */
const SHORTEST_PAUSE_MS = 10_000;

const isPlatformSessionUsable = (token: string | null): boolean => Boolean(token);

export type AuthIpcRuntime = ReturnType<typeof createSignInRuntime>;

export function createSignInRuntime(ports: SignInPorts) {
  const { auth, deviceSession, rememberedCredentials: remembered, clock } = ports;
  const { now } = clock;
  const jwtListeners = new Set<(jwt: string | null) => void>();
  let jwt: string | null = null;
  let lapse: TavrenSessionLapse | null = null;
  /** The one thing that is to happen next: a renewal, another try, or the end. */
  let next: { timer: unknown; sinceMs: number; dueMs: number; isRetry: boolean; run: () => void } | null = null;
  let renewing: Promise<void> | undefined;
  /** Grows with each sign-in and sign-out of the user's. What began before one has no say after it. */
  let turn = 0;
  let signOuts = 0;
  let bootstrapping: Promise<boolean> | null = null;
  let hasLooked = false;
  let isDisposed = false;
  let lastDoubt = { token: '', atMs: 0 };

  const tellJwt = () => Array.from(jwtListeners).forEach((listener) => listener(jwt));
  function setJwt(value: string | null): void {
    if (value === jwt) return;
    jwt = value;
    tellJwt();
  }
  /** Also where the token was dropped before: listeners that waited for its return learn that there is none. */
  function announceSignOut(): void {
    jwt = null;
    tellJwt();
  }

  function setLapse(value: TavrenSessionLapse | null): void {
    const isSame =
      value?.rail === lapse?.rail && value?.reason === lapse?.reason && value?.retrying === lapse?.retrying;
    // Pages tell when it was last tried.
    if (isSame && !value?.retrying) return;
    lapse = value;
    if (value && !isSame)
      console.warn(`[tavren-mail][sign-in] ${value.rail}: ${value.reason}${value.retrying ? ', retrying' : ''}`);
    ports.pushLapse(value);
  }

  function clearNext(): void {
    if (next) clock.clearTimer(next.timer);
    next = null;
  }
  function schedule(delayMs: number, act: () => unknown, { isRetry = false } = {}): void {
    clearNext();
    if (isDisposed) return;
    const run = () => {
      clearNext();
      void act();
    };
    next = { timer: clock.setTimer(run, delayMs), sinceMs: now(), dueMs: now() + delayMs, isRetry, run };
  }

  async function arm(token: string, mine: number): Promise<Arming> {
    const minted = await ports.mintSurface(token);
    if (turn !== mine) return { ok: false, reason: 'canceled', isRejected: false };
    if (!minted.ok) {
      return { ok: false, reason: `surface_mint:${minted.reason}`, isRejected: isAuthFailureReason(minted.reason) };
    }
    setJwt(token);
    ports.onSurfaceToken?.(minted.token);
    setLapse(null);
    return { ok: true };
  }

  /** Sees to it that a session that has just been armed is renewed in time, or ends in time where nothing can renew it. */
  function keepAlive(rail: Rail, lifetimeSeconds: number): void {
    if (rail === 'device' || remembered?.isRemembered() || ports.isStoreLocked()) {
      schedule(renewalDelayMs(lifetimeSeconds), () => runRenewal(rail));
    } else {
      schedule(expiryDelayMs(lifetimeSeconds), () => end(rail, 'no_renewal_path'));
    }
  }

  /** For good: only a new sign-in helps. */
  function end(rail: Rail, reason: TavrenSessionLapse['reason']): void {
    clearNext();
    // A session that opens nothing any more must not look like a sign-in.
    try {
      if (rail === 'password') auth.logout();
    } catch {
      // A file that can't be deleted holds a token that is over.
    }
    setLapse({ rail, reason, retrying: false });
    announceSignOut();
  }

  async function renewDevice(mine: number): Promise<Renewal> {
    const renewed = await deviceSession.refresh();
    if (turn !== mine) return 'superseded';
    if (!renewed) return deviceSession.isSignedIn() ? 'renewal_unreachable' : 'grant_rejected';
    const armed = await arm(renewed.accessToken, mine);
    if (turn !== mine) return 'superseded';
    if (!armed.ok) return armed.isRejected ? 'grant_rejected' : 'renewal_unreachable';
    keepAlive('device', renewed.expiresIn);
    return 'armed';
  }

  async function renewPassword(mine: number): Promise<Renewal> {
    let failure: Renewal = 'no_renewal_path';
    const kept = auth.currentJwt();
    const isOver = kept !== null && (expiryOf(kept) ?? Infinity) <= now();
    // Stored, but never armed: from the last run, or while the cloud did not answer.
    if (kept !== null && kept !== jwt) {
      const armed: Arming = isOver ? { ok: false, reason: '', isRejected: true } : await arm(kept, mine);
      if (turn !== mine) return 'superseded';
      if (armed.ok) {
        keepAlive('password', ttlSecondsFromJwt(kept, now));
        return 'armed';
      }
      if (!armed.isRejected) return 'renewal_unreachable';
      // It stays until there is another, or none to be had: what is stored tells a sign-in from a sign-out.
      if (!isOver) failure = 'grant_rejected';
    }
    const credential = remembered?.get();
    if (!credential) {
      if (kept === null || kept !== jwt || isOver) return failure;
      // Forgotten since the last renewal: the token itself is good until its end.
      keepAlive('password', ttlSecondsFromJwt(kept, now));
      return 'armed';
    }
    const isWanted = () => turn === mine && !deviceSession.isSignedIn();
    const login = await auth.login(credential.email, credential.password, isWanted);
    if (turn !== mine) return 'superseded';
    if (!login.ok) {
      if (login.reason !== 'invalid_credentials') return 'renewal_unreachable';
      remembered?.clear();
      return 'grant_rejected';
    }
    const fresh = auth.currentJwt();
    if (fresh === null) return 'renewal_unreachable';
    const armed = await arm(fresh, mine);
    if (turn !== mine) return 'superseded';
    if (!armed.ok) return armed.isRejected ? 'grant_rejected' : 'renewal_unreachable';
    keepAlive('password', ttlSecondsFromJwt(fresh, now));
    return 'armed';
  }

  async function renew(rail: Rail): Promise<Renewal> {
    const mine = turn;
    if (ports.isStoreLocked()) return 'renewal_unreachable';
    try {
      return await (rail === 'device' ? renewDevice(mine) : renewPassword(mine));
    } catch {
      // Whatever broke, the sign-in is not over by that. The error may hold anything, so it is not written down.
      return turn === mine ? 'renewal_unreachable' : 'superseded';
    }
  }

  function settle(rail: Rail, renewal: Renewal, attempt: number): void {
    if (isDisposed || renewal === 'armed' || renewal === 'superseded') return;
    if (renewal !== 'renewal_unreachable') return end(rail, renewal);
    // Before the token may go, so that whoever hears of that knows it for an outage.
    setLapse({ rail, reason: renewal, retrying: true });
    if (jwt !== null && (expiryOf(jwt) ?? Infinity) - now() <= DROPPED_BEFORE_EXPIRY_MS) setJwt(null);
    schedule(renewalRetryDelaySeconds(attempt) * 1000, () => runRenewal(rail, attempt + 1), { isRetry: true });
  }

  const runRenewal = (rail: Rail, attempt = 1): Promise<void> =>
    (renewing = renew(rail).then((renewal) => settle(rail, renewal, attempt)));

  /** From here on the stored session is another one, and nothing that the former one began may touch it. */
  function beginTurn(): number {
    clearNext();
    turn += 1;
    return turn;
  }

  /** Keeps a sign-in that was accepted but can't be used yet, and goes on trying. The token of the former one goes. */
  function retryLater(rail: Rail): void {
    settle(rail, 'renewal_unreachable', 1);
    setJwt(null);
  }

  async function resume(): Promise<boolean> {
    const hasGrant = deviceSession.isSignedIn();
    // Nothing that never was can lapse.
    if (!hasGrant && !auth.isSignedIn() && !remembered?.isRemembered()) {
      if (ports.isMissed?.() && !ports.isStoreLocked()) end('password', 'no_renewal_path');
      return false;
    }
    if (hasGrant) {
      const renewal = await renew('device');
      // While a grant is stored, nobody signs in over it.
      if (renewal !== 'grant_rejected' || deviceSession.isSignedIn() || !remembered?.isRemembered()) {
        settle('device', renewal, 1);
        return jwt !== null;
      }
    }
    await runRenewal('password');
    return jwt !== null;
  }

  /** True when the cloud can be used. Takes as long as the cloud does. */
  async function bootstrapSession(): Promise<boolean> {
    if (jwt !== null || isDisposed) return jwt !== null;
    hasLooked = true;
    bootstrapping ??= resume()
      .then((isUsable) => {
        // Pages that were told of no sign-in, or of one that can't be used yet, ask again.
        if (isUsable) ports.pushLapse(lapse);
        return isUsable;
      })
      .finally(() => {
        bootstrapping = null;
      });
    return bootstrapping;
  }

  /** Or the next start after this session has ended would sign in the person before. */
  function forgetOthers(token: string): void {
    const kept = remembered?.get();
    if (kept && (kept.subject ?? null) !== subjectOf(token)) remembered?.clear();
  }

  /** Answers why the password is not remembered although the user wished it. */
  function remember(credential: RememberedCredential, isWished: boolean) {
    if (!isWished) remembered?.clear();
    else if (!remembered) return 'unsupported' as const;
    else if (!remembered.set(credential)) return 'store_unavailable' as const;
    return undefined;
  }

  return {
    bootstrapSession,
    getCurrentJwt: (): string | null => jwt,
    /** Null while `currentSessionLapse` says "retrying" is an outage, and a sign-out otherwise. */
    onJwtChange(listener: (jwt: string | null) => void): () => void {
      jwtListeners.add(listener);
      return () => void jwtListeners.delete(listener);
    },
    currentSessionLapse: (): TavrenSessionLapse | null => lapse,
    /** The user is back, or the computer woke up. Timers stand still while it sleeps, so the clock decides. */
    wake(): void {
      if (next) {
        if (next.isRetry || now() >= next.dueMs) next.run();
      } else if (hasLooked && turn === 0 && lapse === null) {
        // A keychain that was locked at the start may be open now, and what it kept looked like nothing then.
        void bootstrapSession();
      }
    },
    /** Somebody needs the cloud, and an outage may be over: that is no time to wait for the next attempt. */
    async renewForUse(): Promise<void> {
      if (next && (next.isRetry ? now() - next.sinceMs >= SHORTEST_PAUSE_MS : now() >= next.dueMs)) next.run();
      await renewing;
    },
    /** The cloud has refused this token to somebody: its session may have been ended elsewhere. */
    async doubt(token: string): Promise<void> {
      if (token !== jwt || (token === lastDoubt.token && now() - lastDoubt.atMs < SHORTEST_PAUSE_MS)) return;
      lastDoubt = { token, atMs: now() };
      const armed = await arm(token, turn);
      // Nothing is to come next while a renewal is on its way, which finds out by itself.
      if (armed.ok || !armed.isRejected || token !== jwt || !next) return;
      retryLater(deviceSession.isSignedIn() ? 'device' : 'password');
      next.run();
    },
    dispose(): Promise<void> {
      isDisposed = true;
      beginTurn();
      signOuts += 1;
      jwtListeners.clear();
      return deviceSession.dispose();
    },

    authState: (): AuthState => ({
      signedIn: deviceSession.isSignedIn() || auth.isSignedIn() || ports.isStoreLocked(),
      platformSessionUsable: isPlatformSessionUsable(jwt),
    }),

    async login(email: string, password: string, isRememberWished: boolean): Promise<TavrenLoginResult> {
      const before = signOuts;
      let mine = turn;
      const login = await auth.login(email, password, () => {
        if (signOuts !== before) return false;
        mine = beginTurn();
        return true;
      });
      if (!login.ok) return login;
      const token = auth.currentJwt();
      if (token === null) return { ok: false, reason: 'no_jwt' };
      forgetOthers(token);
      const armed = await arm(token, mine);
      if (turn !== mine) return { ok: false, reason: 'canceled' };
      if (!armed.ok && armed.isRejected) {
        auth.logout();
        if (lapse?.retrying) setLapse(null);
        setJwt(null);
        return { ok: false, reason: armed.reason };
      }
      // As typed: only this pair is known to be accepted.
      const rememberError = remember({ email, password, subject: subjectOf(token) ?? undefined }, isRememberWished);
      if (!armed.ok) {
        retryLater('password');
        return { ok: false, reason: armed.reason };
      }
      keepAlive('password', ttlSecondsFromJwt(token, now));
      const answer = { ok: true as const, email: login.email, remembered: isRememberWished && !rememberError };
      return rememberError ? { ...answer, rememberError } : answer;
    },

    logout(isForgetWished: boolean): void {
      ports.beforeLogout?.(jwt).catch(() => {});
      signOuts += 1;
      beginTurn();
      try {
        deviceSession.logout();
        auth.logout();
      } finally {
        // First, because what the user asked for is no lapse.
        setLapse(null);
        announceSignOut();
        if (isForgetWished) remembered?.clear();
      }
    },

    linkBegin: (): Promise<LinkBeginResult> => deviceSession.begin(),
    linkCancel: (): void => deviceSession.cancel(),
    async linkAwait(): Promise<LinkAwaitResult> {
      const approval = await deviceSession.awaitApproval();
      if (!approval.ok) return { ok: false, reason: approval.reason };
      const mine = beginTurn();
      const token = deviceSession.currentAccessToken();
      if (token === null) return { ok: false, reason: 'no_jwt' };
      forgetOthers(token);
      const armed = await arm(token, mine);
      if (turn !== mine) return { ok: false, reason: 'canceled' };
      if (armed.ok) {
        keepAlive('device', DEFAULT_ACCESS_TOKEN_TTL_SECONDS);
        return { ok: true };
      }
      // Right after a grant a refusal is mostly a matter of clocks, and a renewed token is taken.
      const renewal = armed.isRejected ? await renew('device') : 'renewal_unreachable';
      if (renewal === 'armed') return { ok: true };
      if (renewal === 'renewal_unreachable') retryLater('device');
      else settle('device', renewal, 1);
      return { ok: false, reason: armed.reason };
    },

    rememberState: (): RememberState => ({
      available: remembered?.canPersist() ?? false,
      remembered: remembered?.isRemembered() ?? false,
      email: remembered?.rememberedEmail() ?? null,
    }),
    rememberForget: (): void => remembered?.clear(),
  };
}
