/** Opening conversations by keyboard in the real window, beside the same letters in bare frames. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { build } from 'esbuild';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { startMailServer, type MailServer } from '../mailServer.ts';
import { fillMaildir, SAMPLE_OWNER } from '../sampleMail.ts';
import { accountOn } from '../sampleMailbox.ts';
import { LAST_LINE, SLOW_STYLES, slowStylesLetter } from '../slowStyles.ts';
import { root } from '../steps.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { conversationMail, designedLetter, lastLinkOf, type ConversationPlan } from './conversationMail.ts';
import { figure, percentile, type Figure } from './figure.ts';
import { showMailbox } from './showMailbox.ts';

/** Two conversations are opened in each. */
const ROUNDS = 25;
/**
 * This many are measured. The list holds twice as many, because each cold opening skips one.
 */
const NEWSLETTERS = 8;
/**
 * Openings before the memory is read for the second time: 50 in the rounds, 8 newsletters and 442
 * others.
 */
const OPENED = 500;
const READING_MS = 1000;
const MB = 1024 * 1024;
const PASSWORD = 'lantern-2207';

/** Beside a conversation that was read, the next one is ready. So every other one is opened cold. */
const COLD_STEP = 2;

/**
 * Numbers run on from one group to the next: 0 to 74, 75 to 90 and 91 to 532. The endless
 * conversation gets 1000, well clear of them.
 */
const plansOf = (count: number, from: number, plan: Omit<ConversationPlan, 'number'>) =>
  Array.from({ length: count }, (_, index) => ({ ...plan, number: from + index }));
const letter = { letterBytes: 20_000, pictures: 8 };
/**
 * A round moves on by three places, two to the cold conversation and one to its neighbour, hence
 * 75 for 25 rounds.
 */
const long = plansOf(ROUNDS * (COLD_STEP + 1), 0, { ...letter, messages: 20 });
const newsletters = plansOf(NEWSLETTERS * COLD_STEP, long.length, {
  letterBytes: 500_000,
  pictures: 200,
  messages: 1,
});
/**
 * 500 - 50 - 8 = 442, one for each opening that is still needed to reach 500.
 */
const others = plansOf(OPENED - ROUNDS * 2 - NEWSLETTERS, long.length + newsletters.length, { ...letter, messages: 1 });
/** The last in the list. */
const [endless] = plansOf(1, OPENED * 2, { ...letter, messages: 300, hasHtmlAnswers: true });
/**
 * The order must match the steps in measure, which finds a plan by its place in the list.
 */
const plans = [...long, ...newsletters, ...others, endless!];

/**
 * The slow letter has to come last. It is delivered on top of the list, which would shift every
 * place that measure counts on, and its reload throws away the script that prepare put into the
 * page.
 */
export async function benchConversations(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const [serverFolder, userData] = ['server', 'profile'].map((name) => mkdtempSync(join(tmpdir(), `tavren-${name}-`)));
  const server = await startMailServer({ folder: serverFolder!, users: { [SAMPLE_OWNER.email]: PASSWORD } });
  const application = await Application.open({ userData: userData! });
  try {
    fillMaildir(server, SAMPLE_OWNER.email.split('@')[0]!, conversationMail(plans));
    await showMailbox(application, accountOn(server, { ...SAMPLE_OWNER, password: PASSWORD }));
    await prepare(application);
    return [...(await measure(application)), await openSlowStyles(application, server)];
  } finally {
    // The application goes first, since it still uses the server and its profile folder.
    await application.quit();
    await server.remove();
    rmSync(userData!, { recursive: true, force: true });
  }
}

async function prepare(application: Application): Promise<void> {
  const { outputFiles } = await build({
    absWorkingDir: root,
    entryPoints: ['tools/bench/conversationPage.ts'],
    bundle: true,
    write: false,
    minify: true,
    format: 'iife',
  });
  // The 0 at the end makes the answer a plain number, whatever the script itself would evaluate
  // to.
  await application.evaluate(`${outputFiles[0]!.text}; 0`);
}

/** Once whoever opened it has begun to read. Answers with the length of each frame until all are open. */
async function expandAll(application: Application): Promise<number[]> {
  await sleep(READING_MS * 3);
  const window = new BenchedWindow(application);
  await window.prepare();
  return window.frames(async () => {
    await application.evaluate(`[...document.querySelectorAll('.reading-head button')]
      .find(({ innerText }) => innerText === 'Expand all').click()`);
    const count = `document.querySelectorAll('.reading-messages > [data-expanded=true]').length`;
    // The wait belongs to the recorded work, and so does the second after it, so that slow frames
    // that come after the last message has opened count too.
    await application.until(`${count} === ${endless!.messages}`);
    await sleep(READING_MS);
  });
}

