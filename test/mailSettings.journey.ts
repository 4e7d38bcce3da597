/** Rules for new mail, replies while away, calendars and contacts: set by keyboard in the real window, and then true at the server. */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, test } from 'vitest';
import { Application } from '../tools/application.ts';
import { startMailServer } from '../tools/mailServer.ts';
import { connectImap } from '../engine/server/imapClient.ts';
import { enginePid } from '../tools/processes.ts';
import { startProviders, type Providers } from '../tools/providers/providers.ts';
import type { SettingsBehaviour } from '../tools/providers/settingsSite.ts';
import { accountOn } from '../tools/sampleMailbox.ts';
import { until } from '../tools/until.ts';

/**
 * The behaviour for every request, without end. It is assigned over the current one before each
 * special conduct, so that no field of the last conduct remains.
 */
const WELL: SettingsBehaviour = { conduct: 'well', which: /^/, times: Infinity, delayMs: 0, retryAfterSeconds: 1 };
const DAY_MS = 86_400_000;

let providers: Providers;
let folder: string;
let application: Application;

const open = async () => {
  application = await Application.open({ userData: join(folder, 'profile'), among: providers.forkOptions });
  await application.ready();
};

beforeAll(async () => {
  providers = await startProviders();
});
afterAll(() => providers?.close());
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'mail-settings-journey-'));
  // The providers run through all tests of the file, so whatever a test may have left in them is
  // set back here: conduct, consent, rules and replies. Calendars are not among it, and the
  // calendar test empties its own.
  for (const { settings, identity } of [providers.google, providers.microsoft]) {
    Object.assign(settings.behaviour, WELL);
    identity.behaviour.isDeclined = false;
  }
  // This is the array that the provider itself works with, so setting its length to zero deletes
  // the rules there.
  for (const { kept } of Object.values(PROVIDERS)) kept().length = 0;
  providers.google.settings.mailbox(PROVIDERS.google.email).vacation = { enableAutoReply: false };
  providers.microsoft.settings.mailbox(PROVIDERS.microsoft.email).automaticReplies.status = 'disabled';
  await open();
});
afterEach(async () => {
  await application?.quit();
  rmSync(folder, { recursive: true, force: true });
});

async function openSection(name: string): Promise<void> {
  await application.press('Ctrl+,');
  // The dialog opens with the focus on its first section. Moving on before that would send the
  // arrow keys to the page behind it.
  await application.untilFocusOn('Appearance');
  await application.goTo(name, 'ArrowDown');
}

/** What the open section says. */
const section = () =>
  application.evaluate<string>(`document.querySelector('[role=tabpanel][data-state=active]')?.innerText ?? ''`);

/**
 * Finds a control by its name through the keyboard alone, so a button that cannot take the focus
 * fails the test. tick does the same with Space, the key for check boxes.
 */
async function choose(name: string): Promise<void> {
  await application.goTo(name);
  await application.press('Enter');
}

async function tick(name: string): Promise<void> {
  await application.goTo(name);
  await application.press('Space');
}

async function fill(name: string, text: string): Promise<void> {
  await application.goTo(name);
  await application.type(text);
}

/** Each provider in its own words, for what the user sees as one. */
const PROVIDERS = {
  google: {
    email: 'alice@gmail.com',
    kept: (): object[] => providers.google.settings.mailbox('alice@gmail.com').filters,
    reply() {
      const { vacation } = providers.google.settings.mailbox('alice@gmail.com');
      const { enableAutoReply, responseBodyHtml, startTime, endTime } = vacation;
      // Google gives the bounds as milliseconds in text, and leaves them out for an absence
      // without dates. A missing one stays undefined, because Number would make it NaN.
      const times = [startTime, endTime].map((time) => (time === undefined ? undefined : Number(time)));
      return { isOn: enableAutoReply, text: responseBodyHtml as string, times };
    },
  },
  microsoft: {
    email: 'bob@contoso.com',
    kept: (): object[] => providers.microsoft.settings.mailbox('bob@contoso.com').rules,
    reply() {
      const { automaticReplies } = providers.microsoft.settings.mailbox('bob@contoso.com');
      const { status, internalReplyMessage: text, scheduledStartDateTime, scheduledEndDateTime } = automaticReplies;
      const bounds = [scheduledStartDateTime, scheduledEndDateTime];
      // The first 19 characters end with the seconds, as in 2030-01-07T09:30:00, and the Z makes
      // the parser read them as UTC. Bounds count only while the status is scheduled, since they
      // can be there without being in force.
      const times = bounds.map(({ dateTime }) =>
        status === 'scheduled' ? Date.parse(`${dateTime.slice(0, 19)}Z`) : undefined,
      );
      return { isOn: status !== 'disabled', text, times };
    },
  },
};
type Provider = keyof typeof PROVIDERS;

