// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { afterEach, test } from 'vitest';
import { exampleHeader } from '../../data/search/exampleHeader.ts';
import type { ThreadHeader } from '../../engine/mail.ts';
import { intentLine, routeInput, shouldOfferAskTavren, toSearchExpression } from './commandInput.ts';
import { buildCommands, filterCommands, scoreCommand } from './commands.ts';
import { interpretLocalMailAction, localActionToMailTask } from './localActions.ts';
import { mailboxListScope } from '../mailbox/mailboxListScope.ts';
import { navBus, type NavBusEvent } from './navBus.ts';
import { shellPlaceOf } from './shellKeys.ts';
import { headerToSearchable, localSearch } from './threadResults.ts';

// Both are shared by the whole module, so subscribers and the last published scope would otherwise
// carry over from one test into the next.
afterEach(() => {
  navBus.reset();
  mailboxListScope.reset();
});

/**
 * The sigil counts only at the start: "ticket #4471" stays a search, and its two words make it a
 * possible request. The two Japanese rows differ only in the number of words, as neither has a
 * space.
 */
const inputs: [typed: string, mode: string, expression: string, offersAssistant: boolean][] = [
  ['   ', 'launchpad', '', false],
  ['?', 'help', '', false],
  ['@board', 'people', 'from:board', false],
  ['@Ines "Ira" Carvalho', 'people', 'from:"Ines Ira Carvalho"', false],
  ['#archive', 'folders', 'in:archive', false],
  ['/theme', 'actions', 'theme', false],
  ['ticket #4471', 'search', 'ticket #4471', true],
  ['series', 'search', 'series', false],
  ['明日は何時ですか', 'search', '明日は何時ですか', true],
  ['会議', 'search', '会議', false],
];

test('the first character says what is meant', () => {
  for (const [typed, mode, expression, offersAssistant] of inputs) {
    // The same parsed value feeds both the expression and the offer, as the two must agree on the
    // mode.
    const parsed = routeInput(typed);
    assert.deepEqual([parsed.mode, toSearchExpression(parsed)], [mode, expression]);
    assert.equal(shouldOfferAskTavren(parsed), offersAssistant);
  }
  assert.match(intentLine(routeInput('')), /pick an action/);
  assert.match(intentLine(routeInput('winter boards')), /search your mail for "winter boards"/);
});

// Without an availability every command is built, which makes `commands` the full list to compare
// with. The platform is fixed so that the shortcuts don't depend on the machine that runs the
// test.
test('commands are found by their titles first, and Trash is emptied only where there is one', () => {
  const commands = buildCommands(undefined, { platform: 'linux' });
  // An empty query must return everything in the order of building; the first assertion relies on
  // that.
  const named = (query: string) => filterCommands(commands, query).map(({ id }) => id);
  assert.deepEqual(
    named(''),
    commands.map(({ id }) => id),
  );
  // "dark" stands in no title, only among the keywords of the theme command.
  assert.deepEqual(named('dark'), ['appearance.theme']);
  // "Go to Mail" has a word that begins with "mail" and scores 3. "Compose new message" has it
  // only as a keyword and scores 1, so it comes second although it is built first.
  assert.deepEqual(named('mail'), ['view.classic', 'compose.new']);
  // Index 0 is the compose command, so this line also depends on the order in `buildCommands`.
  assert.equal(scoreCommand(commands[0]!, 'mail'), 1);

  // Commands without a subtitle become an empty array, which `flatMap` drops. What remains are the
  // four views in the order they are built.
  const shortcuts = (platform: string) =>
    buildCommands(undefined, { platform }).flatMap(({ subtitle }) => subtitle ?? []);
  assert.deepEqual(shortcuts('linux'), ['Ctrl+1', 'Ctrl+2', 'Ctrl+J', 'Ctrl+4']);
  assert.deepEqual(shortcuts('darwin'), ['⌘1', '⌘2', '⌘J', '⌘4']);

  // The account and the folder are each missing once, so a check of only one of them would fail.
  for (const [hasAccount, hasTrashFolder] of [
    [true, true],
    [true, false],
    [false, true],
  ] as const) {
    const offered = buildCommands({ hasAccount, hasTrashFolder });
    assert.equal(
      offered.some(({ id }) => id === 'mail.emptyTrash'),
      hasAccount && hasTrashFolder,
    );
    // At most one command may go missing, whatever the availability says.
    assert.ok(offered.length >= commands.length - 1);
  }
});

/**
 * The display name is null, so a match on a person can only come from the address.
 */
const people = (...emails: string[]) => emails.map((email) => ({ display_name: null, email }));
/**
 * Each header carries its search term in a different field: "series" is in the subject of the
 * first and in the snippet of the second, while the third is told apart by its custom label.
 */
const loaded: ThreadHeader[] = [
  exampleHeader('series', { subject: 'Series B', participants: people('ada@board.example', 'me@mail.example') }),
  exampleHeader('starred', { labels: [{ custom: 'starred' }, 'archive'], snippet: 'the whole series' }),
  exampleHeader('filed', { labels: ['all', 'inbox', { custom: 'Berths' }], participants: people('me@mail.example') }),
];

/**
 * The found ids are joined with spaces, so a row checks their order as well as which ones are
 * there. "#berths" is typed in lower case to find the label "Berths".
 */
