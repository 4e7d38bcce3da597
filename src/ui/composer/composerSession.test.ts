/*
 * Leads composer sessions through writing, saving, moving, sending and closing, with a simulated
 * post in place of the mailboxes and the other windows. Time is faked and moves only through
 * pass(), so a delayed save happens only when a test lets it. Results are read in three places:
 * post.saved for the mailboxes, post.kept for this computer, and the session's own snapshot. Two
 * sessions with different writer ids on one post act as two windows. Each test begins with a new
 * post and an empty list of closings.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { createComposerSession, type ComposerFacts, type ComposerSession, type Opening } from './composerSession.ts';
import type { PickAttachmentResult } from '../../../bridge/compose.ts';
import type { ArrivedFiles, ComposeMode, SourceMessage } from './draft.ts';
import { toasts } from '../toast/toasts.ts';
import { chipOf } from './model/recipients.ts';
import { composeModeFromSnapshot } from './model/snapshots.ts';
import { accountOf, createTestPost, factsOf, pickOf, type TestPost } from './testPost.ts';

/**
 * Two addresses in one mailbox, so that a change of sender within it can be told from a move to
 * the other mailbox.
 */
const ANN = accountOf('ann', 'ann@home.example', 'sales@home.example');
const WORK = accountOf('work', 'ann@work.example');
const FACTS = factsOf(ANN, WORK);
/**
 * Its picture is marked as still coming. The test of a forwarded letter delivers it later under
 * the same cid.
 */
const SOURCE: SourceMessage = {
  messageId: 'm',
  subject: 'Boards',
  from: 'Bo <bo@x.example>',
  date: 'Monday',
  bodyHtml: '<p>Old <img src="cid:logo"></p>',
  inlineAttachments: [{ cid: 'logo', mime: 'image/png', filename: 'logo.png', isComing: true }],
};

let post: TestPost;
let closed: string[];

beforeEach(() => {
  // The start is fixed and Date runs on the same faked clock, so times are equal in every run.
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 7) });
  post = createTestPost();
  closed = [];
});
afterEach(() => void vi.useRealTimers());

/**
 * The async form lets promises settle between the timers. The plain one would leave awaited saves
 * hanging.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * The session's type is written out because its own initializer refers to it. The reference is
 * used only when news comes, after the session exists.
 */
function open(opening: Partial<Opening> = {}, facts = FACTS, writerId = 'first'): ComposerSession {
  const session: ComposerSession = createComposerSession(
    {
      ...post.portsOf(writerId, (news) => session.hear(news)),
      // Passes the HTML through unchanged, so that bodies can be compared with exactly what was
      // written.
      sanitize: (html) => html,
      writerId,
      onDirty: () => {},
      onRenamed: () => {},
      // An end in the window itself adds 'first'; an end that came from outside adds, for
      // instance, 'first sent elsewhere'.
      onClosed: (elsewhere) => closed.push(`${writerId}${elsewhere ? ` ${elsewhere} elsewhere` : ''}`),
    },
    { mode: { kind: 'new' }, draftId: 'one', accountId: 'ann', ...opening },
    facts,
  );
  return session;
}

/** The same letter in a window of its own. */
function popOut(): ComposerSession {
  // Needs a copy kept under 'one', so the first window must have had time to keep its words before
  // this is called.
  const kept = post.kept.get('one')!;
  return open({ mode: composeModeFromSnapshot(kept), kept }, FACTS, 'second');
}

/**
 * Whether the body is empty is told beside the HTML, since even an empty text gives '<p></p>'
 * here.
 */
const write = (session: ComposerSession, text: string) =>
  session.writeBody({ html: () => `<p>${text}</p>`, isEmpty: text === '' });
const bodyOf = (session: ComposerSession) => session.letter().bodyHtml;
const endingOf = (session: ComposerSession) => session.snapshot().ending;