/** How many of the provider's rules are for this sender. */
const rulesFor = (provider: Provider, sender: string) =>
  PROVIDERS[provider].kept().filter((rule) => JSON.stringify(rule).includes(sender)).length;

async function connect(provider: Provider): Promise<void> {
  // The program calls the second provider m365, unlike the keys of PROVIDERS.
  const asked = { provider: provider === 'google' ? 'google' : 'm365', email: PROVIDERS[provider].email };
  const { ok } = await application.evaluate<{ ok: boolean }>(
    `tavren.accounts.connectStandalone(${JSON.stringify(asked)})`,
  );
  assert.ok(ok);
  // The window learns who signs in for a mailbox from the page that connects it, or when it opens.
  await application.quit();
  await open();
  await application.until(`!!document.querySelector('.mail')`);
}

async function allow(what: string): Promise<void> {
  await choose(`Allow Tavren to manage ${what}`);
}

/**
 * Leaves the name empty and sends the form with Enter from that field. It does not wait for the
 * form to close, because on a provider's bad days it may stay open with an alert.
 */
async function addRule(from: string): Promise<void> {
  await choose('New rule');
  await application.untilFocusOn('From (comma-separated)');
  await application.type(from);
  await tick('Mark read');
  await application.goTo('Name');
  await application.press('Enter');
}

/**
 * Goes between single quotes in the scripts below, so it must not contain any itself.
 */
const ALERT = '[role=tabpanel] [role=alert]';
/**
 * The text of an expression for the page, usable both for waiting and for a single look.
 */
const FORM_IS_CLOSED = `!document.querySelector('[role=tabpanel] form fieldset')`;

