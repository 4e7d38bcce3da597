/*
 * Leads the desk of a window through whole stories: letters are opened, written in, folded,
 * confirmed and closed, and then its snapshot, the notices and what has reached the test post are
 * compared with what should be there. Before each test a new post is made and startWindow joins it
 * to a host and a desk; a test that calls startWindow again keeps the post, and so meets what the
 * earlier window left behind. Time is faked and moves by `pass`, so calls that need time are
 * started with `void` and end during a later `pass`. Tests steer a running desk by changing
 * `undoMs`, `typed` and fields of the post such as `consent`, `outcome` and `refusals`.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, onTestFinished, test, vi } from 'vitest';
import { describeRejection } from '../../shared/sending/sendWords.ts';
import { claimFocus, followSteps } from '../focus.ts';
import { toasts } from '../toast/toasts.ts';
import { createComposerHost, type ComposerHost } from './composerHost.ts';
import type { ArrivedFiles, ComposeMode } from './draft.ts';
import { createLetterDesk, type LetterDesk, type OpenLetter } from './letterDesk.ts';
import { chipOf } from './model/recipients.ts';
import { accountOf, createTestPost, factsOf, type TestPost } from './testPost.ts';
import type { TypedWords } from './typedAhead.ts';

/**
 * One mailbox with a second address to send from. The account "platform:7" that some tests choose
 * is not among these until they make it known.
 */
const FACTS = factsOf(accountOf('ann', 'ann@home.example', 'sales@home.example'));
const NEW: ComposeMode = { kind: 'new' };
const mailto = (subject: string): ComposeMode => ({
  kind: 'mailto',
  seed: { to: ['bo@x.example'], cc: [], bcc: [], subject, body: 'Hello' },
});

let post: TestPost;
let host: ComposerHost;
let desk: LetterDesk;
let remembered: string[];
/** By keys that were pressed before there was a letter to take them. */
let typed: TypedWords;
/**
 * The desk asks for this through a function, so a test may change it between two letters. Zero, as
 * each test begins, leaves no time to take a letter back.
 */
let undoMs: number;

/**
 * The async form lets promises settle between timers. It has to be awaited, or the checks behind
 * it run before anything has happened.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  // Dates and timers start from one fixed moment. A later vi.setSystemTime moves the date alone
  // and sets off no timer.
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 7) });
  post = createTestPost();
  remembered = [];
  typed = { words: '' };
  undoMs = 0;
  // Comes last, because the desk takes its ports from the post that was made above.
  startWindow();
});

/**
 * Puts a new host and desk in place of the former ones and leaves the post as it is. Without
 * `canFold` it stands for a window that holds a letter of its own.
 */
function startWindow(canFold = true): void {
  // Host and desk need each other. The host gets a function that looks `desk` up when a letter is
  // asked for, by which time the next statement has filled it.
  host = createComposerHost((...request) => (desk.open(...request), true));
  desk = createLetterDesk(
    {
      ...post.portsOf('window', (news) => desk.hear(news)),
      host,
      canFold,
      writerId: 'window',
      // Bodies come through unchanged, so a test finds in a letter what it put there.
      sanitize: (html) => html,
      activeAccountId: () => 'ann',
      rememberSender: (_, address) => remembered.push(address),
      bridge: post.bridge,
      marks: post.marks,
      undoWindowMs: () => undoMs,
      typedAhead: { arrive() {}, await: claimFocus, goElsewhere() {}, refuse() {}, typed: () => typed },
    },
    FACTS,
  );
}

afterEach(() => {
  toasts.clear();
  vi.useRealTimers();
});

/**
 * Needs an unfolded letter. Where there may be none, `subject` is the one to ask, which then gives
 * undefined.
 */
const open = () => desk.snapshot().unfolded!;
const subject = () => desk.snapshot().unfolded?.session.letter().subject;
const told = () => toasts.snapshot().map(({ message }) => message);
const phase = () => open().sending.snapshot().phase;
/**
 * Presses the button of the first notice in the list, and throws where there is none.
 */
const takeUpNext = () => toasts.act(toasts.snapshot()[0]!.id);
const HELD = 'A draft is still open.';

/** The open letter is about to leave, which keeps others waiting, until its user thinks better of it and writes on. */
async function hesitate(meanwhile: () => void): Promise<void> {
  const { consent } = post;
  const { sending, session } = open();
  // The question will be answered with no, so the letter comes back to be written in and is not
  // sent. What the post answered before is put back at the end.
  post.consent = { ok: false, reason: 'user_cancelled' };
  void sending.review();
  void sending.confirm();
  // Runs in the same turn as the confirmation, before any time has passed, so whatever it opens
  // meets a letter that is on its way.
  meanwhile();
  // Longer than the second that goes by until the question has its answer.
  await pass(1100);
  sending.closeReview();
  session.writeRecipients('cc', [chipOf('di@x.example', 'di@x.example')]);
  post.consent = consent;
}

