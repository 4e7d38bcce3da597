// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { AUTH_IPC, IPC } from '../../../bridge/channels.ts';
import type { ActionPreview, ActionSpec } from '../../connector/actions.ts';
import { type ConnectorError, disconnectedConnector, type TavrenConnector } from '../../connector/connector.ts';
import { SETTINGS_DEFAULTS } from '../../shared/settings/settingsFields.ts';
import { tavrenSession } from '../tavrenSession/tavrenSession.ts';
import { installTestBridge } from '../testBridge.ts';
import { CockpitView, type CockpitViewProps } from './CockpitView.tsx';

// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });

// The session is shared by the tests of this file, so each one ends signed out. The view is
// unmounted first, so nothing drawn has to follow that sign-out.
afterEach(async () => {
  cleanup();
  await tavrenSession.logout();
});

/**
 * Props of the view go in beside what the bridge should answer; open takes the two apart.
 */
interface Scene extends Partial<CockpitViewProps> {
  auth?: { signedIn: boolean } | 'unanswered';
  /**
   * Put over the standard answers of open, by channel.
   */
  answers?: Record<string, (...args: never[]) => unknown>;
}

/**
 * Installs the bridge before it draws, so the view finds its answers from the first moment. told
 * collects, in order, what the view hands outward: stored settings, drafts to preview and wishes
 * to sign in.
 */
function open({ auth = { signedIn: false }, answers, ...given }: Scene = {}) {
  const told: string[] = [];
  installTestBridge({
    [AUTH_IPC.tavrenAuthState]() {
      // A bridge that fails is another case than one that answers "signed out", and the view has
      // different words for it.
      if (auth === 'unanswered') throw new Error('gone');
      return { ...auth, platformSessionUsable: auth.signedIn };
    },
    [AUTH_IPC.tavrenLogout]: () => ({ ok: true }),
    [IPC.settingsSet](patch: object) {
      told.push(JSON.stringify(patch));
      // Answers as if the change had been stored.
      return { ...SETTINGS_DEFAULTS, ...patch };
    },
    ...answers,
  });
  const props: CockpitViewProps = {
    initialAutonomy: 'confirm',
    grantedEntitlements: ['tavren', 'ostrel'],
    onPreviewDraft: ({ id }) => void told.push(`draft of ${id}`),
    onSignInToTavren: () => void told.push('sign in'),
    ...given,
  };
  // Each change is laid over the first props, not over the change before it. change({}) therefore
  // draws again with what open was given.
  const { rerender } = render(<CockpitView {...props} />);
  return { told, change: (next: Partial<CockpitViewProps>) => rerender(<CockpitView {...props} {...next} />) };
}

/**
 * Told apart by kind, which only an error has.
 */
type Answer = { items: object[] } | ConnectorError;

/** Answers each question with the next of these, and the last one for good. */
function connectorThat(...answers: Answer[]) {
  const asked: string[] = [];
  const connector: TavrenConnector = {
    ...disconnectedConnector(),
    async briefGenerate({ account }) {
      // push returns the new length, so the first question takes answer 0. With two answers the
      // fifth question gives min(5, 2) - 1 = 1, the last one again.
      const answer = answers[Math.min(asked.push(account.accountId), answers.length) - 1]!;
      // The cast lets a test hand over items that are not complete by type.
      return 'kind' in answer ? { ok: false, error: answer } : { ok: true, value: answer as never };
    },
  };
  return { asked, connector };
}

/**
 * rest comes last, so it can also move the letter to another section.
 */
const letter = (id: string, rest: object = {}) => ({
  id,
  section: 'needs_response',
  title: `Answer ${id}`,
  why: 'Today',
  confidence: 'high',
  ...rest,
});
/**
 * Its kind is what the note puts in brackets, and what a test can look for.
 */
const UPSTREAM: ConnectorError = { kind: 'upstream', message: 'no line' };

// Three sessions in turn, each without a connector: signed out, not to be told, and signed in.
test('without an assistant it says why, follows the sign-in, and shows no brief', async () => {
  const { told } = open();
  await screen.findByRole('status', { name: 'Connect Tavren to enable AI' });
  fireEvent.click(screen.getByText('Sign in to Tavren'));
  assert.deepEqual([told, screen.queryByText('Needs response')], [['sign in'], null]);
  cleanup();

  open({ auth: 'unanswered' });
  // Makes the shared session ask the bridge that was just installed; act waits until the view has
  // drawn the result.
  await act(() => tavrenSession.reprobe());
  await screen.findByRole('status', { name: /^Couldn’t check your Tavren session/ });
  cleanup();

  open({ auth: { signedIn: true } });
  await act(() => tavrenSession.reprobe());
  await screen.findByRole('status', { name: 'Your daily brief is coming soon' });
  // Signs out under a drawn view, which has to go back to the offer without being opened again.
  await act(() => tavrenSession.logout());
  await screen.findByText('Connect Tavren to enable AI');
  assert.equal(screen.queryByText('Your daily brief is coming soon'), null);
});

