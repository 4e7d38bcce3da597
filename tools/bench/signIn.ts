/** What a sign-in costs: nothing at the start, whatever the cloud does, and no more than a password for a new mailbox. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AccountConfig } from '../../src/engine/accounts.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startProviders, type Providers } from '../providers/providers.ts';
import { fillGoogleMailbox, generateMessages } from '../sampleMail.ts';
import { startScreen } from '../screen.ts';
import { figure, percentile, type Figure } from './figure.ts';
import { buildHost, paintApplication, ROWS_PAINTED } from './starts.ts';

const ROUNDS = 7;
const MESSAGES = 2000;

/**
 * Both benchmarks share one host, one screen and one set of providers. `benchSilentCloud` has to
 * come last, because it silences the cloud and does not bring it back.
 */
export async function benchSignIn(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const providers = await startProviders();
  const folder = mkdtempSync(join(tmpdir(), 'tavren-sign-in-'));
  const screen = await startScreen();
  // Both benchmarks hand `forkOptions` to the applications they open, so the screen has to be
  // entered here before the first one starts.
  providers.forkOptions.env!['DISPLAY'] = screen.display;
  try {
    fillGoogleMailbox(providers.google.mail.mailbox('alice'), generateMessages(MESSAGES));
    const bench = { host, providers, folder };
    return [
      figure('sign-in: first rows, times those of a password mailbox', await benchNewMailbox(bench), 'x', 1.5),
      figure('sign-in: start with a silent cloud, times one without account', await benchSilentCloud(bench), 'x', 1.2),
    ];
  } finally {
    screen.stop();
    await providers.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

interface Bench {
  host: string;
  providers: Providers;
  folder: string;
}

/** The first of each is the cold one. */
const median = (times: number[]) => percentile(times.slice(1), 0.5);

/**
 * Names the same mailbox, 'alice', that the sign-in opens, so both ways of adding it fetch the
 * same 2,000 messages.
 */
export const withPassword = (): AccountConfig => {
  const login = { username: 'alice', password: 'pw1' };
  return {
    account_id: 'acc:alice@gmail.com',
    email: 'alice@gmail.com',
    display_name: null,
    imap: { ...login, host: 'imap.gmail.com', port: 993, security: 'tls' },
    smtp: { ...login, host: 'smtp.gmail.com', port: 465, security: 'tls' },
  };
};

async function benchNewMailbox({ host, providers, folder }: Bench): Promise<number> {
  const { identity } = providers.google;
  /** From when the mailbox may be opened until its first rows are painted. */
  const open = async (name: string, add: string, begunAt: () => number) => {
    const userData = join(folder, name);
    const application = await Application.open({ userData, isVisible: true, among: providers.forkOptions }, host);
    try {
      await application.ready();
      await application.settled();
      // Time since the epoch rather than since this process began, so that it can be set against
      // times taken in the page.
      const before = performance.timeOrigin + performance.now();
      // The watch for the first row starts before the mailbox is added, so it cannot come too
      // late. The comma makes the success of adding the result, while the promise of the time
      // stays in `rowsSeen` for later.
      const isAdded = await application.evaluate(`globalThis.rowsSeen = ${ROWS_PAINTED}, ${add}.then(({ ok }) => ok)`);
      if (!isAdded) throw new Error('the mailbox could not be added');
      // `begunAt` is called only after the rows are there, because a sign-in gets its moment of
      // consent on the way. A password mailbox answers 0 and falls back to `before`. With `before`
      // at 1,000, consent at 4,000 and rows at 5,300, a sign-in counts 1,300.
      return (await application.until<number>('rowsSeen')) - (begunAt() || before);
    } finally {
      await application.quit();
      rmSync(userData, { recursive: true, force: true });
    }
  };
  const [passwords, signIns]: [number[], number[]] = [[], []];
  // Runs eight times for seven that count, since `median` drops the first. Each round has a
  // profile of its own, so the mailbox is new each time.
  for (let round = 0; round <= ROUNDS; round++) {
    passwords.push(await open(`password-${round}`, `tavren.accounts.add(${JSON.stringify(withPassword())})`, () => 0));
    const signIn = `tavren.accounts.connectStandalone({ provider: 'google', email: 'alice@gmail.com' })`;
    signIns.push(await open(`sign-in-${round}`, signIn, () => identity.saidYesAtMs));
  }
  return median(signIns) / median(passwords);
}

async function benchSilentCloud({ host, providers, folder }: Bench): Promise<number> {
  const [signedOut, signedIn] = [join(folder, 'signed-out'), join(folder, 'signed-in')];
  const among = providers.forkOptions;
  const first = await Application.open({ userData: signedOut, among }, host);
  await first.ready();
  await first.evaluate(`tavren.accounts.add(${JSON.stringify(withPassword())})`);
  // Waits until mail is on the screen, so the profile that is copied next already has rows to show
  // at its start.
  await first.until(ROWS_PAINTED);
  await first.settled();
  await first.quit();

  // Copied only after the application has quit and no longer writes to it. Both profiles then hold
  // the same mail and differ by the cloud login that follows.
  cpSync(signedOut, signedIn, { recursive: true });
  const second = await Application.open({ userData: signedIn, among }, host);
  await second.ready();
  const { ok } = await second.evaluate<{ ok: boolean }>(
    `tavren.auth.login('ann@tavren.example', 'correct horse', true)`,
  );
  if (!ok) throw new Error('nobody could sign in to the cloud');
  await second.quit();

  // Set only now, because the login above needs an answer from the cloud.
  providers.cloud.behaviour.conduct = 'silent';
  const [without, silent]: [number[], number[]] = [[], []];
  for (let round = 0; round <= ROUNDS; round++) {
    // Neither start adds anything: both paint rows from the store, so what is left between them is
    // the cost of being signed in while the cloud is silent.
    without.push(await paintApplication({ userData: signedOut, among }, host, ROWS_PAINTED));
    silent.push(await paintApplication({ userData: signedIn, among }, host, ROWS_PAINTED));
  }
  return median(silent) / median(without);
}