test('the next letter takes the place of an untouched one, and leaves one with words in its bar', () => {
  desk.open(mailto('First'));
  desk.open(mailto('Second'));
  assert.deepEqual(stack(), ['[Second written]']);
  open().session.writeSubject('Second, written');
  desk.open(mailto('Third'));
  desk.fold();
  desk.open(NEW);
  // The empty subject is that of the new letter. Third was not written in and gave up its place
  // even from its bar, while Second stays. No notice was needed for any of it.
  assert.deepEqual([stack(), told()], [['[ written]', 'Second, written written'], []]);
});

test('the next letter waits for one that is being sent', async () => {
  desk.open(mailto('Second'));
  open().session.writeSubject('Second, written');
  await hesitate(() => {
    desk.open(mailto('Third'));
    desk.open(mailto('Fourth'));
  });
  // Two letters were asked for, yet one notice stands for both.
  assert.deepEqual([subject(), told()], ['Second, written', [HELD]]);

  // The open letter must be saved before another can take its place. As long as that is refused,
  // pressing the notice changes nothing, and the notice stays to be pressed again.
  post.refusals = { save: 'Full' };
  takeUpNext();
  await pass(200);
  assert.deepEqual([subject(), told()], ['Second, written', [HELD]], 'nobody has the open one yet');
  post.refusals = {};
  takeUpNext();
  await pass(200);
  // Fourth was asked for last and stands open. Second has gone to Drafts on the way.
  assert.deepEqual([subject(), told(), post.draftsIn('ann')], ['Fourth', [], ['Second, written']]);

  open().session.writeSubject('Fourth, written');
  await hesitate(() => desk.open(mailto('Fifth')));
  // Here nobody presses the notice: closing the letter that was in the way is enough to let Fifth
  // in.
  void open().session.close();
  await pass(200);
  assert.deepEqual([subject(), told()], ['Fifth', []]);
});

/** From now on only what is done by the returned function is done by the user. */
function watchKeys(): (act: () => void) => void {
  // A bare event target stands in for the page, which is enough to listen on. What followSteps
  // returns is called when the test ends, so that no test follows the keys of another.
  const page = new EventTarget();
  onTestFinished(followSteps(page as Document));
  // What the page does for a key is over before the next task.
  return (act) => {
    // Goes off for one key and is then gone. Dispatching is synchronous, so `act` has run by the
    // time the returned function is back.
    page.addEventListener('keydown', act, { once: true });
    // A plain Event has no `key`, so one is put on it.
    page.dispatchEvent(Object.assign(new Event('keydown'), { key: 'w' }));
  };
}

test('what was typed for letters that had to wait stands in them, whatever becomes of their turn', async () => {
  const press = watchKeys();
  const begin = (mode: ComposeMode, words: string) =>
    press(() => {
      // The desk opens the letter while only the first four characters are there, "cy@x" for
      // instance. The rest is then written into the same object, as by somebody who goes on
      // typing, and must arrive as well.
      typed = { words: words.slice(0, 4) };
      desk.open(mode);
      typed.words = words;
    });
  const source = { messageId: 'm', subject: 'Oars', from: 'bo@x.example', date: '', bodyHtml: '<p>Two?</p>' };
  const reply: ComposeMode = { kind: 'reply', toAll: false, accountId: 'ann', source };
  // Recipients, subject and the first line of the text. In an answer the quoted message stands
  // further down and is left out by this.
  const written = ({ session }: OpenLetter) => {
    const { to, subject } = session.letter();
    return [to.map(({ email }) => email).join(), subject, session.text().split('\n', 1)[0]];
  };
  begin(mailto('First'), '');
  press(() => open().session.writeSubject('First, written'));
  await hesitate(() => {
    begin(NEW, 'cy@x.example\tBoats\tTake one');
    begin(reply, 'see elm');
  });
  post.refusals = { save: 'Full' };
  press(takeUpNext);
  // A new object for the keys pressed after the notice. They belong behind what the answer already
  // has: "see elm" and " wood" make "see elm wood", though the first attempt to open it fails.
  typed = { words: ' wood' };
  await pass(200);
  post.refusals = {};
  press(takeUpNext);
  await pass(200);
  // The tabs led the first words through recipient, subject and text. The answer had its recipient
  // and subject already, so all of its words went into the text.
  assert.deepEqual(desk.snapshot().letters.map(written), [
    ['bo@x.example', 'Re: Oars', 'see elm wood'],
    ['cy@x.example', 'Boats', 'Take one'],
  ]);
  assert.equal(subject(), 'Re: Oars');

  await hesitate(() => begin(NEW, 'di@x.example'));
  // The last letter is still waiting for its turn at this point. Saving the rest has to include
  // it, although it was not opened.
  void desk.saveRest();
  await pass(200);
  // The empty subject belongs to the letter that waited and has just a recipient. Sets are
  // compared, since the order in which drafts are saved does not matter.
  assert.deepEqual(
    [desk.hasUnsaved(), new Set(post.draftsIn('ann'))],
    [false, new Set(['First, written', 'Boats', 'Re: Oars', ''])],
  );
});

