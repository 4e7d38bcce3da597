/** The sign-in to the Tavren cloud, and the client with which the rest of the program uses it. */
import { existsSync } from 'node:fs';
import { release } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
import { AUTH_IPC, type ContractPushes } from '../../../bridge/channels.ts';
import type { Desktop } from '../../runtime/desktop.ts';
import { LINK_APPROVAL_ORIGINS } from '../../shared/productLinks.ts';
import { resolveTavrenApiUrl } from '../build/serviceUrl.ts';
import type { Channels } from '../channels/channels.ts';
import type { MailToolRunner } from './toolRequest.ts';
import { deviceLabelForLink } from '../network/deviceLabel.ts';
import { registerAuthIpc } from './channels.ts';
import { type Clock, systemClock } from './clock.ts';
import { createCloudRequests, type Fetch } from './cloudRequests.ts';
import { createDeviceLinkClient } from './deviceLinkClient.ts';
import { createTavrenDeviceSession } from './deviceSession.ts';
import { createTavrenAuthService } from './passwordSignIn.ts';
import { createPlatformApiClient } from './platformApiClient.ts';
import { RememberedCredentialStore } from './rememberedCredentials.ts';
import { createSignInRuntime } from './signInRuntime.ts';
import { isOver, subjectOf } from './sessionFromJwt.ts';
import { createSurfaceSessionClient } from './surfaceSession.ts';
import { type LocalToolExecutor, TavrenChatClient } from './tavrenChat.ts';
import { passwordSessionIn, TavrenSessionStore } from './tokenSessionStore.ts';
import { createToolStream } from './toolStream.ts';

const PLATFORM_API_TIMEOUT_MS = 30_000;
const LONGEST_DOWNLOAD_MS = 10 * 60_000;
const LONGEST_THOUGHT_MS = 2 * 60_000;
/** Somebody waits for these, and their answers are small. */
const LONGEST_SIGN_IN_MS = 20_000;
/** The window's first pictures come before the cloud. */
const RESUME_AFTER_MS = 1500;
/** Somebody who has clicked waits for it. */
const LONGEST_SEARCH_MS = 5000;
const LONGEST_RENEWAL_MS = 2000;

export interface CloudSignInOptions {
  desktop: Pick<Desktop, 'isPackaged' | 'keychain' | 'on' | 'paths' | 'platform' | 'windows'>;
  version: string;
  env: Record<string, unknown>;
  fetch: Fetch;
  /** Hears of a sign-out, with the token that ends. Nobody waits for it. */
  beforeLogout?(jwt: string | null): Promise<void>;
  /** There is mail here that only a new sign-in brings up to date. */
  isMissed?(): boolean;
  clock?: Clock;
}

/** What the assistant may ask of this computer: in a chat, and at any time while the user is signed in. */
export interface OfferedTools {
  chat: LocalToolExecutor;
  assistant: Pick<MailToolRunner, 'execute'>;
}

export type CloudSignIn = ReturnType<typeof createCloudSignIn>;

