/** Mailboxes in the Tavren cloud: their mail shows as soon as the cloud has answered, and one that never does keeps nobody else's. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startProviders, type Providers } from '../providers/providers.ts';
import { fillGoogleMailbox, generateMessages } from '../sampleMail.ts';
import { startScreen } from '../screen.ts';
import { figure, percentile, type Figure } from './figure.ts';
import { withPassword } from './signIn.ts';
import { buildHost, paintApplication, ROWS_PAINTED } from './starts.ts';

/**
 * The loops count from 0 up to and including this, which makes ten rounds. The first is dropped by
 * the median, and nine remain.
 */
const ROUNDS = 9;
const MESSAGES = 1000;
/** So that the window waits for the answer, and not the answer for the window. */
const CLOUD_DELAY_MS = 200;
const LIST = 'GET /api/v1/messages';
/**
 * Text that is run inside the window, not here. It gives a promise, which the callers chain or
 * await.
 */
const IN_CLOUD = `tavren.settings.set({ ingestionAutoPopulate: true, engineOAuthRail: false })`;
const SIGN_IN = `tavren.auth.login('ann@tavren.example', 'correct horse', true)`;

interface Bench {
  host: string;
  providers: Providers;
  folder: string;
}

export async function benchCloudMailbox(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const providers = await startProviders();
  const folder = mkdtempSync(join(tmpdir(), 'tavren-cloud-mailbox-'));
  const screen = await startScreen();
  // Set before the first application opens, because the options are handed to each one as it
  // starts.
  providers.forkOptions.env!['DISPLAY'] = screen.display;
  try {
    for (const user of ['alice', 'carol'])
      fillGoogleMailbox(providers.google.mail.mailbox(user), generateMessages(MESSAGES));
    // Alice's mailbox stays out of the cloud, while carol's is reached through ann's cloud
    // account.
    await providers.cloud.mailboxes.link('ann@tavren.example', 'google', 'carol@gmail.com');
    const bench = { host, providers, folder };
    // The order counts: the second benchmark leaves the list of messages silent, and the first
    // needs it answered.
    return [
      figure('cloud: first page painted after the answer, median', await benchFirstPage(bench), 'ms', 50),
      figure('cloud: start beside a silent mailbox, times one without', await benchSilentMailbox(bench), 'x', 1.1),
    ];
  } finally {
    screen.stop();
    await providers.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The first of each is the cold one. */
const median = (times: number[]) => percentile(times.slice(1), 0.5);

async function benchFirstPage({ host, providers, folder }: Bench): Promise<number> {
  const { behaviour, faults } = providers.cloud;
  const among = providers.forkOptions;
  let answeredAt = 0;
  const answer = (body: unknown) => {
    // Keeps the first answer and ignores later ones, as 0 means none yet. The time origin is added
    // because the rows are timed in another process, and bare performance.now() values start at
    // different moments.
    answeredAt ||= performance.timeOrigin + performance.now();
    return body;
  };
  faults[LIST] = { says: answer };
  behaviour.delayMs = CLOUD_DELAY_MS;
  const times: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    // A new profile each round, so that no mail kept from an earlier round can be painted.
    const userData = join(folder, `first-${round}`);
    const application = await Application.open({ userData, isVisible: true, among }, host);
    try {
      await application.ready();
      await application.settled();
      // Forgets lists that were answered while the program started, since the round begins with
      // the sign-in.
      answeredAt = 0;
      // The watch for rows begins before the sign-in, so the first paint cannot slip by. The comma
      // leaves the promise of the sign-in as the result, and rowsSeen is read afterwards.
      await application.evaluate(`globalThis.rowsSeen = ${ROWS_PAINTED}, ${IN_CLOUD}.then(() => ${SIGN_IN})`);
      times.push((await application.until<number>('rowsSeen')) - answeredAt);
    } finally {
      await application.quit();
    }
  }
  // Puts the cloud back as it was, because the next benchmark uses the same one.
  behaviour.delayMs = 0;
  faults[LIST] = 'none';
  return median(times);
}

/**
 * Compares starts of two profiles with the same stored mail, of which one also has a cloud mailbox
 * that never answers.
 */
async function benchSilentMailbox({ host, providers, folder }: Bench): Promise<number> {
  const [alone, beside] = [join(folder, 'alone'), join(folder, 'beside')];
  const among = providers.forkOptions;
  const first = await Application.open({ userData: alone, among }, host);
  await first.ready();
  await first.evaluate(`${SIGN_IN}.then(() => tavren.accounts.add(${JSON.stringify(withPassword())}))`);
  await first.until(ROWS_PAINTED);
  await first.settled();
  // Closed before the copy, so that the files of the profile are no longer being written.
  await first.quit();

  cpSync(alone, beside, { recursive: true });
  const second = await Application.open({ userData: beside, among }, host);
  await second.ready();
  // Switched on in the copy alone, which is the one difference between the two profiles.
  await second.evaluate(IN_CLOUD);
  await second.untilShown('carol@gmail.com');
  await second.quit();

  // Silent only after both profiles are prepared.
  providers.cloud.faults[LIST] = 'silent';
  const [without, silent]: [number[], number[]] = [[], []];
  for (let round = 0; round <= ROUNDS; round++) {
    // The two kinds take turns, so a machine that slows down during the run weighs on both alike.
    without.push(await paintApplication({ userData: alone, among }, host, ROWS_PAINTED));
    silent.push(await paintApplication({ userData: beside, among }, host, ROWS_PAINTED));
  }
  // A ratio: 1.1 means that the silent mailbox makes the start a tenth slower.
  return median(silent) / median(without);
}