test('a letter that waited opens for whoever chose it, and comes in a bar when they only closed the one before', async () => {
  const press = watchKeys();
  const writeTwo = async (first: string, next: string) => {
    press(() => {
      desk.open(mailto(first));
      open().session.writeSubject(`${first}, written`);
    });
    await hesitate(() => press(() => desk.open(mailto(next))));
  };
  const bars = () => desk.snapshot().letters.map(({ session }) => session.letter().subject);

  await writeTwo('First', 'Second');
  // First way: the notice is pressed and nothing else follows, so the letter unfolds.
  press(takeUpNext);
  await pass(200);
  assert.equal(subject(), 'Second');

  await writeTwo('Third', 'Fourth');
  // Second way: the user closes the open letter and asks for no other, so Fourth comes folded and
  // its notice is gone.
  press(() => void open().session.close());
  await pass(200);
  assert.deepEqual([subject(), bars(), told()], [undefined, ['Fourth'], []]);

  await writeTwo('Fifth', 'Sixth');
  press(takeUpNext);
  await pass(10);
  // Third way: the notice was pressed, but another key follows after ten milliseconds, before the
  // letter could open. Its user is busy elsewhere by then, so Sixth stays in a bar.
  press(() => {});
  await pass(200);
  assert.deepEqual([subject(), bars()], [undefined, ['Sixth', 'Fourth']]);
  // It takes no other letter's place, and none takes its own.
  press(() => desk.open(mailto('Seventh')));
  assert.deepEqual([subject(), bars()], ['Seventh', ['Seventh', 'Sixth', 'Fourth']]);
});

test('whoever closes a letter can begin the next one while it is saved, and has it back if that fails', async () => {
  desk.open(mailto('First'));
  open().session.writeSubject('First, written');
  // Not awaited: the letter must be out of the way at once, while saving it still needs the time
  // that passes below.
  void desk.close(open());
  assert.equal(subject(), undefined);
  desk.open(mailto('Second'));
  assert.deepEqual([subject(), told()], ['Second', []]);
  await pass(200);
  assert.deepEqual([desk.snapshot().letters.length, post.draftsIn('ann')], [1, ['First, written']]);

  open().session.writeSubject('Second, written');
  // Now the save fails, and no other letter is open. The closed one unfolds again and says why,
  // with its words in it.
  post.refusals = { save: 'Full' };
  void desk.close(open());
  await pass(200);
  assert.deepEqual([subject(), open().session.snapshot().ending.kind], ['Second, written', 'close_failed']);
});

test('a closed letter waits in its bar for files that come slowly, and lies in Drafts with them', async () => {
  const { read } = post;
  const { promise: slowly, resolve } = Promise.withResolvers<void>();
  // Reading is held up until `resolve` is called, and then goes on as the post does it.
  post.read = async (file) => {
    await slowly;
    return read(file);
  };
  // A second source of files that is slow by itself: those that arrive with the request to open
  // the letter. The close has to wait for both.
  const { promise: arrived, resolve: arrive } = Promise.withResolvers<ArrivedFiles>();
  desk.open(mailto('Scans'), { count: 1, arrived });
  void open().session.addFiles([new File(['one'], 'scan.pdf')]);
  void desk.close(open());
  // Lets a full minute pass, so that no timer can end the waiting, then looks for a letter that is
  // folded and still there.
  const isWaiting = async () => {
    await pass(60_000);
    return subject() === undefined && desk.snapshot().letters.length === 1;
  };
  assert.ok(await isWaiting());
  resolve();
  // The added file has been read by now, but the others have not arrived, so the letter must go on
  // waiting.
  assert.ok(await isWaiting());
  arrive({ pictures: [], attachments: [], areSomeMissing: false });
  await pass(500);
  assert.equal(desk.snapshot().letters.length, 0);
  assert.match([...post.saved.values()].join(), /scan\.pdf/);
});

test('a letter that cannot be answered leaves the open one as it was', () => {
  desk.open(mailto('First'));
  const source = { messageId: 'm', subject: 'Lost', from: 'bo@x.example', date: '', bodyHtml: '' };
  // The source is said to have had a body, yet none came with it. Such an answer is turned down
  // with one notice, and First stays open although it was untouched and would otherwise have given
  // up its place.
  desk.open({ kind: 'reply', toAll: false, accountId: 'ann', source: { ...source, sourceHadBody: true } });
  assert.deepEqual([subject(), told().length], ['First', 1]);
  open().session.writeSubject('First, written');
  // First is not merely visible: the host still leads its keys to it.
  assert.ok(host.pressReview());
  assert.equal(phase(), 'previewing');
});