// An empty brief means "You're clear." only for a mailbox that was asked about. With none there,
// nothing may be asked and nothing claimed.
test('it claims nothing of a mailbox that is not there, and says that one is clear', async () => {
  const { asked, connector } = connectorThat({ items: [] });
  const { change } = open({ connector, knownAccountCount: 0 });
  await screen.findByText('Connect an account to see your brief.');
  assert.deepEqual([asked, screen.queryByText('You’re clear.')], [[], null]);
  // The same view gets a mailbox, and the empty list of items now leads to the clear notice.
  change({ accountId: 'acc:a' });
  await screen.findByText('You’re clear.');
});

test('a first brief that fails says so, and one that is shown stays until the next one comes', async () => {
  // One answer for each question below: a failure, a brief, a failure over that brief, and the
  // next brief.
  const { connector, asked } = connectorThat({ kind: 'unauthorized' }, { items: [letter('a')] }, UPSTREAM, {
    items: [letter('b')],
  });
  const { told, change } = open({ connector, accountId: 'acc:a' });
  // Nothing was shown before, so the failure takes the whole place. That is the difference from
  // the note further down.
  const wall = await screen.findByRole('alert', { name: 'Couldn’t load your brief' });
  assert.match(wall.textContent, /unauthorized/);
  fireEvent.click(within(wall).getByText('Sign in again'));
  fireEvent.click(within(wall).getByText('Try again'));
  await screen.findByText('Answer a');
  // Signing in is handed outward once; trying again stays within the view.
  assert.deepEqual(told, ['sign in']);

  // The question for the second mailbox gets the upstream failure, while the cards of the first
  // one stay.
  change({ accountId: 'acc:b' });
  const note = await screen.findByText(/upstream/);
  assert.ok(screen.getByText('Answer a'));
  assert.equal(screen.queryByText('Couldn’t load your brief'), null);
  // Searched within the note, whose parent also holds the button.
  fireEvent.click(within(note.parentElement!).getByText('Try again'));
  await screen.findByText('Answer b');
  assert.equal(document.querySelector('.brief-stale'), null);
  // Each attempt asks for the mailbox chosen at that time: two for the first, two for the second.
  assert.deepEqual(asked, ['acc:a', 'acc:a', 'acc:b', 'acc:b']);
});

// Opened three times. The second brief equals the first and must go unmentioned; the third differs
// and must wait.
test('a brief is there again at once, and a newer one takes no card from whoever is at it', async () => {
  const first = { items: [letter('a', { threadId: 't' })] };
  const { connector } = connectorThat(first, first, { items: [letter('b')] });
  open({ connector, accountId: 'acc:a' });
  await screen.findByText('Answer a');
  cleanup();
  open({ connector, accountId: 'acc:a' });
  // getByText doesn't wait, so this also proves that the kept brief is there at the first draw.
  // The focus is what makes somebody be at the card.
  screen.getByText('Catch me up').focus();
  // Lets the pending answer come in. Without it the next line would pass simply because nothing
  // had arrived yet.
  await act(async () => {});
  assert.ok(!screen.queryByText('A newer brief is here.'));
  cleanup();
  open({ connector, accountId: 'acc:a' });
  screen.getByText('Catch me up').focus();
  await screen.findByText('A newer brief is here.');
  // The old card stays until the click, and only then does the newer one take its place.
  assert.ok(screen.getByText('Answer a'));
  fireEvent.click(screen.getByText('Show it'));
  assert.ok(screen.getByText('Answer b'));
});

test('a brief that stayed open overnight is told from today’s, which a click makes', async () => {
  // Only Date is replaced: the real timers have to run on, as the waiting queries need them. The
  // clock stands still, so the brief is made in the very millisecond of the opening, which Brief
  // counts as not older.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2030, 0, 7, 16, 40) });
  const { connector } = connectorThat({ items: [letter('a')] }, { items: [letter('b')] });
  const { change } = open({ connector, accountId: 'acc:a' });
  await screen.findByText('Answer a');
  assert.ok(!document.querySelector('.brief-stale'));
  vi.setSystemTime(new Date(2030, 0, 8, 8));
  // A new day alone draws nothing, so the view is drawn again with the same props.
  change({});
  // 7 January 2030 is a Monday. The brief is of another day, so its weekday goes before the time.
  screen.getByText('This is your brief of Monday, 16:40.');
  fireEvent.click(screen.getByText('Make today’s'));
  await screen.findByText('Answer b');
  assert.ok(!document.querySelector('.brief-stale'));
  vi.useRealTimers();
});

