/** The assistant in the real window, beside a mailbox of 600 conversations: what it shows, and what it costs who only reads. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { BriefItem } from '../../src/connector/connector.ts';
import { startAssistantScene, type AssistantScene } from '../assistantScene.ts';
import { buildApplication } from '../build.ts';
import { CAPABILITIES } from '../cloud/capabilities.ts';
import { fillMaildir, type SampleMessage } from '../sampleMail.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';
import { letter } from './mailboxProfile.ts';
import { LIST } from './starts.ts';

/**
 * Four measurements share one scene and one window and run in a fixed order. Each sets up what the
 * cloud does before it presses a key, and some of that outlasts it: the fault set for the Digest
 * stays until the brief replaces it, and the brief sets it back to 'none' for the two that follow.
 * The numbered letters put into the mailbox at the start tell where the cursor stands when rows
 * are passed. Times come from the watcher in the window, from clocks compared between processes,
 * or from the duration of a whole pass.
 */
const CONVERSATIONS = 600;
const ROWS_PASSED = 500;
const TIMES = 15;
/** Each with the rail and without it, in turn. */
const ROUNDS = 5;
const REST_MS = 3000;
const ITEMS = 40;
const PIECES = 1000;
const PIECE = 'twenty characters.. ';
/** So many come at once, and the next ones a moment later. */
const PIECES_AT_ONCE = 20;
const MINUTE_MS = 60_000;

export async function benchAssistant(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const scene = await startAssistantScene();
  try {
    fillMaildir(scene.server, 'nora', letters());
    await scene.connectMailbox();
    await scene.signIn();
    // The letter with the highest number is the newest.
    await scene.application.untilShown(`Rowing letter ${CONVERSATIONS - 1}`);
    await scene.application.settled();
    const window = new BenchedWindow(scene.application);
    await window.prepare();
    return [
      await openDigest(window, scene),
      await showBrief(window, scene),
      ...(await holdKeyDown(window, scene)),
      await streamReply(window, scene),
    ];
  } finally {
    await scene.close();
  }
}

/**
 * Letters lie a minute apart: number 0 is 600 minutes old and number 599 one minute. In a list
 * with the newest on top, the number falls by one from row to row, which holdKeyDown counts on.
 */
function* letters(): Generator<SampleMessage> {
  const now = Date.now();
  for (let number = 0; number < CONVERSATIONS; number++) {
    const receivedMs = now - (CONVERSATIONS - number) * MINUTE_MS;
    const source = letter(`Rowing letter ${number}`);
    yield { folder: 'INBOX', isRead: true, isStarred: false, isAnswered: false, receivedMs, source };
  }
}

async function openDigest(window: BenchedWindow, { cloud }: AssistantScene): Promise<Figure> {
  const { application } = window;
  cloud.faults[CAPABILITIES] = 'silent';
  const times: number[] = [];
  for (let round = 0; round < TIMES; round++) {
    times.push(await window.time('keydown', 'digest', () => application.press('Ctrl+1')));
    await application.press('Escape');
    await sleep(200);
  }
  return figure('the Digest opened, median', percentile(times, 0.5), 'ms', 50);
}

/**
 * Of 40 items, numbers 0 to 4 need a response, 5 to 24 are for information and 25 to 39 belong to
 * the schedule. The title ends with the round, by which cardsPainted tells new cards from those of
 * the round before.
 */
const item = (number: number, round: number): BriefItem => ({
  id: `item-${number}`,
  section: number < 5 ? 'needs_response' : number < 25 ? 'fyi' : 'todays_schedule',
  title: `Say who meets the crane inspector ${number} in week ${round}`,
  why: 'He comes tomorrow at ten and wants the load certificates from 2019 on.',
  snippet: 'Do you know who has them since the move?',
  sender: 'Mateusz Wrona',
  confidence: 'medium',
  threadId: `thread-${number}`,
});

/** On the clock that all processes share. Until then the brief of the round before is shown. */
const cardsPainted = (round: number) => `new Promise((done) => {
  const isNew = ({ innerText }) => innerText.endsWith(' in week ${round}');
  const look = () => {
    if ([...document.querySelectorAll('.brief-card > h4')].filter(isNew).length < ${ITEMS}) return requestAnimationFrame(look);
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => done(performance.timeOrigin + performance.now());
    port2.postMessage(0);
  };
  requestAnimationFrame(look);
})`;

/**
 * The start is noted in this process when the answer is made, the end in the window when the cards
 * are painted. Both add performance.timeOrigin to performance.now(), and so can be subtracted from
 * each other.
 */