/** A draft as the Drafts folder has it. */
async function savedDraft(): Promise<ComposeMode & { kind: 'draft' }> {
  const session = open();
  session.writeSubject('Saved');
  // Past the eight seconds after which typed words have reached the mailbox.
  await pass(9000);
  // Read before the letter closes, because a close that succeeds removes the kept copy.
  const mode = composeModeFromSnapshot(post.kept.get('one')!);
  void session.close();
  await pass(100);
  // The closing of this helper session must not count in the test that uses it.
  closed = [];
  return mode;
}

test('who types without a pause has every second kept and, after eight, all of it in the mailbox', async () => {
  const session = open();
  for (let typed = 1; typed <= 80; typed++) {
    session.writeSubject(`${typed}`);
    await pass(100);
    // A word comes every 100 ms, so ten words are one second. With nothing kept yet the subject
    // counts as 0: the tenth word may still lag by 10, but at the eleventh at least '1' has to be
    // kept.
    const lag = typed - Number(post.kept.get('one')?.subject ?? 0);
    assert.ok(lag <= 10, `${lag} words would be lost`);
  }
  await pass(100);
  // Eighty words took 8,000 ms. The mailbox has the last of them, and one task was enough for the
  // whole stretch.
  assert.deepEqual([post.draftsIn('ann'), post.tasks.length], [['80'], 1]);
  assert.equal(session.snapshot().saveState, 'saved');
  session.writeSubject('and more');
  // A new word takes back 'saved' at once. 400 ms later it is 'journaled': kept on this computer,
  // with the mailbox still to follow.
  assert.equal(session.snapshot().saveState, 'saving');
  await pass(400);
  assert.equal(session.snapshot().saveState, 'journaled');
});

/**
 * The columns mailbox and kept say what is left after the first try to close. A reason means that
 * this try fails.
 */
const closings: {
  name: string;
  isTouched?: false;
  refusals?: TestPost['refusals'];
  mailbox: string[];
  kept: number;
  reason?: string;
}[] = [
  { name: 'without a word leaves nothing behind', isTouched: false, mailbox: [], kept: 0 },
  { name: 'brings it into its mailbox, and nothing is offered again', mailbox: ['Boats'], kept: 0 },
  { name: 'says why the mailbox refused it', refusals: { save: 'Full' }, mailbox: [], kept: 1, reason: 'Full' },
  {
    name: 'says that nobody has it',
    refusals: { save: 'Full', keep: true },
    mailbox: [],
    kept: 0,
    reason: 'Full. It could not be kept on this computer either',
  },
];

for (const { name, isTouched = true, refusals = {}, mailbox, kept, reason } of closings) {
  test(`closing a letter ${name}`, async () => {
    post.refusals = refusals;
    const session = open();
    if (isTouched) session.writeSubject('Boats');
    void session.close();
    await pass(500);
    assert.deepEqual([post.draftsIn('ann'), post.kept.size], [mailbox, kept]);
    assert.deepEqual(endingOf(session), reason ? { kind: 'close_failed', reason } : { kind: 'closed' });
    // A letter that could not be put away stays open, so its window is not told of a closing.
    assert.deepEqual(closed, reason ? [] : ['first']);
    post.refusals = {};
    // The second try comes with nothing refused. A failed letter now reaches its mailbox, while
    // one that had closed makes neither a second draft nor a second 'first'.
    void session.close();
    await pass(10_000);
    assert.deepEqual([post.draftsIn('ann'), post.kept.size], [isTouched ? ['Boats'] : [], 0]);
    assert.deepEqual(closed, ['first']);
  });
}

test('a letter whose words were all taken back leaves no draft, and no word of its end', async () => {
  // After 400 ms the words are only kept on this computer, after 9,000 ms the mailbox has them
  // too. Both places have to be empty in the end.
  for (const wait of [400, 9000]) {
    const session = open();
    write(session, 'Never mind');
    // Half an address still in the field is content as well, and has to be taken back like the
    // body.
    session.typeRecipient('to', 'bo');
    await pass(wait);
    write(session, '');
    session.typeRecipient('to', '');
    void session.close();
    await pass(200);
    assert.deepEqual([post.saved.size, post.kept.size, closed], [0, 0, ['first']]);
    [post, closed] = [createTestPost(), []];
  }
});

