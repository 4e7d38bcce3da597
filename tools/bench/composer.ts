/** Writing and sending in the real window, against a real mail server. */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startMailServer } from '../mailServer.ts';
import { fillMaildir, SAMPLE_OWNER } from '../sampleMail.ts';
import { accountOn } from '../sampleMailbox.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { conversationMail } from './conversationMail.ts';
import { figure, percentile, type Figure } from './figure.ts';
import { showMailbox } from './showMailbox.ts';

/**
 * Also the number of rounds in which letters are answered, so each round has one of its own.
 */
const LETTERS = 20;
const ANSWERED = { messages: 1, letterBytes: 300_000, pictures: 60 };
const READING_MS = 1500;
/**
 * The pace of the typing: 260 letters take at least 23.4 seconds.
 */
const KEY_EVERY_MS = 90;
/** So long that the letter is kept many times, and saved without a pause in the writing. */
const TYPED = 'the boats leave at noon and come back with the tide '.repeat(5);
const FILE_BYTES = 10_000_000;
const REVIEWS = 5;
const SENT = 10;
const REST_MS = 2000;
const PASSWORD = 'lantern-2207';

const BODY = '[aria-label="Message body"]';
const REVIEW = '[aria-label="Review and send"]';

export async function benchComposer(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const [serverFolder, userData, files] = ['server', 'profile', 'files'].map((name) =>
    mkdtempSync(join(tmpdir(), `tavren-${name}-`)),
  );
  // Overwritten with each letter that the server accepts, so it holds the time of the latest one.
  // It is passed on as a function, because a plain number would stay at 0.
  let acceptedAt = 0;
  const server = await startMailServer({
    folder: serverFolder!,
    users: { [SAMPLE_OWNER.email]: PASSWORD },
    acceptOutgoing: () => void (acceptedAt = performance.now()),
  });
  const application = await Application.open({ userData: userData! });
  try {
    const plans = Array.from({ length: LETTERS }, (_, number) => ({ ...ANSWERED, number }));
    // The maildir goes by the part of the address before the @.
    fillMaildir(server, SAMPLE_OWNER.email.split('@')[0]!, conversationMail(plans));
    await showMailbox(application, accountOn(server, { ...SAMPLE_OWNER, password: PASSWORD }));
    const window = new BenchedWindow(application);
    await window.prepare();
    const paths = ['plans.bin', 'pictures.bin'].map((name) => {
      writeFileSync(join(files!, name), randomBytes(FILE_BYTES));
      return join(files!, name);
    });
    // The order is part of the test. The answer stays open for the typing, the files are added to
    // the same letter, send closes it, and the last step starts again from the list.
    return [
      await openNew(window),
      await answer(window),
      await type(window, 'a letter typed in an answer to 300 KB, 95th percentile'),
      ...(await attachAndReview(window, paths)),
      await send(window, () => acceptedAt),
      ...(await answerInARow(window)),
    ];
  } finally {
    // Stops the program before its server and its profile are taken away.
    await application.quit();
    await server.remove();
    for (const folder of [userData!, files!]) rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Waits until the composer is gone, as the next key would otherwise still land in it.
 */
async function closeComposer({ application }: BenchedWindow): Promise<void> {
  await application.press('Escape');
  await application.until(`!document.querySelector('.composer')`);
}

async function openNew(window: BenchedWindow): Promise<Figure> {
  const times: number[] = [];
  for (let round = 0; round < LETTERS; round++) {
    // The time runs from the keydown in the window, so the way of the key to the window is not
    // counted.
    times.push(await window.time('keydown', 'composer', () => window.application.press('c')));
    await sleep(200);
    await closeComposer(window);
  }
  return figure('a new letter until the cursor blinks, 95th percentile', percentile(times, 0.95), 'ms', 100);
}

/** Leaves the last answer open. */
async function answer(window: BenchedWindow): Promise<Figure> {
  const { application } = window;
  const times: number[] = [];
  for (let round = 0; round < LETTERS; round++) {
    // The first mail is chosen already. Later rounds close the answer, bring the focus back to the
    // list and step down one, so that no letter is answered twice.
    if (round > 0) {
      await closeComposer(window);
      await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
      await application.press('j');
    }
    await application.press('Enter');
    // Gives the opened letter the time a reader would, so that its loading does not weigh on the
    // answer.
    await sleep(READING_MS);
    times.push(await window.time('keydown', 'composer', () => application.press('r')));
    await sleep(200);
  }
  return figure('an answer to a letter of 300 KB, 95th percentile', percentile(times, 0.95), 'ms', 100);
}

/**
 * Types wherever the focus is, so the caller must have put it into the body of a letter.
 */
async function type(window: BenchedWindow, name: string): Promise<Figure> {
  const times: number[] = [];
  for (const [at, key] of TYPED.split('').entries()) {
    // The last six characters at most, up to the new one, to tell this key from an earlier same
    // letter. At the s of "the boats" the slice is " boats", and trimmed "boats". A space just
    // typed stays at the end.
    const words = TYPED.slice(Math.max(0, at - 5), at + 1).trimStart();
    const press = () => window.application.press(key === ' ' ? 'Space' : key);
    // Both start together, so keys are 90 ms apart as long as the window keeps up. A slower key
    // holds back the next one, and its whole wait is counted.
    const [waited] = await Promise.all([window.time('keydown', 'words', press, words), sleep(KEY_EVERY_MS)]);
    times.push(waited);
  }
  // Of 260 keys, about 13 may be slower than this figure.
  return figure(name, percentile(times, 0.95), 'ms', 32);
}

/** In the open answer, which stays open. */
async function attachAndReview(window: BenchedWindow, paths: string[]): Promise<Figure[]> {
  const { application } = window;
  await application.act({ do: 'dropFiles', selector: '.composer', paths });
  await application.untilShown('pictures.bin');
  // The drop does not have to leave the focus in the text, and type needs it there.
  await application.evaluate(`document.querySelector('${BODY}').focus()`);
  // Thrown away, so that the stalls of the steps before do not count. What is read at the end
  // covers the typing, the rest and the reviews.
  await application.act({ do: 'longestBlock' });
  const typed = await type(window, 'a letter typed with 20 MB attached, 95th percentile');
  // Frames of a window at rest, as the measure for those recorded during the reviews.
  const idle = await window.frames(() => sleep(REST_MS));
  const times: number[] = [];
  const busy: number[] = [];
  for (let round = 0; round < REVIEWS; round++) {
    // Changes the letter, so that no review meets exactly the one before it.
    await application.press('x');
    // Records frames while the review runs. The time is taken inside, so that starting and ending
    // the recording is not part of it.
    const recorded = await window.frames(async () => {
      const started = performance.now();
      await askToSend(application);
      times.push(performance.now() - started);
    });
    busy.push(...recorded);
    // Says no, so the letter stays open and unsent for the next round.
    await application.act({ do: 'answerDialog', button: 'Cancel' });
    // The review is still busy for a while after the no. It is closed after that, and the next x
    // is pressed once it is gone and the keys reach the letter again.
    await application.until(`!document.querySelector('${REVIEW} [aria-busy=true]')`);
    await application.press('Escape');
    await application.until(`!document.querySelector('${REVIEW}')`);
  }
  const longestMs = (await application.act({ do: 'longestBlock' })) as number;
  // Frames are compared by difference: 40 ms busy against 17 ms idle gives 23 ms.
  return [
    typed,
    figure('20 MB until the confirmation, median', percentile(times, 0.5) / 1000, 's', 1.5),
    figure('frames above idle meanwhile, 99th percentile', percentile(busy, 0.99) - percentile(idle, 0.99), 'ms', 50),
    figure('main process, longest block with 20 MB', longestMs, 'ms', 50),
  ];
}

/** From the review of the open letter to the confirmation, as by keyboard. */
async function askToSend(application: Application): Promise<void> {
  // The Tab counts from the button that has the focus, so the review must have placed it first.
  // Pressed too early, Tab and Enter would hit something else.
  await application.press('Ctrl+Enter');
  await application.untilFocusOn('Back to editing');
  await application.press('Tab', 'Enter');
  await application.untilAsked(/Send/);
}

/** By the clock of this process, in which the server's own end lies. */
async function send(window: BenchedWindow, acceptedAt: () => number): Promise<Figure> {
  const { application } = window;
  // Closes the letter with the 20 MB, which attachAndReview left open.
  await application.press('Escape');
  await application.until(`!document.querySelector('.composer')`);
  // The time in which a letter can be taken back is no work.
  await application.evaluate(`localStorage.setItem('tavren.compose.preferences', '{"undoSendDelayMs":0}')`);
  const times: number[] = [];
  for (let round = 0; round < SENT; round++) {
    await application.press('c');
    await application.until(`!!document.querySelector('.composer :focus')`);
    await application.act({ do: 'type', text: 'bo@quay.example' });
    await application.press('Enter');
    await application.evaluate(`document.querySelector('.composer-subject').focus()`);
    await application.act({ do: 'type', text: `Boats ${round}` });
    await application.evaluate(`document.querySelector('${BODY}').focus()`);
    await application.act({ do: 'type', text: TYPED });
    await askToSend(application);
    // Starts when the dialog is already up, so writing and reviewing the letter stay out of the
    // figure.
    const started = performance.now();
    await application.act({ do: 'answerDialog', button: 'Send' });
    await application.untilShown('Queued for send');
    times.push(acceptedAt() - started);
    // Leaves the notice of the queued letter, so that the next round starts without a composer.
    await application.press('Enter');
    await application.until(`!document.querySelector('.composer')`);
  }
  return figure('from the yes until the mail server has it, median', percentile(times, 0.5) / 1000, 's', 0.5);
}

/** Each while the ones before it count down. */
async function answerInARow(window: BenchedWindow): Promise<Figure[]> {
  const { application } = window;
  // Takes back the delay of 0 that send has set, as here the letters have to count down.
  await application.evaluate(`localStorage.removeItem('tavren.compose.preferences')`);
  await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
  // Back to the top of the list, since the earlier answers have moved down through it.
  await application.press('Home');
  const openings: number[] = [];
  const returns: number[] = [];
  for (let round = 0; round < LETTERS; round++) {
    await sleep(READING_MS);
    const openedMs = await window.time('keydown', 'composer', () => application.press('r'));
    // In the first round no other letter counts down yet, so 19 of the 20 openings are kept.
    if (round > 0) openings.push(openedMs);
    await application.act({ do: 'type', text: 'Yes, at noon' });
    await askToSend(application);
    // Set up before the click, as the mail may be back before a later call could begin to watch.
    await application.evaluate('mailboxBench.watchMail()');
    // Covers the click and the return to the mail. Full speed is back before the next round, so
    // the openings are measured without the brake.
    await window.atHalfSpeed();
    await sleep(READING_MS);
    // The way of the click to its button counts as well.
    const saidYes = performance.timeOrigin + performance.now();
    await application.act({ do: 'answerDialog', button: 'Send' });
    // The window answers with a time on its own clock, which compares with saidYes because that
    // one includes the time origin.
    returns.push((await application.evaluate<number>('mailboxBench.mailIsBack()')) - saidYes);
    await window.atFullSpeed();
    await application.press('j');
  }
  return [
    figure('from the yes until the next mail can be answered, median', percentile(returns, 0.5), 'ms', 50),
    figure('an answer while another letter counts down, 95th percentile', percentile(openings, 0.95), 'ms', 100),
  ];
}