test('a letter is asked about once and sent once, and no draft of it stays', async () => {
  desk.open(mailto('Boats'));
  open().session.typeRecipient('cc', 'mat');
  host.pressReview();
  assert.equal(phase(), 'composing', 'half an address is no recipient');
  assert.deepEqual(open().session.blocker(), { kind: 'content', reasons: ['invalid_recipient'] });
  open().session.writeRecipients('cc', [chipOf('mat@x.example', 'mat@x.example')]);
  open().session.chooseSender('ann', 'sales@home.example');
  void open().sending.review();
  const { session, sending } = open();
  void sending.confirm();
  // A second press changes nothing; further down the post has been asked a single question.
  // Closing the preview in the same breath does not call the confirmation back either.
  void sending.confirm();
  sending.closeReview();
  await pass(1500);
  assert.equal(phase(), 'confirming');
  // Neither a key nor another letter gets in between.
  void session.close();
  desk.open(NEW);
  takeUpNext();
  await pass(10);
  assert.deepEqual([subject(), told()], ['Boats', [HELD]]);
  await pass(1000);
  assert.deepEqual([phase(), post.questions, remembered], ['sent', ['Boats'], ['sales@home.example']]);
  await pass(20_000);
  // Long after sending, neither the mailbox nor this device holds a draft of what has left.
  assert.deepEqual([post.saved.size, post.kept.size], [0, 0]);
  void session.close();
  await pass(10);
  assert.deepEqual([subject(), told()], ['', []]);
});

test('a letter that waits in the Outbox since an earlier session does not leave from the mailbox it was taken from', async () => {
  const removed: string[] = [];
  desk.open(mailto('Boats'));
  const { draftId } = open().session.letter();
  // The Outbox holds this very draft and one of another letter. Changing the sender to another
  // mailbox must take out the first and leave the second alone.
  post.bridge.live.outboxList = async () => [{ id: draftId }, { id: 'other' }];
  post.bridge.live.outboxRemove = async (id) => removed.push(id);
  open().session.chooseSender('work', 'ann@work.example');
  open().session.writeSubject('Oars');
  await pass(10);
  assert.deepEqual(removed, [draftId]);
});

test('a letter of which nobody knows whether it arrived goes on as another one', async () => {
  post.outcome = { ok: false, rejectedReason: 'post_transport_uncertain' };
  desk.open(mailto('Boats'));
  const { draftId } = open().session.letter();
  const { sending, session } = open();
  void sending.review();
  void sending.confirm();
  await pass(3500);
  assert.equal(phase(), 'rejected');
  // The letter may have arrived, so it goes on under a new draft id. Nobody is asked at this
  // point: the one question is that of the first attempt.
  sending.sendAsNew();
  assert.deepEqual([phase(), subject(), post.questions.length], ['composing', 'Boats', 1]);
  assert.notEqual(session.letter().draftId, draftId);
});

test('the review says what will leave, also when another window has written on', async () => {
  desk.open(mailto('Boats'));
  const { session, sending } = open();
  void session.keep();
  await pass(10);
  void sending.review();
  await pass(100);
  const [kept] = post.kept.values();
  // The same draft as another window would announce it: a different `writerId`, a later subject
  // and the present time. The preview is already open and has to follow.
  const changed = { ...kept!, subject: 'Boats and oars', writerId: 'other', savedAt: Date.now() };
  session.hear({ kind: 'changed', draft: changed });
  const state = sending.snapshot();
  assert.equal(state.phase === 'previewing' && state.preview.subject, 'Boats and oars');
});

test('what the mailbox refuses for good is not offered for sending', async () => {
  post.refusals = { save: 'provider rejected the request: Graph HTTP 400 (too long)' };
  desk.open(mailto('Boats'));
  open().session.writeSubject('Boats, written');
  void open().sending.review();
  await pass(100);
  const state = open().sending.snapshot();
  // The reason that the mailbox gave must reach the user, here by its number. Once the refusal is
  // lifted, the same letter can be previewed after all.
  assert.match(state.phase === 'rejected' ? describeRejection(state.reason, 'idle') : '', /400/);
  open().sending.closeReview();
  post.refusals = {};
  void open().sending.review();
  await pass(100);
  assert.equal(phase(), 'previewing');
});

test('a letter of an earlier run comes back, and two versions of one draft both stay', async () => {
  desk.open(mailto('Boats'));
  open().session.writeSubject('Boats, before the crash');
  // Time enough for the text to be kept on this device, though not yet in the mailbox. `kept` is
  // what the next window finds.
  await pass(400);
  const [kept] = [...post.kept.values()];
  open().session.leave();
  startWindow();
  await pass(10);
  const { to, cc, bcc, attachments, inlineParts, bodyHtml, fromAddress, draftId } = kept!;
  const seed = { to, cc, bcc, attachments, inlineParts, bodyHtml, fromAddress, subject: 'Boats, saved' };
  // The mailbox has the same draft with another subject. The letter opens as it was asked for and
  // offers the kept text beside it, and neither replaces the other.
  desk.open({ kind: 'draft', draftId, accountId: 'ann', seed });
  await pass(10);
  assert.equal(open().session.snapshot().restorable?.subject, 'Boats, before the crash');
  const { key } = open();
  open().session.writeSubject('Boats, written on');
  void desk.restoreRest();
  await pass(500);
  // The restored text is a letter of its own, not new words in the open one.
  assert.notEqual(open().key, key);
  // What was being written waits in its bar, and offers nothing that is open.
  assert.deepEqual(stack(), ['[Boats, before the crash written]', 'Boats, written on written']);
  const { letters } = desk.snapshot();
  assert.equal(letters[1]!.session.snapshot().restorable, null);
  // Both are closed from the snapshot taken above. They shared a draft at first, and yet two
  // drafts must come of them, with nothing left on this device.
  for (const { session } of letters) void session.close();
  await pass(500);
  assert.deepEqual(new Set(post.draftsIn('ann')), new Set(['Boats, before the crash', 'Boats, written on']));
  assert.equal(post.kept.size, 0);
});