async function showBrief({ application }: BenchedWindow, { cloud }: AssistantScene): Promise<Figure> {
  let answeredAt = 0;
  // Declared outside the loop because the answering function reads it too: it must put the current
  // round into the titles, or cardsPainted would wait in vain.
  let round = 0;
  cloud.faults[CAPABILITIES] = { slowMs: 500 };
  cloud.capabilities.says['brief/generate'] = () => {
    answeredAt = performance.timeOrigin + performance.now();
    return { items: Array.from({ length: ITEMS }, (_, number) => item(number, round)) };
  };
  const times: number[] = [];
  for (; round < TIMES; round++) {
    await application.press('Ctrl+1');
    const paintedAt = await application.evaluate<number>(cardsPainted(round));
    times.push(paintedAt - answeredAt);
    await application.press('Escape');
    await sleep(200);
  }
  cloud.faults[CAPABILITIES] = 'none';
  return figure(`a brief of ${ITEMS} items, from its answer to the cards, median`, percentile(times, 0.5), 'ms', 50);
}

/**
 * The focus stays on the list, and the row under the cursor is named by aria-activedescendant.
 * While there is no such row this gives undefined, so whoever uses it needs the question mark
 * before includes.
 */
const AT_CURSOR = `document.getElementById(document.activeElement.getAttribute('aria-activedescendant'))?.innerText`;

async function holdKeyDown({ application }: BenchedWindow, { cloud }: AssistantScene): Promise<Figure[]> {
  // Starts at the top and passes 500 rows. From letter 599 that leads to letter 99, and the time
  // runs until the cursor stands there, not just until the keys are sent.
  const pass = async () => {
    await application.evaluate(`document.querySelector('${LIST}').focus()`);
    await application.press('Home');
    await sleep(REST_MS);
    // Counted after the rest, so requests that the jump to the top sets off in that time are left
    // out.
    const before = cloud.requests.length;
    const tookMs = await timed(async () => {
      for (let row = 0; row < ROWS_PASSED; row++) await application.press('j');
      await application.until(`${AT_CURSOR}?.includes('Rowing letter ${CONVERSATIONS - 1 - ROWS_PASSED}')`);
    });
    return { tookMs, requests: cloud.requests.length - before };
  };
  const ratios: number[] = [];
  let requests = 0;
  // The first one warms up.
  await pass();
  // Both passes of a ratio follow each other directly, so a machine that slows down over the run
  // affects them alike. The second Ctrl+J closes the assistant again, which the next round and
  // streamReply both expect.
  for (let round = 0; round < ROUNDS; round++) {
    const without = await pass();
    await application.press('Ctrl+J');
    const beside = await pass();
    await application.press('Ctrl+J');
    // A pass of 11 s beside the assistant and one of 10 s without it give 1.1, which is just the
    // bound.
    ratios.push(beside.tookMs / without.tookMs);
    requests += beside.requests;
  }
  return [
    figure('j through 500 rows beside the assistant, times without it', percentile(ratios, 0.5), 'x', 1.1),
    figure('what the cloud is asked meanwhile', requests, 'requests', 0),
  ];
}

async function streamReply(window: BenchedWindow, { cloud }: AssistantScene): Promise<Figure> {
  const { application } = window;
  // A pause follows pieces 0, 20, 40 and so on up to 980, 50 pauses in all. The nested lists are
  // flattened below into one sequence of texts and pauses.
  const pieces = Array.from({ length: PIECES }, (_, number) => [
    PIECE,
    ...(number % PIECES_AT_ONCE === 0 ? [{ pauseMs: 1 }] : []),
  ]);
  // The reply is queued before the question is sent. Its last piece differs from the others and
  // marks the end of the stream on the screen.
  cloud.chat.turns.push([...pieces.flat(), 'That is all.']);
  await application.press('Ctrl+J');
  await application.type('Tell me everything');
  // Recorded with the assistant open and the question typed, so that the difference to the busy
  // frames comes from the reply and not from the open panel.
  const idle = await window.frames(() => sleep(REST_MS));
  const busy = await window.frames(async () => {
    await application.press('Enter');
    await application.untilShown('That is all.');
  });
  // With 17 ms at rest and 30 ms during the reply, this is 13 ms.
  const aboveIdle = percentile(busy, 0.99) - percentile(idle, 0.99);
  return figure('a reply in 1,000 pieces, frames above idle, 99th percentile', aboveIdle, 'ms', 16);
}