export function createCloudSignIn({
  desktop,
  version,
  env,
  fetch,
  beforeLogout,
  isMissed = () => false,
  clock = systemClock,
}: CloudSignInOptions) {
  const { keychain, paths } = desktop;
  let url: string | undefined;
  // At the first question, when the log is open for a warning.
  const baseUrl = () => (url ??= resolveTavrenApiUrl(env, desktop.isPackaged, (line) => console.warn(line)));
  const ended = new AbortController();
  const connection = { baseUrl, fetch, ended: ended.signal };
  const ask = createCloudRequests({
    ...connection,
    standstillMs: LONGEST_SIGN_IN_MS,
    longestAnswerMs: LONGEST_SIGN_IN_MS,
  });

  let toolStream: ReturnType<typeof createToolStream> | undefined;
  let chatTools: LocalToolExecutor | undefined;

  const store = new TavrenSessionStore(paths.userData, keychain);
  const remembered = new RememberedCredentialStore(paths.userData, keychain);
  const runtime = createSignInRuntime({
    auth: createTavrenAuthService({ ask, store: passwordSessionIn(store) }),
    deviceSession: createTavrenDeviceSession({
      client: createDeviceLinkClient({
        ask,
        // Where a developer's own cloud answers, its pages are too.
        approvalOrigins: () => [...LINK_APPROVAL_ORIGINS, new URL(baseUrl()).origin],
        appVersion: version,
        deviceLabel: deviceLabelForLink(),
        osVersion: `${desktop.platform} ${release()}`,
      }),
      store,
      clock,
    }),
    rememberedCredentials: remembered,
    isStoreLocked: () => store.isLocked() || remembered.isLocked(),
    mintSurface: createSurfaceSessionClient(ask).mint,
    pushLapse(lapse) {
      for (const { contents } of desktop.windows()) {
        (contents as ContractPushes).send(AUTH_IPC.tavrenSessionLapseEvent, lapse);
      }
    },
    onSurfaceToken: (token) => toolStream?.open(token),
    ...(beforeLogout && { beforeLogout }),
    isMissed,
    clock,
  });

  /** Until then, what is stored may still become a sign-in: a start takes it up late, and a locked keychain hides it. */
  let hasSpoken = false;
  runtime.onJwtChange(() => void (hasSpoken = true));
  const isSignedOut = (): boolean =>
    runtime.getCurrentJwt() === null &&
    !runtime.currentSessionLapse()?.retrying &&
    (hasSpoken || ![store, remembered].some(({ filePath }) => existsSync(filePath)));

  runtime.onJwtChange(() => {
    if (isSignedOut()) toolStream?.close();
  });

  const renewForUse = () => Promise.race([runtime.renewForUse(), delay(LONGEST_RENEWAL_MS, undefined, { ref: false })]);
  /** Just after the start nobody has looked yet for the sign-in of the last run. */
  async function findSession(): Promise<void> {
    const jwt = runtime.getCurrentJwt();
    if (jwt !== null && !isOver(jwt)) return;
    if (jwt !== null || runtime.currentSessionLapse() !== null) return renewForUse();
    await Promise.race([runtime.bootstrapSession(), delay(LONGEST_SEARCH_MS, undefined, { ref: false })]);
  }

  const createApi = (standstillMs: number, longestAnswerMs: number, findJwt = renewForUse) =>
    createPlatformApiClient({
      ask: createCloudRequests({ ...connection, standstillMs, longestAnswerMs }),
      getJwt: runtime.getCurrentJwt,
      isSignedOut,
      renewForUse: findJwt,
      doubt: runtime.doubt,
      env,
      log: (line) => console.log(line),
    });
  const api = createApi(PLATFORM_API_TIMEOUT_MS, LONGEST_DOWNLOAD_MS);
  const unfollow = (['focus', 'resume'] as const).map((event) => desktop.on(event, runtime.wake));

  let resumption: unknown;

  return {
    api,
    /** For questions that the assistant has to think about. Somebody asks them, also right after the start. */
    thinkingApi: createApi(LONGEST_THOUGHT_MS, LONGEST_THOUGHT_MS, findSession),
    apiUrl: baseUrl,
    runtime,
    /** For good. An outage is none. */
    isSignedOut,
    /** Who is signed in, also in an outage; null when the token does not tell. */
    person: (): string | null => subjectOf(runtime.getCurrentJwt() ?? store.accessToken() ?? ''),
    findSession,
    /** Before anybody signs in. Without it the assistant gets no answer from this computer. */
    offerTools({ chat, assistant }: OfferedTools): void {
      const stream = (toolStream = createToolStream({ baseUrl, fetch, ask, tools: assistant }));
      chatTools = {
        execute: ({ signal, ...request }) =>
          chat.execute({
            ...request,
            signal: AbortSignal.any([stream.signedIn(), ...(signal ? [signal] : [])]),
          }),
      };
    },
    registerChannels(channels: Channels): void {
      registerAuthIpc(
        channels,
        runtime,
        (jwt) =>
          new TavrenChatClient({
            baseUrl: baseUrl(),
            authToken: jwt,
            streamFetch: fetch,
            ...(chatTools && { executor: chatTools }),
          }),
      );
    },
    /** Takes up the sign-in of the last run, a little later and beside everything else. */
    resumeSoon(): void {
      resumption = clock.setTimer(() => void runtime.bootstrapSession(), RESUME_AFTER_MS);
    },
    /** Also what is under way. */
    async dispose(): Promise<void> {
      clock.clearTimer(resumption);
      unfollow.forEach((end) => end());
      toolStream?.close();
      await runtime.dispose();
      ended.abort();
    },
  };
}
