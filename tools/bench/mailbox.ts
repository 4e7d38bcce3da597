/** The mailbox by keyboard and mouse in the real window, with 100,000 conversations in three mailboxes. */
import { setTimeout as sleep } from 'node:timers/promises';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { enginePid } from '../processes.ts';
import { until } from '../until.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, timed, type Figure } from './figure.ts';
import { createMailboxProfile, letter, ON_SERVER, type MailboxProfile } from './mailboxProfile.ts';
import { buildHost, LIST, ROWS_PAINTED, startTimes } from './starts.ts';

const FOLDERS_OPENED = 40;
const ROWS_PASSED = 500;
/** A key that is held down repeats about so often. */
const KEY_REPEAT_MS = 33;
const REST_MS = 3000;
const TIMES = 15;
const NEW_MESSAGES = 1000;
const DELIVERED_AT_ONCE = 16;
/** Until then, whoever types may type on. */
const SEARCH_WAIT_MS = 250;

/**
 * Builds the application and the profile first, then times the starts, and only then opens the one
 * session in which the other measurements run. The nested finally blocks undo this in reverse, so
 * the application quits before its profile directory is removed, also when a measurement throws.
 */
export async function benchMailbox(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const host = await buildHost();
  const profile = await createMailboxProfile(host);
  try {
    const starts = await startTimes(profile.userData, host, ROWS_PAINTED);
    const application = await Application.open({ userData: profile.userData }, host);
    try {
      return [
        figure('start until the inbox is painted, times a bare window', starts, 'x', 2),
        ...(await measure(application, profile)),
      ];
    } finally {
      await application.quit();
    }
  } finally {
    await profile.remove();
  }
}

/**
 * The array is evaluated in order, each await ending before the next begins, and later steps build
 * on earlier ones. archiveOne leaves open the inbox in which showNewMail looks. It also takes up
 * to 15 of the 10,000 conversations, which alone would be too few for archiveMany. The 15 letters
 * of showNewMail and the 1,000 of receiveMail bring the inbox to about 11,000. restartEngine comes
 * last because it kills the engine that the others need.
 */
async function measure(application: Application, profile: MailboxProfile): Promise<Figure[]> {
  await application.ready();
  await application.until(`document.querySelector('${LIST} [role=option]') !== null`);
  const window = new MailboxWindow(application);
  await window.prepare();
  await application.settled();
  return [
    await openFolders(window),
    await holdKeyDown(window),
    await goToEnd(window, profile),
    ...(await useCommandBar(window)),
    await search(window, profile),
    await archiveOne(window, profile),
    await showNewMail(window, profile),
    await receiveMail(window, profile),
    ...(await archiveMany(window, profile)),
    await restartEngine(profile),
  ];
}

class MailboxWindow extends BenchedWindow {
  /** A folder of all mailboxes together, or of the one that is named. */
  async clickFolder(name: string, mailbox?: string): Promise<void> {
    // Becomes an array literal in the page script, such as ["Harbour Line","Inbox"], with any
    // quotes in a name escaped.
    const path = JSON.stringify(mailbox === undefined ? [name] : [mailbox, name]);
    // Walks the path through the buttons in document order: each name is looked for after the
    // button found for the one before, so the Inbox found is the first below its mailbox. With
    // ["Harbour Line","Inbox"] and the mailbox at 5, the search for Inbox starts at 6. The mailbox
    // has to be listed already, which openInboxOf sees to. The mark is taken off the earlier
    // button first, so that the selector of the click fits one button only.
    await this.application.until(`(() => {
      const buttons = [...document.querySelectorAll('nav[aria-label="Mailboxes"] button')];
      const names = buttons.map((button) => button.innerText.split('\\n')[0].trim());
      const at = ${path}.reduce((before, name) => names.indexOf(name, before + 1), -1);
      document.querySelector('[data-bench]')?.removeAttribute('data-bench');
      buttons[at]?.setAttribute('data-bench', '');
      return !!buttons[at];
    })()`);
    await this.application.act({ do: 'click', selector: '[data-bench]' });
  }

  async goToList(): Promise<void> {
    // Keys go to the focused element, so the list needs the focus before Home and before whatever
    // the caller presses next.
    await this.application.evaluate(`document.querySelector('${LIST}').focus()`);
    await this.application.press('Home');
  }

  /** Opens the inbox of one mailbox, whose folders a click on its name shows. */
  async openInboxOf(mailbox: string): Promise<void> {
    // Page source that is used twice: to find out whether a click is needed at all, and then to
    // wait until the folders are there for clickFolder to find. The text of the button may go on
    // after the name, hence startsWith.
    const isOpen = `[...document.querySelectorAll('nav[aria-label="Mailboxes"] [aria-expanded=true]')]
      .some((button) => button.innerText.startsWith(${JSON.stringify(mailbox)}))`;
    if (!(await this.application.evaluate(isOpen))) await this.clickFolder(mailbox);
    await this.application.until(isOpen);
    await this.clickFolder('Inbox', mailbox);
    await this.application.settled();
    await this.goToList();
  }
}