test('a template that is undone takes its recipients along, and leaves what was changed since', () => {
  const session = open();
  let follow = (_isIn: boolean) => {};
  // Catches the callback with which the editor tells whether the inserted text is in it. The test
  // calls it with false for an undo and true for a redo.
  session.showIn({ putFirst: (_, told) => void (follow = told) });
  session.insertTemplate({ to: ['bo@x.example'], cc: ['cy@x.example'], bcc: [], subject: 'Rates', body: 'Dear all' });
  // From here the subject is no longer the template's, so the undo must leave it, while both
  // recipients go and come back.
  session.writeSubject('Rates for May');
  const head = () => {
    const { to, cc, subject } = session.letter();
    return [...to, ...cc].map(({ email }) => email).concat(subject);
  };
  follow(false);
  assert.deepEqual(head(), ['Rates for May']);
  follow(true);
  assert.deepEqual(head(), ['bo@x.example', 'cy@x.example', 'Rates for May']);
});

test('a notice can be read while its reader types on', async () => {
  const session = open();
  session.say('The picture is too large.');
  write(session, 'a');
  await pass(3000);
  write(session, 'ab');
  assert.equal(session.snapshot().notice, 'The picture is too large.');
  // The notice goes with a word, once it is old enough: the one written after 3 seconds leaves it,
  // the one after 5 clears it.
  await pass(2000);
  write(session, 'abc');
  assert.equal(session.snapshot().notice, null);
});

test('words that come while the letter is being saved are saved too, also by a letter that closes', async () => {
  const session = open();
  session.writeSubject('Boats');
  void session.save();
  // Long enough for the save to begin and too short for it to end, so the next words and the close
  // fall into it.
  await pass(10);
  session.writeSubject('Boats and oars');
  void session.close();
  await pass(10);
  post.picked = { picked: [pickOf('oars.pdf')], dropped: [] };
  // Chosen after the close was asked for. The one draft has to hold the later subject and this
  // file too.
  await session.pickFiles();
  await pass(500);
  assert.deepEqual(post.draftsIn('ann'), ['Boats and oars']);
  assert.match([...post.saved.values()].join(''), /oars\.pdf/);
  assert.deepEqual(closed, ['first']);
});

test('a discarded letter is gone for good, and only other windows are told that it went', async () => {
  const session = open();
  session.writeSubject('Boats');
  await pass(9000);
  open({ mode: composeModeFromSnapshot(post.kept.get('one')!) }, FACTS, 'second');
  void session.discard();
  await pass(10);
  // A late word in the discarded letter. The 20 seconds after it are well beyond any delayed save,
  // so a draft that came back would show.
  session.writeSubject('Boats, late');
  await pass(20_000);
  assert.deepEqual([post.draftsIn('ann'), post.kept.size], [[], 0]);
  // Sorted, as the order in which the two windows end does not matter. The window that discarded
  // it hears of no end elsewhere.
  assert.deepEqual(closed.sort(), ['first', 'second discarded elsewhere']);
});

test('a letter that waits is the same version for who looks at it in any window, until a word changes', async () => {
  // A revision given from outside; were the letter stamped anew without a change, the 7 would be
  // lost.
  const mode = { ...(await savedDraft()), revision: 7 };
  const tryAgain = async () => {
    // Held and then released, as by a send that was tried and came to nothing.
    for (const isHeld of [true, false]) post.tell({ kind: 'held', draftId: 'one', isHeld });
    await pass(500);
    return post.kept.get('one')!.revision;
  };
  const session = open({ mode });
  assert.equal(await tryAgain(), 7);
  // Its mailbox lacks it, as one in the cloud does.
  post.kept.set('one', { ...post.kept.get('one')!, serverSavedAt: 0 });
  const second = popOut();
  // News of the account is no word of the writer, so the revision has to outlast it.
  second.know(factsOf({ ...ANN, importedDisplayName: 'Ann' }));
  assert.equal(await tryAgain(), 7);
  second.writeSubject('Saved, and written on');
  assert.notEqual(await tryAgain(), 7);
  assert.equal(session.letter().subject, 'Saved, and written on');
});