// Six letters, of which only the first has a draft and a thread.
test('as many letters are shown as wished, and each offers only what can be done', async () => {
  const items = [
    letter('a', { stagedDraftId: 'd', threadId: 't', sender: 'Bo Lind' }),
    ...['b', 'c', 'd', 'e', 'f'].map((id) => letter(id)),
  ];
  const { told } = open({ connector: connectorThat({ items }).connector, accountId: 'acc:a' });
  const needs = await screen.findByRole('region', { name: 'Needs response' });
  const cards = () => within(needs).getAllByRole('article').length;
  const slider = within(needs).getByRole<HTMLInputElement>('slider');
  // Five of the six are shown at first, and the slider goes from 3 to 7.
  assert.deepEqual([slider.min, slider.max, cards()], ['3', '7', 5]);
  fireEvent.change(slider, { target: { value: '3' } });
  // The label tells a screen reader in words what the short text shows as a fraction.
  assert.deepEqual([cards(), within(needs).getByLabelText('3 of 6 shown').textContent], [3, '3/6']);
  // Both buttons belong to the first letter. Its title is none, since open passes no
  // onOpenConversation, and the bare letters offer nothing.
  assert.deepEqual(
    within(needs)
      .getAllByRole('button')
      .map(({ textContent }) => textContent),
    ['Review draft', 'Catch me up'],
  );
  fireEvent.click(within(needs).getByText('Review draft'));
  assert.deepEqual(told, ['draft of a']);
});

/* Connected actions */

let lastMessage = 0;
/** Each its own: what was booked is remembered. */
const newSpec = (): ActionSpec => ({
  sourceMessageId: `m${++lastMessage}`,
  action: { kind: 'ostrel_journal_entry', tenant: 'Harbour', amount: 12.5, currency: 'EUR', account: 'Repairs' },
});

/**
 * Brings an action as far as its preview and stops short of the yes. undoes says for each undo in
 * turn whether it succeeds.
 */
async function openAction(answers: Scene['answers'] = {}, receipt: object = {}, undoes: boolean[] = [true]) {
  // A minute ahead, so the undo button counts down in two digits for as long as a test looks at
  // it.
  const inAMinute = new Date(Date.now() + 60_000).toISOString();
  const preview: ActionPreview = {
    intent: 'i',
    intentExpiresAt: inAMinute,
    humanSummary: 'Books an invoice',
    steps: ['Write it'],
    reversibility: { kind: 'reversible', undoUntil: inAMinute },
    requiredEntitlement: 'ostrel',
  };
  const undone: object[] = [];
  // The connector below proposes this spec twice under two ids. The view must make one card of it,
  // or the search for "Preview action" would fail on two matches.
  const item = letter('act', { section: 'connected_actions', actionSpec: newSpec() });
  const connector: TavrenConnector = {
    ...connectorThat({ items: [item, { ...item, id: 'again' }] }).connector,
    actionPreview: async () => ({ ok: true, value: preview }),
    async actionUndo(request) {
      // The length after push, less one, is the number of this undo. Past the end of the list it
      // finds undefined, which counts as a failure.
      const isDone = undoes[undone.push(request) - 1];
      return isDone ? { ok: true, value: {} as never } : { ok: false, error: { kind: 'unauthorized' } };
    },
  };
  const { told, change } = open({
    connector,
    accountId: 'acc:a',
    answers: {
      // A yes takes two steps over the bridge: this one yields a token, the next one the receipt.
      // A test can replace either through answers.
      [IPC.confirmConnectedAction]: () => ({ ok: true, token: 't', expiresAt: 0 }),
      [IPC.commitConnectedAction]: () => ({
        ok: true,
        receipt: { recordId: 'r1', verifyLink: 'https://books.example/r1', committedAt: '', ...receipt },
      }),
      ...answers,
    },
  });
  fireEvent.click(await screen.findByText('Preview action'));
  await screen.findByText('Books an invoice');
  return { told, change, undone, connector };
}
/**
 * Looked up at each use, so that a test sees the button as it is drawn now.
 */
const confirmButton = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Confirm & commit' });

