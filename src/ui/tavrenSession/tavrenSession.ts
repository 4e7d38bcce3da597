/**
 * The one place where the page knows whether its user is signed in to Tavren. Every view reads it here, so a sign-out in
 * one of them is seen by all.
 */
import { useEffect, useSyncExternalStore } from 'react';
import type {
  LinkAwaitResult,
  LinkBeginResult,
  RememberError,
  RememberState,
  TavrenLoginResult,
  TavrenSessionLapse,
} from '../../../bridge/auth.ts';
import type { TavrenAuthBridge } from '../../../bridge/authBridge.ts';
import { getBridge } from '../bridge/bridge.ts';
import { createStore } from '../createStore.ts';

export interface TavrenSessionState {
  /** A sign-in that can be used, or that is only kept from it by an outage. */
  signedIn: boolean;
  /** The cloud has taken the sign-in. After a start that takes a moment, and in an outage longer. */
  isUsable: boolean;
  /** The main process has answered. */
  probed: boolean;
  /** It could not be asked, which says nothing about the sign-in. */
  probeFailed: boolean;
  hasBeenSignedIn: boolean;
  sessionLapse: TavrenSessionLapse | null;
  /** Its user wants to sign in anew, and sees the form in place of what the session has left. */
  isFormWanted: boolean;
  /** When a renewal was last heard to have reached nobody. */
  lastTriedAtMs: number | null;
  /** With a password. Whoever reads why it failed can type the next one. */
  isSigningIn: boolean;
  /** Why the last attempt to sign in failed. */
  error: string | null;
  /** Who signed in with a password while this page was open. */
  email: string | null;
  remember: RememberState;
  /** Why the password of the last sign-in was not kept, though its user wanted that. */
  rememberError: RememberError | null;
}

type LaterCall = 'rememberState' | 'rememberForget' | 'sessionLapse' | 'onSessionLapse';
/** An older main process has not all of it. */
export type SessionBridge = Omit<TavrenAuthBridge, LaterCall> & Partial<Pick<TavrenAuthBridge, LaterCall>>;

const CANNOT_REMEMBER: RememberState = { available: false, remembered: false, email: null };

const AT_FIRST: TavrenSessionState = {
  signedIn: false,
  isUsable: false,
  probed: false,
  probeFailed: false,
  hasBeenSignedIn: false,
  sessionLapse: null,
  isFormWanted: false,
  lastTriedAtMs: null,
  isSigningIn: false,
  error: null,
  email: null,
  remember: CANNOT_REMEMBER,
  rememberError: null,
};

/** An outage ends no sign-in: it is renewed as soon as the cloud can be reached. */
export const isBeingRetried = ({ reason, retrying }: TavrenSessionLapse): boolean =>
  retrying || reason === 'renewal_unreachable';

export type TavrenSession = ReturnType<typeof createTavrenSession>;