/**
 * Opens the same letter twice, before and after a reload, and reports the worst frame of both.
 */
async function openSlowStyles(application: Application, server: MailServer): Promise<Figure> {
  await server.deliver(SAMPLE_OWNER.email, slowStylesLetter());
  await application.evaluate(`document.querySelector('[role=listbox]').focus()`);
  await application.press('Home');
  const window = new BenchedWindow(application);
  const open = () =>
    window.frames(async () => {
      await application.openConversation(SLOW_STYLES);
      await application.until(
        `document.querySelector('article iframe')?.contentDocument.body?.innerText.includes('${LAST_LINE}')`,
      );
      // Its answer is made ready meanwhile.
      await application.settled();
    });
  const first = await open();
  // Right after a start, when nothing was made ready
  await application.press('F5');
  // A reload drops the globals of the page. Looking for the list alone could be satisfied by the
  // old page, which has one too.
  await application.until(`!globalThis.mailboxBench && !!document.querySelector('[role=listbox]')`);
  // What was set up in the page went with the reload, so it is needed again before frames are
  // recorded.
  await window.prepare();
  const frames = [...first, ...(await open())];
  return figure('a letter whose styles would take minutes, longest frame', Math.max(...frames) / 1000, 's', 4);
}

async function measure(application: Application): Promise<Figure[]> {
  const window = new BenchedWindow(application);
  // Mirrors the selected place in the list, starting with the first conversation. Nothing but open
  // may move the selection, or the links waited for belong to another letter.
  let at = 0;
  const open = async (steps: number): Promise<number> => {
    for (let step = 0; step < steps; step++) await application.press('j');
    at += steps;
    // Must come before Enter: the clock starts with the time stamp of that key press, which the
    // page has to be listening for.
    await application.evaluate(`conversationBench.watch(${JSON.stringify(lastLinkOf(plans[at]!))})`);
    await application.press('Enter');
    return application.evaluate<number>('conversationBench.opened()');
  };
  // Measures the letter of the conversation that is open at the moment, so it is called after open
  // and before the next step.
  const bare = () => {
    const plan = plans[at]!;
    const args = [designedLetter(plan), lastLinkOf(plan)].map((text) => JSON.stringify(text));
    return application.evaluate<number>(`conversationBench.bare(${args.join()})`);
  };

  await window.atHalfSpeed();
  const [coldMs, bareMs, nextMs]: number[][] = [[], [], []];
  for (let round = 0; round < ROUNDS; round++) {
    // The first conversation is selected already, so round 0 takes no step. Cold ones are at
    // places 0, 3, 6 up to 72, their neighbours at 1, 4, 7 up to 73.
    coldMs!.push(await open(round === 0 ? 0 : COLD_STEP));
    // Time in which the next conversation can be made ready; without it nextMs would measure
    // another cold opening.
    await sleep(READING_MS);
    bareMs!.push(await bare());
    nextMs!.push(await open(1));
  }
  await window.atFullSpeed();
  const heap = async () => (await application.act({ do: 'heap' })) as number;
  // Taken after 50 openings, so what the window needs once for its start is not counted as growth.
  const firstHeapBytes = await heap();

  const [newsletterMs, bareNewsletterMs]: number[][] = [[], []];
  for (let round = 0; round < NEWSLETTERS; round++) {
    // From place 73 two steps lead to 75, the first newsletter; the eighth is at 89.
    newsletterMs!.push(await open(COLD_STEP));
    await sleep(READING_MS);
    bareNewsletterMs!.push(await bare());
  }
  for (const _ of others) await open(1);
  const keptBytes = (await heap()) - firstHeapBytes;
  // The loop above ends at place 531 and the endless conversation is at 533, so two steps remain.
  await open(plans.length - 1 - at);
  const expandingMs = await expandAll(application);

  // Divides one percentile by the other, not pair by pair. With 25 values and a share of 0.95 each
  // is the second largest, so a single outlier on either side does not decide.
  const times = (values: number[], bareValues: number[], share: number) =>
    percentile(values, share) / percentile(bareValues, share);
  return [
    figure('conversation of 20, times its bare letter, 95th percentile', times(coldMs!, bareMs!, 0.95), 'x', 1.5),
    figure('the next conversation in the list', percentile(nextMs!, 0.5), 'ms', 50),
    figure('newsletter of 500 KB, times bare', times(newsletterMs!, bareNewsletterMs!, 0.5), 'x', 1.5),
    figure('memory of 500 opened conversations, above the first 50', keptBytes / MB, 'MB', 50),
    figure('"Expand all" in a conversation of 300, longest frame', Math.max(...expandingMs), 'ms', 50),
  ];
}