for (const provider of ['google', 'microsoft'] as const) {
  // Neither function uses this, so both can be taken out of their object. They read the providers
  // at each call, and not here, where none has been started yet.
  const { kept, reply } = PROVIDERS[provider];

  test(`${provider}: permission is refused and granted, then a rule is made, changed and deleted, and an absence set`, async () => {
    await connect(provider);
    await openSection('Rules');
    await application.untilShown('Allow Tavren to manage mail rules');
    const { identity } = providers[provider];
    identity.behaviour.isDeclined = true;
    await allow('mail rules');
    await application.untilShown('so nothing changed.');
    identity.behaviour.isDeclined = false;
    // After the refusal the focus is still on the button, so Enter alone asks for the permission
    // again.
    await application.press('Enter');
    await application.untilShown('No rules on this mailbox yet');

    await addRule('ann@example.com');
    await application.until(FORM_IS_CLOSED);
    await application.untilShown('from ann@example.com');
    assert.equal(rulesFor(provider, 'ann@example.com'), 1);
    await choose('Edit');
    await application.untilFocusOn('From (comma-separated)');
    await application.type('ben@example.com');
    await application.press('Enter');
    await application.until(FORM_IS_CLOSED);
    await application.untilShown('from ben@example.com');
    // One rule in all, and it is Ben's: the edit has changed the rule and not added a second one
    // beside the first.
    assert.deepEqual([kept().length, rulesFor(provider, 'ben@example.com')], [1, 1]);
    await choose('Delete');
    // The question starts on Cancel, so pressing Enter twice deletes nothing. The second Delete is
    // the button in that question.
    await application.untilFocusOn('Cancel');
    await choose('Delete');
    await application.untilShown('No rules on this mailbox yet');
    assert.deepEqual(kept(), []);

    await application.press('Escape');
    await openSection('Out of office');
    await application.untilShown('Automatic replies');
    await tick('Automatic replies');
    await application.goTo('Reply to colleagues');
    await application.act({ do: 'type', text: 'I am at sea.' });
    await choose('Save out of office');
    if (provider === 'microsoft') {
      // It has a second text, without which people outside would get an empty letter.
      await application.untilFocusOn('Reply to people outside');
      await choose('Use the same text as for colleagues');
      await choose('Save out of office');
    }
    await application.untilShown('Saved. Your mailbox now reports: On');
    // Until it is turned off, an absence has no bounds at either provider.
    assert.deepEqual([reply().isOn, reply().times], [true, [undefined, undefined]]);
    assert.match(reply().text, /I am at sea\./);

    // The choice lies before the save button, hence the way back. The arrow key then moves to the
    // next option, the one with a start and an end.
    await application.goTo('Until I turn it off', 'Shift+Tab');
    await application.press('ArrowRight');
    // Midnight in UTC, seven days from today, so the period lies in the future whenever the test
    // runs. Rounding down to whole days leaves 09:30 as the only time of day to reckon with.
    const start = new Date(Math.floor(Date.now() / DAY_MS) * DAY_MS + 7 * DAY_MS);
    const end = new Date(start.getTime() + 5 * DAY_MS);
    for (const [name, date] of [
      ['Start', start],
      ['End', end],
    ] as const) {
      await application.goTo(`${name} date`);
      const [year, month, day] = date.toISOString().slice(0, 10).split('-');
      // The date field takes month, day and year in this order, one key for each digit: 2030-01-07
      // is typed as 01072030.
      await application.press(...[month, day, year].join('').split(''));
      await fill(`${name} time`, '09:30');
    }
    await choose('Save out of office');
    // The arrow stands between the two bounds, and [^] also matches line breaks. The earlier
    // notice had no arrow, so it cannot end this wait.
    await application.until(`/Saved[^]* → /.test(document.body.innerText)`);
    const offsetMs = start.getTimezoneOffset() * 60_000;
    // The user means 09:30 on this computer's clock. At two hours ahead of UTC the offset is -120
    // minutes, and 9.5 hours after midnight less two gives 07:30 UTC, which the provider must
    // have.
    assert.deepEqual(
      reply().times,
      [start, end].map((date) => date.getTime() + 9.5 * 3_600_000 + offsetMs),
    );
  });

  test(`${provider}: on its bad days the user reads what is in force, and nothing else has changed`, async () => {
    await connect(provider);
    await openSection('Rules');
    await allow('mail rules');
    await application.untilShown('No rules on this mailbox yet');
    // This rule is the witness: whatever goes wrong with the others, it has to be there once, and
    // only once, after each attempt.
    await addRule('kept@example.com');
    await application.until(FORM_IS_CLOSED);
    const { behaviour } = providers[provider].settings;
    /** Answers whether there is such a rule now, as the provider and the window both say. */
    const tryRule = async (senders: string) => {
      await addRule(senders);
      // Ends with either outcome. If the form is still open it is cancelled, so that the next
      // attempt starts from the list again.
      await application.until(`${FORM_IS_CLOSED} || !!document.querySelector('${ALERT}')`);
      if (!(await application.evaluate(FORM_IS_CLOSED))) await choose('Cancel');
      await application.untilShown('from kept@example.com');
      // Of many senders only the first is looked for, both at the provider and in the window.
      const [sender] = senders.split(',');
      const isKept = rulesFor(provider, sender!) > 0;
      // The provider decides what is true and the window has to agree, whether the rule was kept
      // or not.
      await until(`the window tells the truth of ${sender}`, async () => {
        return (await section()).includes(`from ${sender}`) === isKept;
      });
      assert.equal(rulesFor(provider, 'kept@example.com'), 1);
      return isKept;
    };
    for (const conduct of ['page', 'refusal as 200', 'busy', 'forgetful', 'cut'] as const) {
      // Only the first POST goes wrong. Another attempt after it would meet a provider that
      // behaves well.
      Object.assign(behaviour, WELL, { conduct, which: /^POST/, times: 1 });
      const isKept = await tryRule(`${conduct.replaceAll(' ', '-')}@example.com`);
      // After a busy answer or a cut connection the rule has to exist in the end. After the other
      // three it must not, even where the provider answered as if all were well.
      assert.equal(isKept, conduct === 'busy' || conduct === 'cut', conduct);
    }
    // This is no address, so no rule may come of it.
    assert.equal(await tryRule('nobody'), false);
    // A thousand senders may be too many for a provider. Both outcomes are accepted, as long as
    // tryRule finds the window and the provider of one mind.
    await tryRule(Array.from({ length: 1000 }, (_, number) => `crowd${number}@example.com`).join(', '));

    await application.press('Escape');
    await openSection('Out of office');
    await tick('Automatic replies');
    const writeReply = async (text: string) => {
      // Google sends everybody the same.
      for (const who of provider === 'google' ? ['colleagues'] : ['colleagues', 'people outside']) {
        await application.evaluate(`document.querySelector('[aria-label="Reply to ${who}"]').focus()`);
        // Selects the old text, so that the new one replaces it and is not added to it.
        await application.press('Ctrl+A');
        await application.act({ do: 'type', text });
      }
      await choose('Save out of office');
    };
    await application.goTo('Everyone external');
    await application.press('Space');
    await writeReply('I am at sea.');
    await application.untilShown('Saved. Your mailbox now reports: On');
    // A new object made from the current values, so later changes at the provider do not reach
    // into it.
    const before = reply();
    for (const conduct of ['page', 'refusal as 200', 'forgetful'] as const) {
      // Without a number of times here, the Infinity of WELL holds: every attempt to write goes
      // wrong, also a repeated one, until the next assignment.
      Object.assign(behaviour, WELL, { conduct, which: /^(PUT|PATCH)/ });
      await writeReply('Never to be sent.');
      await application.until(`!!document.querySelector('${ALERT}')`);
      // The user must see an alert and no word of success, while the provider still has the
      // earlier reply.
      assert.doesNotMatch(await section(), /Saved/, conduct);
      assert.deepEqual(reply(), before);
    }
    Object.assign(behaviour, WELL);
    const accountId = `acc:${PROVIDERS[provider].email}`;
    // Asks the program directly, without the form, for a text of 9 times 120,000 characters, which
    // is 1,080,000. The provider may take it or refuse it.
    const isApplied = await application.evaluate<boolean>(`(async () => {
      const ask = (question) =>
        tavren.live.mailboxSettings({ request_id: 1, account_id: ${JSON.stringify(accountId)}, ...question });
      const text = 'far away '.repeat(120_000);
      const out_of_office = { enabled: true, external_audience: 'all', internal_html: text, external_html: text };
      await ask({ command: 'set_settings', patch: { out_of_office } });
      const answer = await ask({ command: 'apply_out_of_office' });
      return answer.ok && answer.event.ok;
    })()`);
    // If the program reports success, the text must have arrived at its length and not cut short.
    // Otherwise the reply from before must still be in force, unchanged.
    if (isApplied) assert.ok(reply().text.length > 1_000_000);
    else assert.deepEqual(reply(), before);
  });
}