/** Everything of this window, as its bars stand; the unfolded one in brackets. */
const stack = () => {
  const { letters, unfolded } = desk.snapshot();
  return letters.map((letter) => {
    // A letter without a subject leaves a blank in front, as in "[ written]". The last word is the
    // state of its sending, and "written" is also that of an untouched letter.
    const line = `${letter.session.letter().subject} ${letter.sending.progress.snapshot().kind}`;
    return letter === unfolded ? `[${line}]` : line;
  });
};
/**
 * The first in the list with this subject; a test that uses it gives its letters different ones.
 */
const letter = (subject: string) =>
  desk.snapshot().letters.find(({ session }) => session.letter().subject === subject)!;

/** Writes and confirms it; a second later the user has said yes. */
async function send(subject: string): Promise<void> {
  desk.open(mailto(subject));
  open().session.writeSubject(subject);
  void open().sending.review();
  void open().sending.confirm();
  // Just past the second that the yes takes. With a longer `undoMs` the letter is now held and can
  // still be taken back.
  await pass(1010);
}

test('a letter that could not leave is seen below the one that is being written, whatever else is on its way', async () => {
  undoMs = 5000;
  post.outcome = { ok: false, rejectedReason: 'provider_refused', engineMessage: '550 no such user' };
  await send('First');
  // Changed after First was confirmed, which must keep its five seconds. Eight seconds after Third
  // is begun these are over and First has failed, while Second is held for a minute.
  undoMs = 60_000;
  await send('Second');
  desk.open(mailto('Third'));
  open().session.writeSubject('Third');
  await pass(8000);
  assert.deepEqual(stack(), ['[Third written]', 'Second held', 'First failed']);
});

test('a letter that is taken up again while it is being saved stays, with what is written then', async () => {
  desk.open(mailto('Boats'));
  open().session.writeSubject('Boats today');
  const { session } = open();
  void desk.close(open());
  assert.deepEqual(stack(), ['Boats today written']);
  // The save that began with closing is still under way. Taking the letter up again has to cancel
  // the closing, or it would vanish with the new words once the save is done.
  desk.unfold(letter('Boats today'));
  session.writeSubject('Boats at noon');
  await pass(60_000);
  assert.deepEqual(stack(), ['[Boats at noon written]']);
  assert.equal(session.hasUnsaved(), false);
  void desk.close(open());
  await pass(1000);
  assert.deepEqual(stack(), []);
});

test('the last bar goes from under no letter that is being written: its buttons would move', async () => {
  undoMs = 1000;
  await send('First');
  await send('Second');
  desk.open(mailto('Third'));
  open().session.writeSubject('Third');
  await pass(20_000);
  // Both have left long ago. First's bar could go, but the last one stays for as long as Third is
  // open, and folding Third removes it at once.
  assert.deepEqual(stack(), ['[Third written]', 'Second left']);
  desk.fold();
  assert.deepEqual(stack(), ['Third written']);
});

test('confirmed letters fold and keep no other waiting; each can be taken back, and says when it has left', async () => {
  undoMs = 10_000;
  await send('First');
  await send('Second');
  assert.deepEqual(stack(), ['First held', 'Second held']);
  desk.open(mailto('Third'));
  open().session.writeSubject('Third');
  desk.takeBack(letter('First'));
  // First can be written in again, while Second keeps its place and its own time. Opening Third
  // brought no notice, since held letters are folded already.
  assert.deepEqual([stack(), told()], [['[Third written]', 'First written', 'Second held'], []]);

  // One second more than the time for taking back, so Second has left. First was taken back and
  // stays.
  await pass(11_000);
  assert.deepEqual(stack(), ['[Third written]', 'First written', 'Second left']);
  desk.pointAt(true);
  await pass(5000);
  assert.equal(stack().length, 3, 'nothing goes from under the pointer');
  // The bar was due to go while the pointer was there, so it goes now, without further time.
  desk.pointAt(false);
  assert.deepEqual(stack(), ['[Third written]', 'First written']);
  desk.unfold(letter('First'));
  // First was asked about before it was taken back, which adds no question and takes none away.
  assert.deepEqual(
    [stack(), post.questions],
    [
      ['Third written', '[First written]'],
      ['First', 'Second'],
    ],
  );
});

