/** What the program adds to the way of a large letter through the cloud. */
import { fork, type ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startProviders, type Providers } from '../providers/providers.ts';
import { CLOUD_ORIGIN } from '../providers/identityProvider.ts';
import { buildHost } from './starts.ts';
import { figure, percentile, type Figure } from './figure.ts';

/**
 * An odd number, so the median is the time of one real round.
 */
const ROUNDS = 7;
/**
 * Two such files are attached, which makes the 20 MB of the figure.
 */
const FILE_BYTES = 10_000_000;
const PERSON = 'ann@tavren.example';

export async function benchCloudSending(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const providers = await startProviders();
  const folder = mkdtempSync(join(tmpdir(), 'tavren-cloud-sending-'));
  const { cloud, forkOptions } = providers;
  // The id is needed for the letter below, which names its account as platform: followed by it.
  const { id } = await cloud.mailboxes.link(PERSON, 'google', 'alice@gmail.com');
  const application = await Application.open({ userData: join(folder, 'profile'), among: forkOptions }, host);
  try {
    await application.ready();
    await application.evaluate(`tavren.settings.set({ ingestionAutoPopulate: true })`);
    await application.evaluate(`tavren.auth.login('${PERSON}', 'correct horse')`);
    await application.settled();
    const paths = ['plans.bin', 'pictures.bin'].map((name) => join(folder, name));
    // Random bytes do not compress, so nothing on the way can make the upload smaller.
    for (const path of paths) writeFileSync(path, randomBytes(FILE_BYTES));
    // Staged once, and each letter refers to the same two files. The figures therefore leave out
    // the time of taking them in.
    const attachments = await stage(application, paths);
    const letter = {
      accountId: `platform:${id}`,
      to: ['bo@two.example'],
      subject: 'Boats',
      html: '<p>Boats</p>',
      attachments,
    };

    // The cold ones count for nothing.
    await send(application, letter, 'first');
    // Must come after a first letter was sent, since the body for the bare uploads is taken from
    // what the cloud received.
    const bareUploads = await startBareUploads(providers, join(folder, 'letter.json'));
    await uploadBare(bareUploads);
    const [times, bare, blocks]: number[][] = [[], [], []];
    for (let round = 0; round < ROUNDS; round++) {
      // The answer is thrown away here and kept after the send, so that the stall belongs to this
      // letter and not to the work before it.
      await application.act({ do: 'longestBlock' });
      times!.push(await send(application, letter, `letter-${round}`));
      blocks!.push((await application.act({ do: 'longestBlock' })) as number);
      // Directly after each letter, so that both kinds of upload meet the machine in the same
      // state.
      bare!.push(await uploadBare(bareUploads));
    }
    // Closes the channel to the child process, which would otherwise keep both processes alive.
    bareUploads.disconnect();
    // The median of each of the three lists. The cast tells the compiler that map kept their
    // number.
    const [own, least, longestMs] = [times!, bare!, blocks!].map((all) => percentile(all, 0.5)) as [
      number,
      number,
      number,
    ];
    // Both medians are in milliseconds, so the first figure is a plain ratio: 1,300 against 1,000
    // gives 1.3.
    return [
      figure('20 MB through the cloud, times the two bare uploads', own / least, 'x', 1.5),
      figure('main process, longest block meanwhile, median', longestMs, 'ms', 50),
    ];
  } finally {
    // The program goes first, while its cloud still answers, and the folder last, when nobody uses
    // it any more.
    await application.quit();
    await providers.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** As a composer takes in files that are dropped on it. */
async function stage(application: Application, paths: string[]): Promise<object[]> {
  // The files are dropped once the focus is inside the composer, which shows that it is open.
  await application.press('c');
  await application.until(`!!document.querySelector('.composer :focus')`);
  await application.act({ do: 'dropFiles', selector: '.composer', paths });
  await application.untilShown('pictures.bin');
  // The name can be on the screen before the draft is kept, and the draft is read next.
  await application.settled();
  const { drafts } = await application.evaluate<{ drafts: { attachments: { name: string; sha256: string }[] }[] }>(
    'tavren.compose.keptDrafts()',
  );
  // Hands over a reference by hash in the place of the bytes, so the letter stays a short text
  // when it is written into the script in send.
  return drafts[0]!.attachments.map(({ name, sha256 }) => ({
    filename: name,
    base64: `tavren-staged-file:${sha256}`,
  }));
}

/** From the click of the user until the cloud has taken the letter. */
async function send(application: Application, letter: object, operationId: string): Promise<number> {
  // Not awaited yet, because the script waits for the dialog that is answered further down.
  // Awaiting it here would never end.
  const accepted = application.evaluate<number>(`(async () => {
    const send = ${JSON.stringify(letter)};
    const operationId = '${operationId}';
    const yes = await tavren.confirmIntent({ source: 'composer', rail: 'platform', operationId, send });
    const answer = await tavren.live.platformSend({ ...send, operationId, intentToken: yes.token });
    return answer.ok ? performance.timeOrigin + performance.now() : Promise.reject(new Error(answer.reason));
  })()`);
  // The subject of the letter in the dialog shows that it is this question that is open.
  await application.untilAsked(/Boats/);
  // Taken after the dialog is up, so preparing the question is not counted. The end is taken in
  // the window, and the time origin puts both on one clock.
  const clickedMs = performance.timeOrigin + performance.now();
  await application.act({ do: 'answerDialog', button: 'Send' });
  // Throws if the cloud refused the letter, so a failed send never becomes a time.
  return (await accepted) - clickedMs;
}

/** Of the letter that the cloud got last. */
async function startBareUploads({ cloud, forkOptions }: Providers, file: string): Promise<ChildProcess> {
  // Takes the newest request that was answered with 428, and fails if there is none. The body goes
  // through a file because the child process reads it by path.
  writeFileSync(file, cloud.asked('POST /api/v1/messages').findLast(({ status }) => status === 428)!.body);
  const program = fork(join(import.meta.dirname, 'bareUploads.ts'), [CLOUD_ORIGIN, file], forkOptions);
  // The first message says that the child is ready. Left unread, it would be taken for the result
  // of the first upload.
  await once(program, 'message');
  return program;
}

async function uploadBare(program: ChildProcess): Promise<number> {
  // Listens before it asks, so the answer cannot come too early. The event gives its arguments as
  // a list, and the time is the first of them.
  const answer = once(program, 'message') as Promise<[number]>;
  program.send('upload');
  return (await answer)[0];
}