/**
 * With five kinds of sender each gets ten letters.
 */
const LETTERS = 50;
const OWNER = 'ada@harbour.example';
const PASSWORD = 'lantern-4471-quay';
/** What a rule for the sender does, and where its letters then lie on the server, with which flags. */
const RULES = [
  { sender: 'files', does: [], folder: 'Work/Bills', lies: 'Work/Bills: ' },
  { sender: 'stars', does: ['Star'], lies: 'INBOX: \\Flagged' },
  { sender: 'marks', does: ['Mark read'], lies: 'INBOX: \\Seen' },
  { sender: 'archives', does: ['Archive'], lies: 'Archive: ' },
  { sender: 'leaves', lies: 'INBOX: ' },
];

for (const provider of ['google', 'microsoft'] as const) {
  test(`${provider}: the user allows the calendar to be read, at the second try, and the assistant reads it too`, async () => {
    const { email } = PROVIDERS[provider];
    const { identity, settings } = providers[provider];
    // The first 19 characters of the ISO time, without fraction and Z. Counting from now keeps the
    // meeting in the near future.
    const hour = (count: number) => new Date(Date.now() + count * 3_600_000).toISOString().slice(0, 19);
    // Google's times carry their zone in the text. Microsoft's are bare and take it from the field
    // beside them.
    const [start, end] = [5, 6].map((count) => ({
      dateTime: provider === 'google' ? `${hour(count)}Z` : hour(count),
      timeZone: 'UTC',
    }));
    // Holds the title under both names, as summary for the one provider and subject for the other,
    // so that one object does for either.
    const crane = { id: 'crane', summary: 'Crane', subject: 'Crane', isAllDay: false, start, end };
    settings.mailbox(email).calendars[0]!.events.push(crane as never);
    await connect(provider);
    await openSection('Accounts');
    const name = `Connect calendar for ${email}`;
    identity.behaviour.isDeclined = true;
    await choose(name);
    await application.untilShown('so nothing changed.');
    identity.behaviour.isDeclined = false;
    await choose(name);
    await application.untilShown('Calendar connected');

    const { cloud } = providers;
    await application.evaluate(`tavren.auth.login('ann@tavren.example', 'correct horse', false)`);
    const read = async (tool: string, args = {}) => (await cloud.surfaces.ask(tool, args)).output;
    let listed = '';
    // The answer is kept outside the loop, because the id of the meeting is read from the last
    // one.
    await until('the assistant lists the meeting', async () => {
      listed = await read('cal_list_events');
      return listed.includes('Crane');
    });
    const { event_id } = (JSON.parse(listed) as { events: { event_id: string }[] }).events[0]!;
    assert.match(await read('cal_get_event', { event_id }), /Crane/);
    assert.match(await read('cal_meeting_brief', { query: 'crane' }), /Crane/);
    const event = { subject: 'Lunch', start: `${hour(7)}Z`, end: `${hour(8)}Z` };
    // The permission covers reading only. The assistant therefore has to be told so by each of the
    // tools that write, even when it names a meeting that exists.
    for (const [tool, args] of [
      ['cal_create_event', event],
      ['cal_update_event', { ...event, event_id }],
      ['cal_delete_event', { event_id }],
    ] as const) {
      assert.match(await read(tool, { account_id: `acc:${email}`, ...args }), /can only be read/);
    }
    // The providers go on into the next test, and beforeEach does not touch calendars.
    settings.mailbox(email).calendars[0]!.events.length = 0;
  });
}

