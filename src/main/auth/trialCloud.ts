/**
 * The sign-in on a computer of its own, for tests: real files, a clock that a test moves, and a cloud that answers as it is
 * told. What it was asked stands in `asked`.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { createFakeDesktop } from '../../runtime/fakeDesktop.ts';
import { createFakeCipher } from '../secrets/fakeCipher.ts';
import type { Clock } from './clock.ts';
import { createCloudSignIn } from './cloudSignIn.ts';

/**
 * Plays one route of the cloud: gives a status with an optional body, or a promise that can only
 * reject, as when the network fails.
 */
export type Say = (body: Record<string, string>, bearer: string) => [status: number, body?: unknown] | Promise<never>;

export const START = Date.UTC(2030, 0, 7, 12);
export const MINUTE = 60_000;
export const OFFLINE: Say = () =>
  Promise.reject(new Error('fetch failed', { cause: new Error('ENOTFOUND for user@x.example') }));

export function createTrialClock() {
  let now = START;
  let timers: { at: number; run: () => void }[] = [];
  // Lets promises and file work that a timer has set off run on for twenty turns of the event
  // loop. Longer chains are not waited for.
  const settle = async () => {
    for (let turns = 0; turns < 20; turns += 1) await turn();
  };
  const clock: Clock = {
    now: () => now,
    setTimer(run, ms) {
      const timer = { at: now + ms, run };
      timers.push(timer);
      return timer;
    },
    // Compares by identity, so the handle must be the very object that `setTimer` returned. An
    // unknown one changes nothing.
    clearTimer: (timer) => void (timers = timers.filter((other) => other !== timer)),
  };
  return {
    clock,
    settle,
    /** How long each timer still has. */
    waiting: () => timers.map(({ at }) => at - now),
    /** Timers stand still, as on a computer that sleeps. */
    sleepThrough(ms: number): void {
      // Clock and timers move together: a timer with five minutes left still has five after an
      // hour of sleep, though the clock reads an hour later.
      now += ms;
      for (const timer of timers) timer.at += ms;
    },
    async pass(ms: number): Promise<void> {
      const end = now + ms;
      for (;;) {
        // Chosen anew each round, because a timer that runs may set or clear others. Those due at
        // the same moment run in the order they were set.
        const due = timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0];
        if (!due) break;
        // The clock stands at the timer's own moment while it runs. One that sets itself again
        // every 3 minutes thus runs at 3, 6 and 9 during a `pass` of 10.
        now = due.at;
        // Taken out before it runs, or the loop would find it due for ever.
        clock.clearTimer(due);
        due.run();
        await settle();
      }
      now = end;
      await settle();
    },
  };
}

export function createTrialSignIn(userData = mkdtempSync(join(tmpdir(), 'sign-in-'))) {
  const time = createTrialClock();
  const asked: string[] = [];
  let issued = 0;
  const jwt = (sub: string, lifetimeMs = 15 * MINUTE) => {
    // The serial makes two tokens differ even when issued to the same user at the same moment.
    // `exp` is in seconds, the clock in milliseconds.
    const claims = { sub, serial: (issued += 1), exp: (time.clock.now() + lifetimeMs) / 1000 };
    return `header.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`;
  };
  // Reads `cloud.approves` at each call, so a test can change who is let in between two answers.
  const tokens = (refreshToken: string) => ({
    data: { access_token: jwt(cloud.approves), refresh_token: refreshToken, token_type: 'Bearer', expires_in: 900 },
  });
  const link = {
    device_code: 'device-secret',
    user_code: 'ABCD',
    match_code: '42',
    verification_uri: 'https://app.tavren.example/link',
    verification_uri_complete: 'https://app.tavren.example/link?code=ABCD',
    expires_in: 600,
    interval: 5,
  };
  type Route = 'login' | 'session' | 'start' | 'poll' | 'refresh';
  /** By the last part of the route. A test puts others in their place. */
  const cloud: Record<Route, Say> & { /** Who lets this computer in from a phone. */ approves: string } = {
    approves: 'ann@x.example',
    login: ({ email, password }) =>
      password === 'right' ? [201, { data: { token: jwt(`${email}`), user: { email: 'Ann@x.example' } } }] : [401],
    session: () => [201, { data: { ok: true, value: { token: 'surface-secret' } } }],
    start: () => [200, { data: link }],
    poll: () => [200, tokens('refresh-1')],
    // Counts on from the token it was sent: `refresh-1` brings `refresh-2`.
    refresh: ({ refresh_token: used = '' }) => [200, tokens(`refresh-${Number(used.split('-')[1]) + 1}`)],
  };

  const cipher = createFakeCipher();
  const fake = createFakeDesktop({ userData });
  // Can be called again on the same folder, as when the application is started anew and finds its
  // files.
  const start = () =>
    createCloudSignIn({
      desktop: {
        ...fake.desktop,
        keychain: { ...fake.desktop.keychain, ...cipher, isEncryptionAvailable: () => cipher.isAvailable },
      },
      version: '1.2.3',
      env: {},
      clock: time.clock,
      async fetch(url, { body, headers }) {
        const route = url.slice(url.lastIndexOf('/') + 1) as Route;
        const sent = JSON.parse(body as string) as Record<string, string>;
        // Noted before the answer, so requests that fail are listed too, a refresh together with
        // the token it used.
        asked.push(sent['refresh_token'] ? `${route} ${sent['refresh_token']}` : route);
        const bearer = new Headers(headers).get('authorization') ?? '';
        const [status, answer] = await cloud[route](sent, bearer);
        return new Response(answer === undefined ? '' : JSON.stringify(answer), { status });
      },
    });
  return { ...time, asked, cipher, cloud, fake, jwt, link, start, tokens, userData };
}