test('a refused discard keeps the letter, and saves only what was written', async () => {
  const mode = await savedDraft();
  post.refusals = { discard: 'A send of it is not confirmed' };
  const untouched = open({ mode });
  // Emptied so that only what follows the discard is counted: the list must hold that one task,
  // and no save of a letter in which nothing was written.
  post.tasks.length = 0;
  void untouched.discard();
  await pass(20_000);
  assert.deepEqual(endingOf(untouched), { kind: 'discard_failed', reason: 'A send of it is not confirmed' });
  assert.deepEqual(post.tasks, ['discard_draft']);
  // Writing on clears the failed ending, and from then on the letter is saved as usual.
  untouched.writeSubject('Written on');
  assert.deepEqual(endingOf(untouched), { kind: 'open' });
  await pass(9000);
  assert.deepEqual(post.draftsIn('ann'), ['Written on']);
});

/**
 * Each entry brings the letter to another stage before it moves: unsaved, in the middle of a save,
 * saved, or saved under a foreign id.
 */
const moves: [name: string, begin: () => Promise<ComposerSession>][] = [
  [
    'that was not saved yet',
    async () => {
      const session = open();
      session.writeSubject('Saved');
      return session;
    },
  ],
  [
    'that is being saved',
    async () => {
      const session = open();
      session.writeSubject('Saved');
      void session.save();
      await pass(10);
      return session;
    },
  ],
  ['from the Drafts folder', async () => open({ mode: await savedDraft() })],
  [
    'that another program has begun',
    async () => {
      const mode = await savedDraft();
      post.saved.clear();
      // The mailbox has the draft only under another id, which the mode names in replaces. That
      // one has to disappear when the letter moves.
      post.saved.set('ann foreign', 'Subject: Saved\r\n');
      return open({ mode: { ...mode, replaces: 'foreign' } });
    },
  ],
];

for (const [name, begin] of moves) {
  test(`a letter ${name} lies only in the mailbox to which it went, or in none once it is discarded`, async () => {
    const session = await begin();
    session.chooseSender('work', 'ann@work.example');
    await pass(10);
    // Back and forth without a pause, so the moves overtake the saves that they cause. Only the
    // last choice may leave a draft.
    session.chooseSender('ann', 'sales@home.example');
    session.chooseSender('work', 'ann@work.example');
    await pass(9000);
    assert.deepEqual([post.draftsIn('ann'), post.draftsIn('work', 'From')], [[], ['ann@work.example']]);
    // One copy is kept, under the id that the session has now; none stays behind under an earlier
    // one.
    assert.deepEqual([...post.kept.keys()], [session.snapshot().draft.draftId]);
    session.chooseSender('ann', 'ann@home.example');
    // Discarded in the moment of moving back, before any save could follow, and still both
    // mailboxes have to end up empty.
    void session.discard();
    await pass(9000);
    assert.deepEqual([post.saved.size, post.kept.size], [0, 0]);
  });
}

test('mailboxes and settings that become known late give the letter its sender once, also in what is sent', async () => {
  const signatures = { ...FACTS.signatures, default: { html: '', text: 'Ann, harbour' } };
  // The session starts with no mailbox, and with the last identity undefined: it is not known yet,
  // which differs from there being none.
  const session = open({}, { ...factsOf(), lastIdentity: undefined });
  session.writeSubject('Boats');
  await pass(9000);
  const before = session.project();
  session.know({ ...FACTS, lastIdentity: undefined });
  assert.equal(session.letter().fromAddress, 'ann@home.example');
  // The stored identity differs from the account's address in its capital letter. The draft has to
  // carry the address as the account spells it.
  session.know({ ...FACTS, signatures, lastIdentity: { ann: 'Sales@home.example' } });
  assert.match(bodyOf(session), /Ann, harbour/);
  assert.notEqual(session.project(), before);
  await pass(9000);
  assert.deepEqual(post.draftsIn('ann', 'From'), ['sales@home.example']);
  const { bodyKey } = session.snapshot();
  write(session, 'Mine');
  // Another letter was sent as somebody else.
  session.know({ ...FACTS, signatures: FACTS.signatures, lastIdentity: { ann: 'ann@home.example' } });
  // After the sender was settled and the body written, a newer last identity changes neither
  // sender nor body, and bodyKey stays the same.
  assert.deepEqual(
    [session.letter().fromAddress, bodyOf(session), session.snapshot().bodyKey],
    ['sales@home.example', '<p>Mine</p>', bodyKey],
  );
});