test('microsoft: a category is given and taken back by keyboard, and the letter keeps its others', async () => {
  const { mail, settings } = providers.microsoft;
  await connect('microsoft');
  await openSection('Rules');
  await allow('mail rules');
  await application.untilShown('No rules on this mailbox yet');
  await application.press('Escape');
  await mail.deliver('bob', letterFrom('ann', 'tagged'));
  await application.untilShown('Letter tagged');
  const { categories } = settings.mailbox(PROVIDERS.microsoft.email);
  // Compares the whole list in its order, so a category that is lost, added or doubled keeps the
  // wait from ending.
  const has = (...names: string[]) =>
    until(`it has ${names.join()}`, () => categories['<tagged@two.example>']?.join() === names.join());
  // Given at the provider, as if by another program, before the first one is applied from here.
  categories['<tagged@two.example>'] = ['Blue category'];
  await application.evaluate(`document.querySelector('[aria-label="Message list"] [role=listbox]').focus()`);
  await application.press('Home', 'L');
  await application.untilShown('Apply category');
  await application.goTo('Red category', 'ArrowDown');
  await application.press('Enter');
  await has('Blue category', 'Red category');
  await application.untilShown('Labeled “Red category”');
  await application.press('z');
  // Undoing takes away Red alone.
  await has('Blue category');
  // One that was there before is no news, and stays.
  await application.press('L');
  await application.goTo('Blue category', 'ArrowDown');
  await application.press('Enter');
  await application.untilShown('Labeled “Blue category”');
  await application.press('z');
  // The notice has to be gone before the next step, which shows that the undo was carried out.
  await application.until(`!document.body.innerText.includes('Labeled “Blue category”')`);
  await application.press('L');
  await application.goTo('Red category', 'ArrowDown');
  await application.press('Enter');
  // Blue is still the first of the two, so undoing its second application has not removed it.
  await has('Blue category', 'Red category');
});