test('a letter that could not leave unfolds by itself, but never over another one', async () => {
  undoMs = 5000;
  post.outcome = { ok: false, rejectedReason: 'provider_refused', engineMessage: '550 no such user' };
  await send('First');
  await pass(6500);
  // Nobody asked for the letter that unfolds here, and the snapshot says so.
  assert.deepEqual([stack(), desk.snapshot().isAskedFor], [['[First failed]'], false]);
  // The same letter is tried again and fails again, this time with Second being written, so it
  // stays in its bar.
  void open().sending.review();
  void open().sending.confirm();
  await pass(1010);
  desk.open(mailto('Second'));
  open().session.writeSubject('Second');
  await pass(6500);
  assert.deepEqual(stack(), ['[Second written]', 'First failed']);
});

test('a letter that could not leave keeps no other waiting once it is folded', async () => {
  undoMs = 5000;
  post.outcome = { ok: false, rejectedReason: 'provider_refused', engineMessage: '550 no such user' };
  await send('First');
  await pass(6500);
  desk.fold();
  desk.open(mailto('Second'));
  assert.deepEqual([stack(), told()], [['[Second written]', 'First failed'], []]);
});

test('a letter that the Outbox has taken says so and goes', async () => {
  undoMs = 5000;
  post.outcome = { ok: false, rejectedReason: 'engine_unavailable' };
  await send('First');
  await pass(6500);
  // The engine could not be reached, so the letter lies in the Outbox. Its bar says this for a few
  // seconds and then goes by itself.
  assert.deepEqual([stack(), post.outbox.length], [['First in_outbox'], 1]);
  await pass(4000);
  assert.deepEqual(stack(), []);
});

test('a letter in a window of its own leaves it once it is sent, also from the Outbox, and stays while it waits there', async () => {
  undoMs = 5000;
  startWindow(false);
  await send('First');
  // The letter is held, so closing it must leave it there with a notice. It can be awaited without
  // passing time because nothing has to be saved for it.
  await desk.close(open());
  assert.match(open().session.snapshot().notice!, /about to be sent/);
  await pass(6500);
  assert.deepEqual([stack(), open().session.snapshot().notice], [['[First left]'], null]);
  await pass(4000);
  assert.deepEqual(stack(), []);

  post.outcome = { ok: false, rejectedReason: 'engine_unavailable' };
  await send('Second');
  await pass(11_000);
  assert.deepEqual(stack(), ['[Second in_outbox]']);
  // The Outbox reports that it has sent the letter. Until then eleven seconds were not enough to
  // make it go; now it goes at once.
  post.end('ann', open().session.snapshot().draft.draftId, 'sent');
  assert.deepEqual(stack(), []);
});

test.for([
  ['offline: mail.example: network is unreachable', 'it’ll send when you’re back online.'],
  ['temporarily unavailable: mail.example: connection refused', 'Tavren Mail tries again on its own.'],
])('a letter in the Outbox is called offline only where that is so: %s', async ([engineMessage, promise]) => {
  post.outcome = { ok: false, rejectedReason: 'pre_transport', engineMessage: `pre_transport: ${engineMessage}` };
  await send('First');
  await pass(1000);
  // The same rejection has two causes, and the engine's message alone tells them apart. Being back
  // online is promised just for the network that can't be reached.
  assert.equal(letter('First').sending.handOver.snapshot().line, `Saved to Outbox — ${promise}`);
});

test('an open letter that the Outbox gives up says so, until somebody has it tried again', async () => {
  post.outcome = { ok: false, rejectedReason: 'pre_transport', engineMessage: 'pre_transport: connection refused' };
  await send('First');
  await pass(1000);
  const { sending } = letter('First');
  const line = () => sending.handOver.snapshot().line;
  // Following gives back the function that ends it, which is called when the test is over.
  onTestFinished(sending.followOutbox());
  const lines = [];
  // The third status shows that giving up is not final: once the item is queued again, the line
  // returns to its first wording. Fifteen seconds let the letter look at the Outbox again.
  for (const status of ['queued', 'failed', 'queued']) {
    post.outbox = post.outbox.map((item) => ({ ...item, status }));
    await pass(15_000);
    lines.push(line());
  }
  const waits = 'Saved to Outbox — Tavren Mail tries again on its own.';
  assert.deepEqual(lines, [waits, 'Not sent — it stays in the Outbox until you retry it there.', waits]);
});

test('those whose yes has expired are asked about one after another, and never in the middle of a letter', async () => {
  undoMs = 5000;
  // The yes is good for a minute. Setting the clock on by an hour lets it expire while both
  // letters are held, without setting off their timers.
  post.consent = { ok: true, token: 'yes', expiresAt: Date.now() + 60_000 };
  await send('First');
  await send('Second');
  desk.open(mailto('Third'));
  open().session.writeSubject('Third');
  vi.setSystemTime(Date.now() + 3_600_000);
  await pass(8000);
  assert.deepEqual(letter('First').sending.progress.snapshot(), { kind: 'held', isAwaitingYes: true });
  // Still the two questions from confirming: while Third is being written nobody is asked anew.
  assert.equal(post.questions.length, 2);

  void letter('Third').session.close();
  await pass(100);
  // Changed before the next question comes up. First is turned down and unfolds to be written in,
  // which in turn keeps Second from being asked about.
  post.consent = { ok: false, reason: 'user_cancelled' };
  await pass(3000);
  assert.deepEqual([post.questions.slice(2), stack()], [['First'], ['[First written]', 'Second held']]);
  post.consent = { ok: true, token: 'yes' };
  desk.fold();
  await pass(4000);
  assert.deepEqual(
    [post.questions.slice(2), stack()],
    [
      ['First', 'Second'],
      ['First written', 'Second left'],
    ],
  );
});