test('two windows show the same letter, and a late word from one takes nothing from the other', async () => {
  const first = open();
  write(first, 'One');
  first.typeRecipient('to', 'bo@x.example');
  // Half a second short of the eight after which the first window saves. The loop below takes 9
  // times 90 ms, so that save falls into the middle of the typing.
  await pass(7500);
  const second = popOut();
  assert.equal(second.isPristine(), false, 'its mailbox does not have it yet');
  // The first one saves, and tells so, in the middle of a word that is written in the second.
  for (let typed = 1; typed <= 9; typed++) {
    write(second, `One, two ${typed}`);
    await pass(90);
  }
  assert.equal(bodyOf(second), '<p>One, two 9</p>');
  await pass(400);
  assert.equal(bodyOf(first), '<p>One, two 9</p>');
  assert.deepEqual(
    first.letter().to.map(({ email }) => email),
    ['bo@x.example'],
  );
  // Both windows hold the same change, and over the next nine seconds only one further task may
  // appear.
  const tasks = post.tasks.length;
  await pass(9000);
  assert.deepEqual([post.tasks.length - tasks, first.snapshot().saveState], [1, 'saved'], 'one of them saves it');
  // The second window is closed in the middle of a word.
  second.typeRecipient('cc', 'cy@x.example');
  // Comes before leave(), so that the address typed a moment ago is handed over while the window
  // can still do it. The first window then brings it into the mailbox.
  second.keepLastWords();
  second.leave();
  await pass(17_000);
  assert.deepEqual(post.draftsIn('ann', 'Cc'), ['cy@x.example']);
});

test('a letter that is sent ends in all windows, and no later save brings it back', async () => {
  const first = open();
  write(first, 'One');
  await pass(400);
  const second = popOut();
  write(second, 'Two');
  await pass(400);
  void first.sendBy(async () => {
    // The second window learns that the letter is held before it learns of the end, in the order
    // in which a send goes.
    second.hear({ kind: 'held', draftId: 'one', isHeld: true });
    await pass(10);
    post.end('ann', 'one', 'sent');
    return true;
  });
  await pass(20_000);
  // After 20 seconds the sending window is still open: the news of its own send does not close it,
  // only close() does.
  assert.deepEqual([closed, post.saved.size, post.kept.size], [['second sent elsewhere'], 0, 0]);
  await first.close();
  assert.deepEqual(closed, ['second sent elsewhere', 'first']);
});

test('a letter that was sent elsewhere while its own confirmation was open does not stay to be written in', async () => {
  const session = open();
  write(session, 'One');
  await session.sendBy(async () => {
    post.end('ann', 'one', 'sent');
    // False says that this window's confirmation sent nothing, but the post has reported the
    // letter as sent. The session has to follow the post.
    return false;
  });
  assert.deepEqual(closed, ['first sent elsewhere']);
});

test('words written in the moment in which the Outbox takes the letter go on as a new one', async () => {
  const session = open();
  const held = (isHeld: boolean) => session.hear({ kind: 'held', draftId: 'one', isHeld });
  write(session, 'Queued');
  await pass(400);
  // Written after the first text was kept and just before the letter is held, so these words are
  // not in what goes out.
  write(session, 'Queued, and more');
  held(true);
  await pass(100);
  // The hold is lifted before the end is told, so for a moment the letter looks like one that came
  // back.
  held(false);
  post.end('ann', 'one', 'sent');
  await pass(9000);
  const { draft, isHeld, notice } = session.snapshot();
  assert.deepEqual([bodyOf(session), isHeld, closed], ['<p>Queued, and more</p>', false, []]);
  assert.match(String(notice), /sent without what you wrote last/);
  // The only draft left bears the new id; under the old one a later save would bring back a letter
  // that was sent.
  assert.deepEqual([...post.saved.keys()], [`ann ${draft.draftId}`]);

  held(true);
  session.hear({ kind: 'held', draftId: draft.draftId, isHeld: true });
  // This time nothing was written in between, so the letter that went on ends with its send like
  // any other.
  post.end('ann', draft.draftId, 'sent');
  assert.deepEqual(closed, ['first sent elsewhere']);
});