async function openFolders(window: MailboxWindow): Promise<Figure> {
  const times: number[] = [];
  for (let opened = 0; opened < FOLDERS_OPENED; opened++) {
    // Two folders in a row must differ, also from Trash back to Sent, because the 'list' effect
    // holds only when the first row has another label than before the click. Forty rounds open
    // each of the four folders ten times.
    const name = ['Sent', 'Archive', 'Inbox', 'Trash'][opened % 4]!;
    times.push(await window.time('click', 'list', () => window.clickFolder(name)));
    await sleep(200);
  }
  return figure('a folder opened, 95th percentile', percentile(times, 0.95), 'ms', 50);
}

async function holdKeyDown(window: MailboxWindow): Promise<Figure> {
  const { application } = window;
  await window.clickFolder('Inbox');
  await application.settled();
  await window.goToList();
  // The same window at rest gives the baseline. It has to be taken after the list has settled, or
  // work left over from opening the folder would count as idle.
  const idle = await window.frames(() => sleep(REST_MS));
  const busy = await window.frames(async () => {
    for (let row = 0; row < ROWS_PASSED; row++) {
      // A step lasts as long as the slower of the two, so presses never overlap and come no faster
      // than a held key repeats. 500 rows take at least 16.5 seconds.
      await Promise.all([application.press('j'), sleep(KEY_REPEAT_MS)]);
    }
  });
  // Takes out the frame interval that the display has anyway: 25 ms when busy and 17 ms when idle
  // give 8 ms.
  const aboveIdle = percentile(busy, 0.99) - percentile(idle, 0.99);
  return figure('j held down through 500 rows, frames above idle, 99th percentile', aboveIdle, 'ms', 16);
}

/** Each time from the top, as after a start. */
async function goToEnd(window: MailboxWindow, { store }: MailboxProfile): Promise<Figure> {
  const { application } = window;
  await window.openInboxOf('Harbour Line');
  // A page of one at the last offset, so 45,000 conversations are asked for number 44,999, counted
  // from 0. The 'conversation' effect then looks for a row whose id ends with the thread id that
  // comes back.
  const request = { accountId: store.accountId, folder: 'inbox', limit: 1, offset: store.inboxTotal - 1 };
  const oldestId = await application.evaluate<string>(
    `tavren.live.listThreads(${JSON.stringify(request)}).then(([{ thread_id }]) => thread_id)`,
  );
  const times: number[] = [];
  for (let round = 0; round < TIMES; round++) {
    times.push(await window.time('keydown', 'conversation', () => application.press('End'), oldestId));
    await application.press('Home');
    // The way back to the top is not timed, but it must be finished before the next round, or the
    // row waited for might still be there.
    await application.settled();
  }
  return figure('End in an inbox of 45,000 until the oldest one shows, median', percentile(times, 0.5) / 1000, 's', 1);
}

async function useCommandBar(window: MailboxWindow): Promise<Figure[]> {
  const { application } = window;
  const [openedMs, typedMs]: number[][] = [[], []];
  for (let round = 0; round < TIMES; round++) {
    openedMs!.push(await window.time('keydown', 'commandBar', () => application.press('Ctrl+K')));
    const word = 'meeting';
    for (let length = 1; length <= word.length; length++) {
      const type = () => application.press(word[length - 1]!);
      // Each letter is a sample of its own, and it counts once the field holds exactly the letters
      // so far: "m", then "me", up to "meeting". Fifteen rounds of seven letters give 105 samples.
      typedMs!.push(await window.time('keydown', 'letter', type, word.slice(0, length)));
    }
    await application.press('Escape');
    // A bar that is missing from the document and one that is not displayed both count as closed:
    // ?? turns the undefined of a missing element into the null that offsetParent has for a hidden
    // one. The next Ctrl+K must not find the bar still open.
    await application.until(`(document.querySelector('[aria-label="Command bar"]')?.offsetParent ?? null) === null`);
    await sleep(200);
  }
  return [
    figure('the command bar opened, median', percentile(openedMs!, 0.5), 'ms', 50),
    figure('a letter typed in the command bar, median', percentile(typedMs!, 0.5), 'ms', 32),
  ];
}

async function search(window: MailboxWindow, { store }: MailboxProfile): Promise<Figure> {
  const { application } = window;
  await window.clickFolder('Inbox');
  const times: number[] = [];
  for (let round = 0; round < TIMES; round++) {
    // Each round searches for the same word, and the 'list' effect needs a first row that differs
    // from the one before. The whole inbox therefore has to be back before the next search.
    await application.settled();
    await application.evaluate(`document.querySelector('[aria-label="Search mail in this view"]').focus()`);
    const type = () => application.act({ do: 'type', text: store.rareWord });
    // The clock starts at the input event, so the fixed wait before the search is part of what was
    // measured: 290 ms become 40.
    times.push((await window.time('input', 'list', type)) - SEARCH_WAIT_MS);
    await application.type('');
    await application.press('Delete');
  }
  return figure('a search after its wait, median', percentile(times, 0.5), 'ms', 60);
}