test('a confirmed letter leaves as it was confirmed, whatever becomes known of its mailbox meanwhile', async () => {
  undoMs = 5000;
  await send('First');
  const renamed = accountOf('ann', 'ann@home.example', 'sales@home.example');
  // Arrives while the letter is held. A new name for the sender must neither change what was
  // confirmed nor lead to another question.
  desk.know(factsOf({ ...renamed, importedDisplayName: 'Ann Harbour' }));
  await pass(6500);
  assert.deepEqual([post.questions, stack()], [['First'], ['First left']]);
});

test('a letter that the Outbox has just taken can be opened anew at once', async () => {
  undoMs = 5000;
  post.outcome = { ok: false, rejectedReason: 'engine_unavailable' };
  await send('First');
  await pass(6500);
  const { draftId, bodyHtml, fromAddress } = letter('First').session.letter();
  const seed = { to: ['bo@x.example'], cc: [], bcc: [], subject: 'First', bodyHtml, fromAddress };
  // The same draft id as the letter whose bar is still there. When that bar goes a few seconds
  // later, it must not take the newly opened letter with it.
  desk.open({ kind: 'draft', draftId, accountId: 'ann', seed: { ...seed, attachments: [], inlineParts: [] } });
  open().session.writeSubject('First, corrected');
  await pass(5000);
  assert.deepEqual(stack(), ['[First, corrected written]']);
});

test('what was written in the last seconds is in Drafts before the window goes, or named where it can lie nowhere; an untouched letter is not', async () => {
  desk.open(NEW);
  assert.equal(desk.hasUnsaved(), false);
  open().session.writeSubject('Begun');
  assert.equal(desk.hasUnsaved(), true);
  // Neither this device nor the mailbox takes the letter, so it can only be named.
  post.refusals = { keep: true, save: 'database or disk is full' };
  // Held as a promise, since the answer needs time to pass. The second one is asked with the
  // refusals lifted and must name nothing.
  const lost = desk.unsavable();
  await pass(200);
  post.refusals = {};
  const nothing = desk.unsavable();
  await pass(200);
  assert.deepEqual([await lost, await nothing], [['Begun'], []]);
  void desk.saveRest();
  await pass(200);
  assert.deepEqual([post.draftsIn('ann'), desk.hasUnsaved()], [['Begun'], false]);
  open().session.writeSubject('Thrown away');
  void open().session.discard();
  // Counts as soon as the letter is thrown away, before the discarding is done. The next window
  // must not offer it either.
  assert.equal(desk.hasUnsaved(), false);
  await pass(200);
  startWindow();
  await desk.offerRest();
  assert.deepEqual(told(), []);
});

test('the rest of an earlier run is offered in one place, by an open letter or a notice, though the clock was set back', async () => {
  desk.open(NEW);
  open().session.writeSubject('Left behind');
  await pass(400);
  // A day back, so what was kept seems to come from the future. It has to be offered all the same.
  vi.setSystemTime(Date.now() - 86_400_000);
  startWindow();
  await desk.offerRest();
  assert.deepEqual(told().length, 1);
  desk.open(NEW);
  await pass(100);
  // The open letter takes the offer over and the notice goes, so that it isn't made twice.
  assert.deepEqual([told(), open().session.snapshot().restorable?.subject], [[], 'Left behind']);
  open().session.writeSubject('Written now');
  await pass(400);
  desk.declineRest();
  await pass(10);
  assert.equal(open().session.snapshot().restorable, null);
});

test('how many kept drafts are damaged is told where others are offered, until their user has taken note', async () => {
  post.unreadable = 2;
  await desk.offerRest();
  assert.match(told().join(), /^2 drafts that were kept on this device can’t be read/);
  desk.open(NEW);
  await pass(10);
  const shown = () => open().session.snapshot().unreadable;
  assert.deepEqual([told(), shown()], [[], 2]);
  // Takes note of these two. A new window with the same number stays silent, while a third damaged
  // draft is told about again.
  desk.noteUnreadable(2);
  await pass(10);
  assert.equal(shown(), 0);
  startWindow();
  await desk.offerRest();
  assert.deepEqual(told(), []);
  post.unreadable = 3;
  await desk.offerRest();
  assert.equal(told().length, 1);
});