test('a save that a failed send was in the way of is made up for', async () => {
  const session = open();
  write(session, 'One');
  post.refusals = { save: 'it is being sent' };
  // The send lasts longer than the delay of a save, so a save is due while the mailbox refuses it,
  // and then the send fails.
  await session.sendBy(async () => {
    await pass(9000);
    return false;
  });
  assert.notEqual(session.snapshot().saveState, 'failed');
  post.refusals = {};
  // No word is written in between: the missed save has to come by itself.
  await pass(9000);
  assert.equal(post.saved.size, 1);
});

test('files of the answered letter join it, and it neither leaves nor closes without them', async () => {
  // The test decides when the files arrive, so that it can try to send and to close before that.
  const { promise, resolve } = Promise.withResolvers<ArrivedFiles>();
  const session = open({
    mode: { kind: 'forward', source: SOURCE, accountId: 'ann' },
    coming: { count: 2, arrived: promise },
  });
  session.writeRecipients('to', [chipOf('bo@x.example', 'bo@x.example')]);
  assert.deepEqual(session.blocker(), { kind: 'coming', count: 2 });
  void session.close();
  await pass(100);
  assert.equal(endingOf(session).kind, 'close_failed');
  const file = { name: 'plan.pdf', mime: 'application/pdf', sizeBytes: 3, sha256: 'b'.repeat(64) };
  const logo = { ...SOURCE.inlineAttachments![0]!, sizeBytes: 3, sha256: 'c'.repeat(64) };
  resolve({ pictures: [logo], attachments: [{ ...file, id: 'f' }], areSomeMissing: false });
  await pass(10);
  // The arrival lifts the obstacle and also clears the failed closing, so the letter can be
  // written on.
  assert.deepEqual([session.blocker(), endingOf(session).kind], [null, 'open']);
  await pass(9000);
  assert.equal(post.saved.size, 1);
  // Emptied so that the draft found below can only come from the new message.
  post.saved.clear();
  // As a new message, after a send that nobody could confirm, it still has them.
  session.startAnew();
  session.know({ ...FACTS });
  void session.close();
  await pass(500);
  const [rfc822] = post.saved.values();
  // Each digest is one letter repeated 64 times, so the draft's text shows whether the file and
  // the picture are both in it.
  for (const digest of ['b', 'c']) assert.ok(rfc822!.includes(digest.repeat(64)), digest);
  assert.deepEqual([...post.saved.keys()], [`ann ${session.snapshot().draft.draftId}`]);
  assert.notEqual(session.snapshot().draft.draftId, 'one');
});

const files = (...names: string[]) => names.map((name) => new File(['one'], name));
const namesOf = (session: ComposerSession) => session.letter().attachments.map(({ name }) => name);