test('rules file, star, mark and archive new letters on a plain mail server, whatever happens to the program', async () => {
  const server = await startMailServer({
    folder: mkdtempSync(join(tmpdir(), 'mail-settings-server-')),
    users: { [OWNER]: PASSWORD },
  });
  try {
    // A server on this computer is no part of the providers' network.
    await application.quit();
    application = await Application.open({ userData: join(folder, 'profile') });
    await application.ready();
    const account = accountOn(server, { email: OWNER, name: null, password: PASSWORD });
    // A second client, which prepares the folder and later reads where the letters lie,
    // independently of the program.
    const elsewhere = await connectImap(account);
    await elsewhere.mailboxCreate(['Work', 'Bills']);
    await elsewhere.mailboxSubscribe('Work/Bills');
    // Comes from a sender for whom a rule is made only later. It has to stay in the Inbox, as the
    // expected list says, because rules are for new mail.
    await server.deliver(OWNER, letterFrom('files', 'old'));
    assert.ok(await application.evaluate(`tavren.accounts.add(${JSON.stringify(account)}).then(({ ok }) => ok)`));
    await application.untilShown('Letter old');

    await openSection('Rules');
    await application.untilShown('No local rules on this mailbox yet');
    for (const { sender, does, folder: target } of RULES) {
      // The sender called leaves gets no rule, and its letters show that the others' rules do not
      // touch them. The one called files has an empty list instead, and its rule consists of the
      // folder alone.
      if (!does) continue;
      await choose('New local rule');
      await application.untilFocusOn('From (comma-separated)');
      await application.type(`${sender}@two.example`);
      for (const action of does) await tick(action);
      if (target) {
        await application.goTo('Move to folder');
        await application.goTo('Work / Bills', 'ArrowDown');
        await application.press('Enter');
      }
      await application.goTo('Name');
      await application.press('Enter');
      await application.until(FORM_IS_CLOSED);
    }

    for (let number = 0; number < LETTERS; number++) {
      // Letters 10 to 19 arrive while the program is closed, and their rules have to be applied
      // after it opens again at 20.
      if (number === 10) await application.quit();
      if (number === 20) {
        application = await Application.open({ userData: join(folder, 'profile') });
        await application.ready();
      }
      // True for 25, 35 and 45. The letter before each, such as 24, falls to the sender without a
      // rule and stays in the Inbox, so it can be waited for in the window.
      if (number % 10 === 5 && number > 20) {
        // After an earlier kill the engine may not be running again yet, and there would be no
        // process to kill.
        await until('the engine runs', () => enginePid(join(folder, 'profile')));
        await application.untilShown(`Letter ${number - 1}`);
        process.kill(enginePid(join(folder, 'profile'))!, 'SIGKILL');
      }
      // The remainder picks the sender in turn: letter 7 gives 2, the third rule, and must end up
      // marked as read.
      await server.deliver(OWNER, letterFrom(RULES[number % RULES.length]!.sender, `${number}`));
    }
    // Written just as isDone writes what it finds. A letter without flags therefore ends in a
    // colon and a space, as in "Letter 3 Archive: ".
    const expected = Array.from(
      { length: LETTERS },
      (_, number) => `Letter ${number} ${RULES[number % RULES.length]!.lies}`,
    );
    expected.push('Letter old INBOX: ');
    // Declared outside isDone, so that the message of a failure can tell from the last look which
    // letters were missing.
    let found: string[] = [];
    const isDone = async () => {
      found = [];
      for (const path of ['INBOX', 'Archive', 'Work/Bills']) {
        const lock = await elsewhere.getMailboxLock(path);
        // A folder that cannot be fetched, for instance because it is empty, counts as one without
        // letters, and the next round looks again.
        const all = await elsewhere.fetchAll('1:*', { flags: true, envelope: true }).catch(() => []);
        lock.release();
        for (const { flags, envelope } of all) {
          // Leaves the system flags, which begin with a backslash, except \Recent, which the
          // server sets by itself and no rule asks for.
          const shown = [...flags!].filter((flag) => flag.startsWith('\\') && flag !== '\\Recent');
          found.push(`${envelope?.subject ?? 'moved meanwhile'} ${path}: ${shown.join(' ')}`);
        }
      }
      // Sorted, because the order of arrival says nothing here. As whole lists are compared, a
      // letter that lies in two folders or was moved twice fails as surely as a missing one.
      return found.toSorted().join('\n') === expected.toSorted().join('\n');
    };
    await until('each letter lies where its rule wants it', isDone).catch((error: Error) => {
      const missing = expected.filter((letter) => !found.includes(letter));
      assert.fail(`${error.stack}\nmissing: ${missing.join(', ')}`);
    });
    elsewhere.close();
  } finally {
    await server.remove();
  }
});