const searches: [typed: string, found: string][] = [
  ['', ''],
  ['series', 'series starred'],
  ['ada', 'series'],
  ['@board', 'series'],
  // Everybody has an address with such letters in it.
  ['exam', ''],
  ['#inbox', 'series filed'],
  ['#berths', 'filed'],
  ['is:starred', 'starred'],
];

// The typed text is passed as the assertion's message, so a failure names the row.
test('loaded conversations are found while one types', () => {
  for (const [typed, found] of searches) {
    assert.equal(
      localSearch(loaded, routeInput(typed))
        .map(({ threadId }) => threadId)
        .join(' '),
      found,
      typed,
    );
  }
  // This header has a custom label before "archive"; the folder has to be the latter and not
  // simply the first label.
  assert.equal(headerToSearchable(loaded[1]!).folder, 'archive');
});

/**
 * Null means the text isn't taken as a change of the open message. "restart" contains "star" and
 * "combine" contains "bin", so words must match whole. Replying and archiving together are two
 * wishes, which one task can't hold, and "in:archive" is a search.
 */
const requests: [text: string, task: object | null][] = [
  ['please star this', { op: 'set_starred', message_id: 'm', starred: true }],
  ['unstar this message', { op: 'set_starred', message_id: 'm', starred: false }],
  ['remove the star', { op: 'set_starred', message_id: 'm', starred: false }],
  ['delete this message', { op: 'move', message_id: 'm', to: 'trash' }],
  ['archive this', { op: 'archive', message_id: 'm' }],
  ['mark as unread', { op: 'set_unread', message_id: 'm', unread: true }],
  ['mark this read', { op: 'set_unread', message_id: 'm', unread: false }],
  ['restart the sync', null],
  ['combine these threads', null],
  ['reply to this and archive it', null],
  ['in:archive', null],
  ['   ', null],
];

// Runs each request twice, with and without an open message. Without one even a clear request
// gives null, as there is nothing to change.
test('a short request about the open message becomes one change of it', () => {
  for (const [text, task] of requests) {
    const action = interpretLocalMailAction(text, { messageId: 'm' });
    assert.deepEqual(action && localActionToMailTask(action), task, text);
    assert.equal(interpretLocalMailAction(text, null), null);
  }
});

// In "mute this unread thread" and "star this in the archive" the words "unread" and "archive"
// only describe the mail, so the verb must win. "spinning" and "commute" contain "pin" and "mute"
// inside a longer word and must give nothing.
test('a request may be for this device alone, and a word that only says which mail is meant asks for nothing', () => {
  const kindOf = (text: string) => interpretLocalMailAction(text, { messageId: 'm' })?.kind;
  const asked = ['pin this', 'unpin it', 'mute this unread thread', 'unmute', 'mark as VIP', 'remove from VIPs'];
  assert.deepEqual(asked.map(kindOf), ['pin', 'unpin', 'mute', 'unmute', 'vip', 'notVip']);
  const described = ['delete this unread PIN', 'star this in the archive', 'spinning', 'commute'];
  assert.deepEqual(described.map(kindOf), ['trash', 'star', undefined, undefined]);
});

// The listener adds another one and removes itself during the first event. The new one must not
// hear that event but must hear the second, which the first no longer does. That makes two
// entries; a newcomer that heard the first event too would make three.
test('who comes or goes while something is told hears only of the next', () => {
  const heard: NavBusEvent[] = [];
  const stop = navBus.subscribe((event) => {
    heard.push(event);
    navBus.subscribe((later) => heard.push(later));
    stop();
  });
  navBus.openSearch(' from:board series b ');
  navBus.openThread('t');
  assert.deepEqual(heard, [
    { threadId: null, searchTerm: ' from:board series b ' },
    { threadId: 't', searchTerm: null },
  ]);
});

// `scope()` builds new objects on each call, so the second publish is silent only if scopes are
// compared by content. A changed display name alone counts as a difference.
test('a scope that says the same tells nobody', () => {
  let told = 0;
  mailboxListScope.subscribe(() => (told += 1));
  const scope = () => ({ filter: null, accounts: [{ accountId: 'a', displayName: 'Work' }] });
  mailboxListScope.publish(scope());
  mailboxListScope.publish(scope());
  assert.equal(told, 1);
  mailboxListScope.publish({ ...scope(), accounts: [{ accountId: 'a', displayName: 'Home' }] });
  assert.equal(told, 2);
});

// With Ctrl held, "é" on the Digit2 key still leads to Mail, as on a French layout, so the
// physical key counts for digits. Alt rules the shortcut out: on Windows AltGr arrives as Ctrl and
// Alt together. The upper-case "J" shows that the letter's case doesn't matter.
test('the keys to the places go with the platform, and with keyboards that have no plain digits', () => {
  const press = { key: '2', code: 'Digit2', ctrlKey: true, metaKey: false, altKey: false };
  const command = { ctrlKey: false, metaKey: true };
  const placeOf = (pressed: typeof press, platform: string) =>
    shellPlaceOf(pressed, platform, { 2: 'mail', j: 'assistant' });
  assert.equal(placeOf(press, 'linux'), 'mail');
  assert.equal(placeOf({ ...press, key: 'é' }, 'linux'), 'mail');
  assert.equal(placeOf({ ...press, altKey: true }, 'win32'), undefined);
  assert.equal(placeOf(press, 'darwin'), undefined);
  assert.equal(placeOf({ ...press, ...command, key: 'J', code: 'KeyJ' }, 'darwin'), 'assistant');
});