test('a letter waits for each file that is being read, and for none that its user has removed', async () => {
  const scan = Promise.withResolvers<PickAttachmentResult>();
  const { read } = post;
  // Three kinds of reading: one that never ends, one that ends when the test says so, and the
  // usual one, taken from the post before it is replaced.
  post.read = async (file) =>
    file.name === 'stick.pdf' ? new Promise(() => {}) : file.name === 'scan.pdf' ? scan.promise : read(file);
  const session = open();
  session.writeRecipients('to', [chipOf('bo@x.example', 'bo@x.example')]);
  session.writeSubject('Scans');
  write(session, 'Here they are');
  void session.addFiles(files('plan.pdf', 'scan.pdf', 'stick.pdf', 'last.pdf'));
  await pass(10);
  // Files are read one after another. While scan.pdf is being read, stick.pdf and last.pdf wait
  // behind it, which makes three.
  assert.deepEqual([namesOf(session), session.blocker()], [['plan.pdf'], { kind: 'coming', count: 3 }]);
  scan.resolve({ picked: [], dropped: [{ name: 'scan.pdf', reason: 'disk_full' }] });
  await pass(10);
  void session.close();
  await pass(5000);
  assert.equal(endingOf(session).kind, 'close_failed');
  // With scan.pdf dropped, the first in reading is stick.pdf, which would never end. Removing it
  // lets last.pdf have its turn, and no notice speaks of the removed file.
  session.removeFile(session.snapshot().reading[0]!.id);
  await pass(10);
  assert.deepEqual([namesOf(session), session.blocker()], [['plan.pdf', 'last.pdf'], null]);
  assert.equal(session.snapshot().attachNotice, '"scan.pdf" was not attached (the disk is full).');
  assert.equal(endingOf(session).kind, 'open');
  // Whoever closes a letter at once need not wait for its files.
  void session.addFiles(files('late.pdf'));
  void session.close();
  await pass(500);
  assert.match([...post.saved.values()].join(), /late\.pdf/);
  assert.deepEqual(closed, ['first']);
});

test('what joins a letter while it leaves stays, as another one', async () => {
  const session = open();
  write(session, 'Sent');
  await pass(9000);
  await session.sendBy(async () => {
    post.end('ann', 'one', 'sent');
    // Added after the post has reported the send and before sendBy returns, so the file can't have
    // gone out with the letter. It keeps the session alive under a new id.
    void session.addFiles(files('late.pdf'));
    return true;
  });
  await pass(9000);
  assert.deepEqual([namesOf(session), session.isOver(), closed], [['late.pdf'], false, []]);
  assert.match(String(session.snapshot().notice), /sent without what you wrote last/);
  assert.deepEqual([...post.saved.keys()], [`ann ${session.snapshot().draft.draftId}`]);
});

test('an answer outlives its mailbox: it can go on in another, be thrown away, or be kept here', async () => {
  const answer = () => open({ mode: { kind: 'reply', toAll: false, source: SOURCE, accountId: 'ann' } });
  const session = answer();
  write(session, 'One');
  await pass(9000);
  // From here the mailbox in which the answer was saved no longer exists for the session.
  session.know(factsOf(WORK));
  post.saved.clear();
  // Nobody is there any more to take these.
  post.refusals = { discard: 'unknown account' };
  write(session, 'Two');
  session.chooseSender('work', 'ann@work.example');
  await pass(9000);
  // The move must not ask for a discard in the lost mailbox, where it could only be refused.
  assert.deepEqual([post.draftsIn('work'), post.tasks.includes('discard_draft')], [['Re: Boards'], false]);
  post.refusals = {};
  void session.discard();
  await pass(500);
  assert.deepEqual([endingOf(session).kind, post.saved.size, post.kept.size], ['closed', 0, 0]);

  const other = answer();
  write(other, 'Three');
  other.know(factsOf(WORK));
  // Without a move the discard is refused because the account is unknown, and that refusal must
  // not keep the letter open.
  post.refusals = { discard: 'unknown account' };
  void other.discard();
  await pass(500);
  assert.equal(endingOf(other).kind, 'closed');
});

const content = (...reasons: string[]) => ({ kind: 'content', reasons });
/**
 * Every row starts from a letter that can leave and changes one thing. A last column replaces the
 * known accounts where the sender is the matter.
 */
