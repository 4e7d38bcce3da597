/**
 * Signs this device in through a phone that already is: shows a code, waits for the approval, and renews the grant that
 * comes of it. The cloud takes each refresh token once, and a used one ends the whole sign-in.
 */
import type { LinkBeginResult, RenderableLink } from '../../../bridge/auth.ts';
import { type Clock, sleep } from './clock.ts';
import { resolveDeviceIdHash } from './deviceIdentity.ts';
import type { DeviceLinkClient, StartedLink } from './deviceLinkClient.ts';
import { renewalRetryDelaySeconds } from './renewalTimes.ts';
import type { TavrenSessionStore } from './tokenSessionStore.ts';

export interface DeviceSessionPorts {
  client: DeviceLinkClient;
  store: TavrenSessionStore;
  clock: Clock;
}

export type ApprovalResult = { ok: true; accessToken: string } | { ok: false; reason: string };

const SLOW_DOWN_SECONDS = 5;
const MOST_NETWORK_ERRORS_IN_A_ROW = 8;
const LONGEST_FAREWELL_MS = 2000;

/** Field by field: the device code and the verifier stay here. */
const renderable = (link: StartedLink): RenderableLink => ({
  userCode: link.userCode,
  matchCode: link.matchCode,
  verificationUriComplete: link.verificationUriComplete,
  verificationUri: link.verificationUri,
  expiresIn: link.expiresIn,
});

export type TavrenDeviceSession = ReturnType<typeof createTavrenDeviceSession>;

export function createTavrenDeviceSession({ client, store, clock }: DeviceSessionPorts) {
  const ended = new AbortController();
  /** Outlives a sign-out, which deletes the file: the cloud then still knows this device. */
  let seed: string | null = null;
  let attempt: { approval(): Promise<ApprovalResult>; cancel(): void } | null = null;
  let rotation: Promise<{ accessToken: string; expiresIn: number } | null> | null = null;
  let isSavingAgain = false;

  const resolveDeviceId = () =>
    resolveDeviceIdHash({
      getSeed: () => (seed ??= store.deviceGrant()?.deviceSeed ?? null),
      setSeed(fresh) {
        if (store.canPersist()) seed = fresh;
        return seed === fresh;
      },
    });

  async function waitForApproval(
    link: StartedLink,
    deviceIdHash: string,
    canceled: AbortSignal,
  ): Promise<ApprovalResult> {
    const stopped = (reason: string) => ({ ok: false as const, reason });
    let intervalSeconds = link.intervalSeconds;
    let networkErrors = 0;
    const deadline = clock.now() + (link.expiresIn + intervalSeconds) * 1000;
    while (clock.now() <= deadline) {
      await sleep(clock, intervalSeconds * 1000, canceled);
      if (canceled.aborted) return stopped('canceled');
      const answer = await client.poll(link.deviceCode, link.codeVerifier);
      if (canceled.aborted) return stopped('canceled');
      if (answer.ok) {
        const { accessToken, refreshToken } = answer.tokens;
        const isStored = store.set({ accessToken, refreshToken, deviceIdHash, deviceSeed: seed });
        return isStored ? { ok: true, accessToken } : stopped('store_refused');
      }
      const { pending } = answer;
      if (pending !== 'authorization_pending' && pending !== 'slow_down' && pending !== 'network')
        return stopped(pending);
      if (pending === 'slow_down') intervalSeconds += SLOW_DOWN_SECONDS;
      networkErrors = pending === 'network' ? networkErrors + 1 : 0;
      if (networkErrors === MOST_NETWORK_ERRORS_IN_A_ROW) return stopped('network_exhausted');
    }
    return stopped('expired_token');
  }

  async function rotate() {
    const grant = store.deviceGrant();
    if (!grant) return null;
    const { refreshToken, deviceIdHash, deviceSeed } = grant;
    const answer = await client.refresh(refreshToken, deviceIdHash);
    // The user may have signed out or in anew meanwhile, and that stays.
    if (!store.isLocked() && store.deviceGrant()?.refreshToken !== refreshToken) return null;
    if (!answer.ok) {
      if (answer.reason === 'revoked') store.clear();
      return null;
    }
    const { accessToken, expiresIn } = answer.tokens;
    const renewed = { accessToken, refreshToken: answer.tokens.refreshToken, deviceIdHash, deviceSeed };
    if (!store.replaceGrant(renewed)) void saveAgain();
    return { accessToken, expiresIn };
  }

  async function saveAgain(): Promise<void> {
    if (isSavingAgain) return;
    isSavingAgain = true;
    console.warn('[tavren-mail][sign-in] the renewed sign-in lies in memory until it can be saved');
    for (let tries = 1; !ended.signal.aborted; tries += 1) {
      await sleep(clock, renewalRetryDelaySeconds(tries) * 1000, ended.signal);
      if (store.saveUnsaved()) break;
    }
    isSavingAgain = false;
  }

  return {
    async begin(): Promise<LinkBeginResult> {
      let deviceIdHash: string;
      try {
        deviceIdHash = resolveDeviceId();
      } catch {
        return { ok: false, reason: 'store_unavailable' };
      }
      const started = await client.start(deviceIdHash);
      if (!started.ok) return started;
      attempt?.cancel();
      const canceled = new AbortController();
      let approval: Promise<ApprovalResult> | undefined;
      attempt = {
        // Once, however many windows ask: the tokens are given out once.
        approval: () => (approval ??= waitForApproval(started.link, deviceIdHash, canceled.signal)),
        cancel: () => canceled.abort(),
      };
      return { ok: true, link: renderable(started.link) };
    },
    /** Without an attempt the answer is that of a code that is over. */
    awaitApproval: async (): Promise<ApprovalResult> =>
      attempt ? attempt.approval() : { ok: false, reason: 'expired_token' },
    cancel: (): void => attempt?.cancel(),

    /** Null with the grant still there means that the cloud could not be reached; without it, that it was rejected. */
    refresh: () =>
      (rotation ??= rotate().finally(() => {
        rotation = null;
      })),
    isSignedIn: (): boolean => store.deviceGrant() !== null,
    currentAccessToken: (): string | null => store.deviceGrant()?.accessToken ?? null,
    logout(): void {
      seed ??= store.deviceGrant()?.deviceSeed ?? null;
      store.clear();
    },
    /** Waits a moment for a renewal: with its answer the next grant would be lost, and the stored one is used up. */
    async dispose(): Promise<void> {
      attempt?.cancel();
      ended.abort();
      const renewed = new AbortController();
      const renewal = rotation?.catch(() => {}).finally(() => renewed.abort());
      if (renewal) await Promise.race([renewal, sleep(clock, LONGEST_FAREWELL_MS, renewed.signal)]);
      store.saveUnsaved();
    },
  };
}