/**
 * The tests above can use this although it stands below them, because their bodies run only after
 * the whole module was read. The name serves in the subject and in the Message-ID, so it has to
 * differ from letter to letter.
 */
const letterFrom = (sender: string, name: string) =>
  `From: ${sender}@two.example\nTo: ${OWNER}\nSubject: Letter ${name}\nMessage-ID: <${name}@two.example>\n\nHello\n`;

test('a contact is entered, found, changed and deleted by keyboard, and loses nothing of what it holds', async () => {
  await connect('google');
  await openSection('Contacts');
  await choose('Add contact');
  await application.untilFocusOn('Name');
  await application.type('Bea Harbour');
  // Not an address yet. The form must refuse it, stay open and keep the focus where the correction
  // can be typed at once.
  await fill('Email', 'bea');
  await application.press('Ctrl+Enter');
  await application.untilShown('Enter a valid email address.');
  await application.type('bea@quay.example');
  await application.press('Ctrl+Enter');
  await application.untilFocusOn('Back to contacts list');
  await application.press('Escape');
  await fill('Search contacts', 'quay');
  await application.untilShown('Bea Harbour');
  await application.press('ArrowDown', 'Enter');
  await application.untilFocusOn('Back to contacts list');
  await choose('Edit');
  await application.untilFocusOn('Name');
  // Enough addresses to show whether any limit on the way, in the form or in the store, drops some
  // of them.
  const emails = Array.from({ length: 300 }, (_, number) => `bea${number}@quay.example`);
  await application.goTo('Email');
  await application.press('Ctrl+A');
  await application.act({ do: 'type', text: emails.join('\n') });
  await application.press('Ctrl+Enter');
  await application.untilFocusOn('Back to contacts list');
  const stored = () =>
    application.evaluate<{ display_name: string; emails: string[] }[]>(
      `tavren.live.contacts({ prefix: 'Bea' }).then(({ contacts }) => contacts)`,
    );
  // One contact with all 300 addresses in the order typed, so the edit has neither made a second
  // contact nor lost the end of the list.
  assert.deepEqual(
    (await stored()).map((contact) => contact.emails),
    [emails],
  );
  await choose('Delete Bea Harbour');
  // As with rules, the question starts on Cancel, and the Delete after it is its own button.
  await application.untilFocusOn('Cancel');
  await choose('Delete');
  await until('the contact is gone', async () => (await stored()).length === 0);
});