test('a letter that lies on this computer alone can always be found again, behind newer ones too', async () => {
  for (const subject of ['Older', 'Newer']) {
    desk.open(NEW);
    // Without this account among those known, the letters have no mailbox to be saved in and are
    // kept on this device.
    open().session.chooseSender('platform:7', 'ann@cloud.example');
    open().session.writeSubject(subject);
    await pass(400);
    void desk.close(open());
    await pass(200);
  }
  startWindow();
  await desk.offerRest();
  assert.match(told().join(), /not sent yet: “Newer”/);
  await pass(20_000);
  assert.deepEqual(told(), []);
  const offered = () => open().session.snapshot().restorable?.subject;
  // The second round shows that declining lasts for one letter: the next one offers Newer and then
  // Older again, until nothing is left.
  for (let letters = 0; letters < 2; letters++) {
    desk.open(NEW);
    await pass(10);
    const seen = [offered()];
    for (let declined = 0; declined < 2; declined++) {
      desk.declineRest();
      await pass(10);
      seen.push(offered());
    }
    assert.deepEqual(seen, ['Newer', 'Older', undefined]);
    void desk.close(open());
    await pass(200);
  }
});

test('a letter whose own window is gone is no longer said to be there', () => {
  desk.open(mailto('First'));
  const letter = open();
  desk.moveOut(letter);
  const isElsewhere = () => desk.snapshot().elsewhere.has(letter);
  assert.equal(isElsewhere(), true);
  // The news carries the draft id, by which the desk finds the letter. It stays in the list and
  // merely counts as here again.
  desk.hear({ kind: 'moved_back', draftId: letter.session.snapshot().draft.draftId });
  assert.deepEqual([isElsewhere(), desk.snapshot().letters], [false, [letter]]);
});

test('with the user of the cloud go their letters for it, down to the last word, and no others', async () => {
  desk.open(mailto('Own mailbox'));
  open().session.writeSubject('Own mailbox, written');
  for (const subject of ['Put away', 'Cloud']) {
    desk.open(NEW);
    open().session.chooseSender('platform:7', 'ann@cloud.example');
    open().session.writeSubject(subject);
    // Leaves Cloud open with words that no timer has kept yet, unlike Put away, which was closed
    // and saved before.
    if (subject === 'Cloud') break;
    void desk.close(open());
    await pass(200);
    assert.match(told().join(), /“Put away” is kept/);
  }
  desk.hear({ kind: 'cloud_left' });
  await pass(400);
  assert.deepEqual([stack(), told()], [['Own mailbox, written written'], []]);
  // Gone from the window, but not lost: its last words are kept on this device.
  assert.ok([...post.kept.values()].some(({ subject }) => subject === 'Cloud'));

  undoMs = 10_000;
  // With the account known, a letter can now be confirmed for it. It is held for ten seconds when
  // the cloud is left, and must be kept instead of sent.
  desk.know(factsOf(...FACTS.accounts, accountOf('platform:7', 'ann@cloud.example')));
  desk.open(mailto('Confirmed'));
  open().session.chooseSender('platform:7', 'ann@cloud.example');
  void open().sending.review();
  void open().sending.confirm();
  await pass(1100);
  assert.ok(stack().includes('Confirmed held'));
  desk.hear({ kind: 'cloud_left' });
  await pass(20_000);
  assert.deepEqual(stack(), ['Own mailbox, written written']);
  assert.match(told().join(), /was not sent/);
  assert.ok([...post.kept.values()].some(({ subject }) => subject === 'Confirmed'));
});

const REFUSED = { ok: false, reason: 'no_jwt' };
/**
 * After 500 ms the question is still open or just put; after 3000 ms the yes is given and the
 * cloud is at work on its answer, which takes five seconds. The last pattern matches an empty
 * text, so no notice at all may come.
 */
const partings: [when: string, afterMs: number, undoMs: number, answer: object, told: RegExp][] = [
  ['is asked about it', 500, 0, REFUSED, /^A message was not sent/],
  ['is asked about one that can be taken back', 500, 10_000, { ok: true }, /^A message was not sent/],
  ['waits for a slow cloud', 3000, 0, REFUSED, /^A message was not sent/],
  ['waits for an answer that is lost', 3000, 0, { ok: false, reason: 'unknown' }, /^Nobody knows whether/],
  ['waits for one that has sent it', 3000, 0, { ok: true }, /^$/],
];

for (const [when, afterMs, lengthMs, answer, words] of partings) {
  test(`what becomes of a letter whose writer signs out while he ${when} is told`, async () => {
    post.bridge.live.platformSend = () => new Promise((done) => setTimeout(() => done(answer), 5000));
    undoMs = lengthMs;
    desk.know(factsOf(...FACTS.accounts, accountOf('platform:7', 'ann@cloud.example')));
    desk.open(mailto('Confirmed'));
    open().session.chooseSender('platform:7', 'ann@cloud.example');
    void open().sending.review();
    void open().sending.confirm();
    await pass(afterMs);
    desk.hear({ kind: 'cloud_left' });
    // The letter disappears at once in all five cases. What became of it is not said yet, since
    // the answer may still be on its way, and is told in the seconds that follow.
    assert.deepEqual([stack(), told()], [[], []]);
    await pass(20_000);
    assert.match(told().join(), words);
  });
}