test('an action is booked after a yes and can be undone; a failed undo can be tried again', async () => {
  // The first undo fails and the second succeeds.
  const { undone, connector } = await openAction({}, {}, [false, true]);
  fireEvent.click(confirmButton());
  await screen.findByText('Verified · receipt r1');
  assert.equal(screen.getByRole<HTMLAnchorElement>('link').href, 'https://books.example/r1');
  // The seconds change while the test runs, so the pattern takes any two digits.
  fireEvent.click(screen.getByRole('button', { name: /^Undo · \d\ds$/ }));
  await screen.findByRole('alert');
  fireEvent.click(screen.getByRole('button', { name: /^Retry undo · \d\ds$/ }));
  await screen.findByText(/was undone/);
  const once = { recordId: 'r1', requiredEntitlement: 'ostrel' };
  // The second try has to name the same record and entitlement as the first.
  assert.deepEqual(undone, [once, once]);
  assert.equal(screen.queryByRole('button', { name: /undo/i }), null);
  cleanup();
  // Once undone, the action is open to be proposed again, also in a view that is drawn anew.
  open({ connector, accountId: 'acc:a' });
  await screen.findByText('Preview action');
});

test('whoever closes the Digest while something is booked finds it booked, and not proposed once more', async () => {
  let book: (answer: unknown) => void;
  // Holds the commit open until the test settles it. The function given to a Promise runs at once,
  // so book is set before anyone calls it.
  const answered = new Promise((done) => (book = done));
  const { connector } = await openAction({ [IPC.commitConnectedAction]: () => answered });
  fireEvent.click(confirmButton());
  await screen.findByText('Booking…');
  // Closes the view in the middle of the booking, whose answer is still to come.
  cleanup();
  // The user's own Claude has come meanwhile, which makes another connector.
  open({ connector: { ...connector }, accountId: 'acc:a' });
  // The booking is found again in a new view and with another connector object, so it can hang on
  // neither of them.
  await screen.findByText('Booking…');
  // A line that breaks says nothing about whether the booking went through, which is why the texts
  // below send the user to look first.
  await act(async () => book!({ ok: false, reason: 'network:closed' }));
  await screen.findByText('commit failed: network:closed');
  assert.ok(screen.getByText('It may have been booked all the same. Look in Ostrel before you start over.'));
  fireEvent.click(screen.getByText('Start over'));
  await screen.findByText('Preview action');
});

test('a record opens only over a safe line', async () => {
  // The address has a scheme that would run as script when opened.
  await openAction({}, { verifyLink: 'javascript:alert(1)' });
  fireEvent.click(confirmButton());
  await screen.findByText('Verified · receipt r1');
  // The receipt itself is still shown; only its link is left out.
  assert.equal(screen.queryByRole('link'), null);
});

test('the dial closes an action at once, and shows the stored stop again when its change was not kept', async () => {
  // Decides whether the bridge below stores a change or fails, and is turned over halfway.
  let isKept = true;
  const { told } = await openAction({
    [IPC.settingsSet](patch: object) {
      if (!isKept) throw new Error('disk full');
      told.push(JSON.stringify(patch));
      return { ...SETTINGS_DEFAULTS, ...patch };
    },
  });
  fireEvent.click(screen.getByRole('radio', { name: 'Observe' }));
  // Checked without waiting: the button has to close with the choice, not with its storing.
  assert.equal(confirmButton().disabled, true);
  // The reason stands twice, once at the dial and once at the action.
  assert.equal(screen.getAllByText(/^Autonomy is set to Observe/).length, 2);
  // Storing takes its time, and it must be done before the next choice is made to fail.
  await waitFor(() => assert.deepEqual(told, ['{"autonomyDefault":"observe"}']));
  isKept = false;
  fireEvent.click(screen.getByRole('radio', { name: 'Auto' }));
  // The new choice counts at once here too, before the bridge has refused it.
  assert.equal(confirmButton().disabled, false);
  await screen.findByText(/^Couldn’t save that change \(disk full\)/);
  // Back to Observe, the last stop that was stored, and not to the "confirm" that the view began
  // with.
  assert.equal(screen.getByRole<HTMLInputElement>('radio', { name: 'Observe' }).checked, true);
  assert.equal(confirmButton().disabled, true);
});

test('an action stays open while the choices that led there are stored one by one', async () => {
  // This answer never comes, so both choices below are still waiting to be stored when the prop
  // changes.
  const { change } = await openAction({ [IPC.settingsSet]: () => new Promise(() => {}) });
  fireEvent.click(screen.getByRole('radio', { name: 'Propose' }));
  fireEvent.click(screen.getByRole('radio', { name: 'Auto' }));
  // Stands for the first of the two choices coming back as stored. It is already out of date, and
  // the later Auto has to win over it.
  change({ initialAutonomy: 'propose' });
  assert.equal(confirmButton().disabled, false);
});

test('what is not connected is offered to be, and nothing else', async () => {
  const item = letter('act', { section: 'connected_actions', actionSpec: newSpec() });
  // The action needs 'ostrel', which is left out of the entitlements given here.
  open({ connector: connectorThat({ items: [item] }).connector, accountId: 'acc:a', grantedEntitlements: ['tavren'] });
  await screen.findByText('Connect Ostrel');
  assert.equal(screen.queryByText('Preview action'), null);
});