async function archiveOne(window: MailboxWindow, profile: MailboxProfile): Promise<Figure> {
  await window.openInboxOf(profile.changeable.name);
  const times: number[] = [];
  for (let round = 0; round < TIMES; round++) {
    // The 'row' effect notes the id of the row under the cursor before e is pressed, so there has
    // to be such a row in each round.
    await window.application.press('j');
    times.push(await window.time('keydown', 'row', () => window.application.press('e')));
    await sleep(200);
  }
  return figure('e until the row is gone, median', percentile(times, 0.5), 'ms', 32);
}

async function showNewMail(window: MailboxWindow, { server, changeable }: MailboxProfile): Promise<Figure> {
  const { application } = window;
  await window.goToList();
  const times: number[] = [];
  for (let round = 0; round < TIMES; round++) {
    // A new subject for each round, as an old one would be found in the list at once. "Good
    // morning 1" is also contained in "Good morning 10", which does not matter because the rounds
    // count upwards.
    const subject = `Good morning ${round}`;
    times.push(
      await timed(async () => {
        await server.deliver(changeable.email, letter(subject));
        await application.until(`document.querySelector('${LIST}').innerText.includes('${subject}')`);
      }),
    );
  }
  return figure('new mail until the open list shows it, median', percentile(times, 0.5) / 1000, 's', 2);
}

async function receiveMail(window: MailboxWindow, { server, changeable }: MailboxProfile): Promise<Figure> {
  const { application } = window;
  // Listens before the first delivery, so that no early event is missed. A set counts a
  // conversation once even if several events name it. The closing 0 is the value of the script, in
  // place of what onEngineEvent returns.
  await application.evaluate(`globalThis.arrived = new Set();
    tavren.live.onEngineEvent((event) => {
      if (event.event === 'delta') for (const { thread_id } of event.added) arrived.add(thread_id);
    }); 0`);
  await application.act({ do: 'longestBlock' });
  let delivered = 0;
  const deliver = async () => {
    // Sixteen of these loops share one counter. Nothing is awaited between the check and the
    // increment, so no number is used twice and exactly 1,000 letters go out.
    while (delivered < NEW_MESSAGES) await server.deliver(changeable.email, letter(`New letter ${delivered++}`));
  };
  await Promise.all(Array.from({ length: DELIVERED_AT_ONCE }, deliver));
  await application.until(`arrived.size >= ${NEW_MESSAGES}`, { withinMs: 60_000 });
  const longestMs = (await application.act({ do: 'longestBlock' })) as number;
  return figure('main process, longest block while 1,000 messages arrive', longestMs, 'ms', 50);
}

async function archiveMany(window: MailboxWindow, profile: MailboxProfile): Promise<Figure[]> {
  const { application } = window;
  await window.openInboxOf(profile.changeable.name);
  const accountId = JSON.stringify(`acc:${profile.changeable.email}`);
  // Page source for the number of conversations left, used for the count before and for the wait
  // at the end. An inbox that is absent from the counts is taken as 0.
  const inbox = `tavren.live.folderCountsForAccount(${accountId}).then((counts) =>
    counts.find(({ folder }) => folder === 'inbox')?.total ?? 0)`;
  const before = await application.evaluate<number>(inbox);
  if (before < ON_SERVER) throw new Error(`only ${before} conversations can be archived`);
  await application.press('Ctrl+A');
  const all = `[...document.querySelectorAll('[aria-label="Message list"] button')]
    .find((button) => /^Select all .* in folder$/.test(button.innerText.trim()))`;
  await application.until(`!!${all}`);
  await application.evaluate(`${all}.click()`);
  // The count as the window writes it, with a comma for thousands: 11000 is looked for as "11,000
  // selected".
  const selected = `${before.toLocaleString('en')} selected`;
  await application.untilShown(selected, { withinMs: 60_000 });
  // Only the focus, not goToList, which would also press Home while the selection stands.
  await application.evaluate(`document.querySelector('${LIST}').focus()`);
  const started = performance.now();
  let takenMs = 0;
  const frames = await window.frames(async () => {
    await application.press('e');
    await application.until(`${inbox}.then((left) => left === 0)`, { withinMs: 120_000 });
    takenMs = performance.now() - started;
  });
  // Scaled to 10,000, since the inbox holds more by now: 11 seconds for 11,000 conversations are
  // reported as 10.
  return [
    figure('10,000 conversations archived', (takenMs / 1000) * (ON_SERVER / before), 's', 10),
    figure('the longest frame meanwhile', Math.max(...frames), 'ms', 50),
  ];
}

/** The first crash. After further ones it waits longer, so that a broken one does not keep the computer busy. */
async function restartEngine({ userData }: MailboxProfile): Promise<Figure> {
  const crashed = enginePid(userData)!;
  process.kill(crashed, 'SIGKILL');
  // Both conditions are needed: there may be no engine for a while, and the old process id may
  // still be found just after the kill.
  const isBack = () => enginePid(userData) !== undefined && enginePid(userData) !== crashed;
  const ms = await timed(() => until('the next engine runs', isBack));
  return figure('the mail engine runs again after a crash', ms / 1000, 's', 2);
}