export function createTavrenSession(bridge: () => SessionBridge, now: () => number = Date.now) {
  const { snapshot, subscribe, set } = createStore(AT_FIRST);
  let probing: Promise<void> | undefined;
  let lapsePulled: Promise<void> | undefined;
  /** Grows with each sign-in and sign-out: what was asked before is old news then. */
  let turn = 0;
  let viewers = 0;
  let endPushes: (() => void) | undefined;

  function change(next: Partial<TavrenSessionState>): void {
    const state = { ...snapshot(), ...next };
    set({ ...state, hasBeenSignedIn: state.hasBeenSignedIn || state.signedIn });
  }
  function turnTo(next: Partial<TavrenSessionState>): void {
    turn++;
    probing = undefined;
    change(next);
  }

  function applyLapse(sessionLapse: TavrenSessionLapse): void {
    const isUnreachable = sessionLapse.reason === 'renewal_unreachable';
    const { signedIn, isFormWanted } = snapshot();
    change({
      isFormWanted: isFormWanted && !signedIn,
      sessionLapse,
      signedIn: isBeingRetried(sessionLapse),
      isUsable: false,
      ...(isUnreachable && { lastTriedAtMs: now() }),
    });
  }
  function hearLapse(lapse: TavrenSessionLapse | null): void {
    if (lapse) return applyLapse(lapse);
    // It was renewed, or its user signed out: the main process knows.
    turnTo({ sessionLapse: null, probed: false });
    void probe();
  }
  async function pullLapse(): Promise<void> {
    const lapse = await bridge()
      .sessionLapse?.()
      .catch(() => null);
    // None is no news, and would take away one that was pushed meanwhile.
    if (lapse) applyLapse(lapse);
  }
  async function readRemember(): Promise<void> {
    const remember = await bridge()
      .rememberState?.()
      .catch(() => undefined);
    change({ remember: remember ?? CANNOT_REMEMBER });
  }

  async function ask(): Promise<void> {
    const asked = turn;
    try {
      const [{ signedIn, platformSessionUsable: isUsable }] = await Promise.all([bridge().authState(), lapsePulled]);
      if (asked !== turn) return;
      // A lapse outranks the answer, which tells only that something is kept on this device.
      change({ ...(!snapshot().sessionLapse && { signedIn, isUsable }), probed: true, probeFailed: false });
    } catch (error) {
      console.warn(`[tavren-mail][tavren-session] ${error instanceof Error ? error.message : String(error)}`);
      if (asked === turn) change({ probeFailed: true });
    } finally {
      if (asked === turn) probing = undefined;
    }
  }
  function probe(): Promise<void> {
    if (snapshot().probed) return Promise.resolve();
    return (probing ??= ask());
  }

  const signedInNow = {
    signedIn: true,
    isUsable: true,
    probed: true,
    probeFailed: false,
    sessionLapse: null,
    error: null,
  };

  return {
    snapshot,
    subscribe,

    /** Keeps the state true for as long as anybody looks at it. The first to come has the main process asked. */
    attend(): () => void {
      if (viewers++ === 0) {
        endPushes = bridge().onSessionLapse?.(hearLapse);
        lapsePulled = pullLapse();
        void readRemember();
      }
      void probe();
      return () => {
        if (--viewers === 0) endPushes?.();
      };
    },
    probe,
    /** On a person's word, which a lapse must not keep from being asked. */
    reprobe(): Promise<void> {
      turnTo({ sessionLapse: null, probed: false });
      return probe();
    },

    async login(email: string, password: string, remember: boolean): Promise<TavrenLoginResult> {
      change({ isSigningIn: true });
      const answer = await bridge()
        .login(email, password, remember === true)
        .catch((): TavrenLoginResult => ({ ok: false, reason: 'unanswered' }));
      if (answer.ok) {
        const { email: address, remembered, rememberError = null } = answer;
        const kept = { ...snapshot().remember, remembered, email: remembered ? address : null };
        turnTo({ ...signedInNow, isSigningIn: false, email: address, remember: kept, rememberError });
      } else {
        change({ isSigningIn: false, error: answer.reason });
      }
      return answer;
    },
    /** A remembered password outlives it unless `forget` is true. */
    async logout(forget = false): Promise<void> {
      await bridge().logout(forget === true);
      turnTo({
        signedIn: false,
        isUsable: false,
        probed: true,
        sessionLapse: null,
        error: null,
        email: null,
        rememberError: null,
      });
      await readRemember();
    },
    async forgetRemembered(): Promise<void> {
      await bridge().rememberForget?.();
      await readRemember();
    },

    async startDeviceLink(): Promise<LinkBeginResult> {
      const answer = await bridge()
        .linkBegin()
        .catch((): LinkBeginResult => ({ ok: false, reason: 'unanswered' }));
      change({ error: answer.ok ? null : answer.reason });
      return answer;
    },
    async awaitDeviceLink(): Promise<LinkAwaitResult> {
      const answer = await bridge()
        .linkAwait()
        .catch((): LinkAwaitResult => ({ ok: false, reason: 'unanswered' }));
      if (answer.ok) {
        turnTo({ ...signedInNow, email: null, rememberError: null });
        // Somebody else's password was forgotten.
        void readRemember();
      } else if (answer.reason !== 'canceled') change({ error: answer.reason });
      return answer;
    },
    async cancelDeviceLink(): Promise<void> {
      await bridge()
        .linkCancel()
        .catch(() => {
          // Nothing waits for it any more, and its code expires by itself.
        });
    },
    /** The end of a session stays known until somebody signs in: whoever leaves the form is told of it as before. */
    wantForm: () => change({ isFormWanted: true }),
    /** What went wrong in a view that is closed would only puzzle in the next one. */
    forgetError: () => change({ error: null }),
  };
}

export const tavrenSession = createTavrenSession(() => getBridge().auth);

/**
 * Tells when the cloud begins to take the sign-in, a moment after a start, and when that has ended. No outage. `isSameUser`
 * where nobody else can have come: after an outage, and while a session that ended by itself waits for its user. Who then
 * signs out is told of too.
 */
export function onSignInChange(hear: (isSignedIn: boolean, isSameUser: boolean) => void): () => void {
  let before = tavrenSession.snapshot();
  let isUserAwaited = false;
  return tavrenSession.subscribe(() => {
    const now = tavrenSession.snapshot();
    const hasLeft = isUserAwaited && now.probed && !now.signedIn && now.sessionLapse === null;
    isUserAwaited = !now.signedIn && (now.sessionLapse !== null || (isUserAwaited && !hasLeft));
    // An outage before the end has made it unusable already.
    const isNews = now.isUsable ? !before.isUsable : hasLeft || (before.signedIn && !now.signedIn);
    const isSameUser = now.isUsable ? before.signedIn : now.sessionLapse !== null;
    before = now;
    if (isNews) hear(now.isUsable, isSameUser);
  });
}

export function useTavrenSession(session: TavrenSession = tavrenSession) {
  const state = useSyncExternalStore(session.subscribe, session.snapshot);
  useEffect(() => session.attend(), [session]);
  return state;
}