const blockers: [
  name: string,
  change: (session: ComposerSession) => void,
  blocker: object | null,
  facts?: ComposerFacts,
][] = [
  ['nothing', () => {}, null],
  ['half an address beside a whole one', (session) => session.typeRecipient('cc', 'mat'), null],
  [
    'a recipient that is no address',
    (session) => session.writeRecipients('cc', [chipOf('mat', 'mat')]),
    content('invalid_recipient'),
  ],
  ['nobody at all', (session) => session.writeRecipients('to', []), content('no_recipients')],
  [
    'nobody but a typed address',
    (session) => {
      session.writeRecipients('to', []);
      // An address still in the field counts once it is whole. Half of one is passed over, but
      // made into a chip it blocks the letter.
      session.typeRecipient('to', 'bo@x.example');
    },
    null,
  ],
  [
    'more recipients than can be shown',
    (session) => session.writeRecipients('bcc', Array(26).fill(chipOf('bo@x.example', 'bo@x.example'))),
    { kind: 'crowd' },
  ],
  ['no words', (session) => write(session, ''), content('empty_body')],
  ['no subject', (session) => session.writeSubject(' '), content('no_subject')],
  [
    'a subject that is not wanted',
    (session) => {
      session.writeSubject('');
      // The grant lifts just this objection; the subject stays empty.
      session.grant('allowNoSubject');
    },
    null,
  ],
  ['an unknown mailbox', () => {}, { kind: 'sender', reason: 'no_send_identity' }, factsOf()],
];

for (const [name, alter, blocker, facts] of blockers) {
  test(`whether a letter can leave: ${name}`, () => {
    const session = open({}, facts);
    // Recipient, subject and body are filled in first, so a blocker can come only from the change
    // or from the facts.
    session.writeRecipients('to', [chipOf('bo@x.example', 'bo@x.example')]);
    session.writeSubject('Boats');
    write(session, 'One');
    alter(session);
    assert.deepEqual(session.blocker(), blocker);
  });
}

test('a letter for a mailbox in the cloud lies on this computer until it is sent, and a full disk is said', async () => {
  const session = open({ accountId: 'platform:7' }, factsOf(accountOf('platform:7', 'ann@cloud.example')));
  write(session, 'One');
  await pass(20_000);
  // For such a mailbox 'journaled' is as far as it goes: even after 20 seconds there is no task,
  // and nothing counts as unsaved.
  assert.deepEqual([session.snapshot().saveState, session.hasUnsaved(), post.tasks], ['journaled', false, []]);
  post.refusals = { keep: true };
  write(session, 'Two');
  await pass(400);
  // With the computer's copy refused, the new words are nowhere but in the window, so closing has
  // to fail as well.
  assert.deepEqual([session.snapshot().saveState, session.hasUnsaved()], ['failed', true]);
  void session.close();
  await pass(100);
  assert.equal(endingOf(session).kind, 'close_failed');
  post.refusals = {};
  void session.close();
  await pass(100);
  // Unlike a letter that went to a mailbox, this one leaves its kept copy behind after closing, as
  // that is the only one. The next letter can offer to restore it.
  assert.deepEqual([closed, post.kept.get('one')?.bodyHtml, post.tasks], [['first'], '<p>Two</p>', []]);

  const next = open({ draftId: 'two' });
  await next.lookForRest(() => true);
  assert.equal(next.snapshot().restorable?.draftId, 'one');
});

test('one notice at a time tells of a letter that stays on this computer, and none while it is written on', async () => {
  const facts = factsOf(accountOf('platform:7', 'ann@cloud.example'));
  // The notices are shared by all letters, so the second round begins with the one left by the
  // first. Writing has to clear it before two closings again leave just one.
  for (const subject of ['One', 'Two']) {
    const letters = [
      open({ accountId: 'platform:7' }, facts),
      open({ draftId: 'two', accountId: 'platform:7' }, facts),
    ];
    letters.forEach((letter) => letter.writeSubject(subject));
    assert.deepEqual(toasts.snapshot(), []);
    for (const letter of letters) void letter.close();
    await pass(100);
    assert.equal(toasts.snapshot().length, 1);
  }
});

test('a letter that goes from a mailbox to one in the cloud leaves no draft behind', async () => {
  const session = open();
  write(session, 'One');
  await pass(9000);
  assert.equal(post.saved.size, 1);
  // The old mailbox loses its draft, though the new one takes none. The letter then exists only as
  // the kept copy, which names the new account.
  session.chooseSender('platform:7', 'ann@cloud.example');
  await pass(400);
  void session.save();
  await pass(100);
  assert.deepEqual([post.saved.size, [...post.kept.values()].map(({ accountId }) => accountId)], [0, ['platform:7']]);
});
