// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useSyncExternalStore } from 'react';
import { afterEach, beforeAll, beforeEach, test, vi } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import type { DomainSendStatus } from '../../../bridge/domainSend.ts';
import { domainSendStatus } from '../domainSendStatus.ts';
import { readLaterParts } from '../later.tsx';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { Composer } from './Composer.tsx';
import { createComposerHost } from './composerHost.ts';
import { createDomainRoute } from './domainRoute.ts';
import { createLetterDesk, type LetterDesk } from './letterDesk.ts';
import { accountOf, createTestPost, factsOf, type TestPost } from './testPost.ts';

beforeAll(readLaterParts);
// jsdom does no layout and lacks these methods, so empty answers stand in for code that measures
// text, scrolls or asks what lies under a point.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList;
Range.prototype.getBoundingClientRect = () => new DOMRect();
Element.prototype.scrollIntoView = () => {};
document.elementFromPoint = () => null;

const FACTS = factsOf(accountOf('ann', 'ann@home.example'), accountOf('bea', 'bea@home.example'));
const READY: DomainSendStatus = {
  encryptionAvailable: true,
  configured: true,
  available: true,
  reason: null,
  domains: [{ name: 'harbour.example', status: 'verified', sendingVerified: true }],
};
const NO_KEY = 'No Resend API key — add one to send from your own domains.';
const UNSET = { ...READY, configured: false, available: false, reason: NO_KEY, domains: [] };

let post: TestPost;
let desk: LetterDesk;
let status: DomainSendStatus;
/**
 * The async advance lets promises settle between timers, and act lets React apply what they
 * changed. Without both, an assertion could read the screen before an answer has arrived.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(async () => {
  // The fake clock has to be in place before the desk and the Composer exist, because a timer set
  // earlier would be a real one that pass() can't move.
  vi.useFakeTimers({ now: Date.UTC(2030, 0, 7) });
  localStorage.clear();
  status = READY;
  installTestBridge({
    'tavren:live:recipients': () => ({ ok: true, suggestions: [] }),
    [IPC.domainSendStatus]: () => status,
  });
  post = createTestPost();
  // The callback reads desk when news arrives, not now, so the desk can be wired to ports that are
  // built before it. News during this very call would not reach the new desk.
  desk = createLetterDesk(
    {
      ...post.portsOf('window', (news) => desk.hear(news)),
      host: createComposerHost(() => true),
      bridge: post.bridge,
      marks: post.marks,
      undoWindowMs: () => 0,
      writerId: 'window',
      sanitize: (html) => html,
      activeAccountId: () => 'ann',
      rememberSender: () => {},
    },
    FACTS,
  );
  const seed = { to: ['bo@x.example'], cc: [], bcc: ['cy@x.example'], subject: 'Boats', body: 'Hello\n\nBo' };
  desk.open({ kind: 'mailto', seed });
  render(<Place />);
  await pass(10);
});
// Unmounting comes before the real clock returns, so that timers set on the fake clock are also
// cleared on it.
afterEach(() => {
  cleanup();
  toasts.clear();
  vi.useRealTimers();
});

/**
 * Stands in for the window around the Composer: it follows the desk's unfolded letter and shows
 * the word “closed” once there is none, which a test can look for. The key gives another letter a
 * fresh Composer.
 */
function Place() {
  const letter = useSyncExternalStore(desk.subscribe, () => desk.snapshot().unfolded);
  if (!letter) return 'closed';
  return <Composer key={letter.key} letter={letter} accounts={FACTS.accounts} statuses={new Map()} desk={desk} />;
}

const press = async (name: string, ms = 100) => {
  fireEvent.click(screen.getByRole('button', { name }));
  await pass(ms);
};
/**
 * The button that confirms the review bears the same name, so the role is what tells the two
 * apart.
 */
const choice = () => screen.getByRole<HTMLInputElement>('checkbox', { name: 'Send from my domain' });
/**
 * Ticking the box comes first, since “Send as” is there only for a letter that leaves from a
 * domain. The typed value then replaces the suggested sender, and the last click asks for the
 * review.
 */
const choose = async (from = 'Feldt, Ann <ann@harbour.example>') => {
  fireEvent.click(choice());
  fireEvent.change(screen.getByRole('textbox', { name: 'Send as' }), { target: { value: from } });
  await press('Review & Send');
};
const shown = () => screen.getByRole('region', { name: 'Compose' }).textContent;

test('a letter leaves from a domain as its review shows it, once, and its copy stays', async () => {
  await choose();
  const review = screen.getByRole('group', { name: 'Send this from your domain?' }).textContent;
  // textContent runs labels and values together without spaces. The typed name has a comma, so it
  // must show up in quotes here, and the empty Cc gets no row: Bcc follows To directly.
  assert.match(
    review,
    /From"Feldt, Ann" <ann@harbour\.example>Tobo@x\.exampleBcccy@x\.exampleSubjectBoatsMessageHello\n\nBo/,
  );
  // Nothing has been sent at this point. The draft is there because review() saves the letter
  // before it can be confirmed.
  assert.deepEqual(post.draftsIn('ann'), ['Boats']);
  // Clicked twice with no time between. The first click turns the notice from “review” to
  // “sending” before anything is posted, so confirm() returns at once on the second, and `more`
  // must stay empty.
  fireEvent.click(screen.getByRole('button', { name: 'Send from my domain' }));
  await press('Send from my domain', 3000);
  const [request, ...more] = post.fromDomain.requests;
  const { draftId, html, ...rest } = request!;
  assert.deepEqual(
    [more, rest, /Hello/.test(html!)],
    [
      [],
      {
        accountId: 'ann',
        from: '"Feldt, Ann" <ann@harbour.example>',
        to: ['bo@x.example'],
        cc: [],
        bcc: ['cy@x.example'],
        reply_to: [],
        subject: 'Boats',
        text: 'Hello\n\nBo',
        attachmentCount: 0,
      },
      true,
    ],
  );
  assert.match(shown(), /Receipt r-1, send s-1/);
  assert.ok(draftId && post.questions.length === 0);
  await press('Done');
  assert.ok(screen.getByText('closed'));
  assert.deepEqual(post.draftsIn('ann'), ['Boats']);
});

test('what may have left is not sent again on either way, until that is settled in the Outbox', async () => {
  post.fromDomain.answer = { ok: false, error: 'Resend gave no clear answer; outcome unknown', outcome: 'unknown' };
  await choose();
  await press('Send from my domain', 3000);
  assert.match(shown(), /outcome unknown\. The Outbox has it\./);
  assert.equal(screen.queryByRole('button', { name: 'Send as a new message' }), null);
  const { draftId } = post.fromDomain.requests[0]!;
  // The doubt is looked up by rail and draftId together, so the entry needs just these two to
  // count as unsettled; the cast spares the other fields.
  post.outbox.push({ id: draftId, rail: 'resend', draftId } as never);
  // In another mailbox it is another draft, with the same words.
  act(() => desk.snapshot().unfolded!.session.chooseSender('bea', 'bea@home.example'));
  // The first pass tries the domain, the second unticks it and tries the mailbox. The doubt keeps
  // the draftId it began with, so it still matches the Outbox entry although the letter is now
  // another draft in bea's mailbox.
  for (const isMailbox of [false, true]) {
    assert.equal(screen.getByRole<HTMLButtonElement>('button', { name: 'Review & Send' }).disabled, true);
    await press('Back to editing');
    if (isMailbox) fireEvent.click(choice());
    await press('Review & Send', 3000);
    assert.match(shown(), /outcome unknown/);
    assert.equal(screen.queryByRole('dialog'), null);
  }
  // With the entry gone the doubt counts as settled. The box is still unticked from the second
  // pass, so what opens next is the mailbox's own review, and the domain's request count stays at
  // one.
  post.outbox.length = 0;
  await press('Back to editing');
  await press('Review & Send');
  assert.ok(screen.getByRole('dialog'));
  assert.equal(post.fromDomain.requests.length, 1);
});

test.for<[what: string, from: string, words: RegExp]>([
  ['no address', 'ann', /“Send as” needs one address/],
  ['an address elsewhere', 'ann@other.example', /other\.example is not a sending-verified domain/],
])('a sender that is %s is said before the review', async ([, from, words]) => {
  await choose(from);
  assert.match(shown(), words);
  assert.equal(screen.queryByRole('group', { name: /domain\?/ }), null);
});

test('what was known of the domains before does not keep a letter here', async () => {
  await choose();
  // The review was made while the domain was known as verified. confirm() doesn't consult this
  // status again, so the request must go out and leave the verdict to whoever answers it.
  act(() => domainSendStatus.take(UNSET));
  await press('Send from my domain', 3000);
  assert.equal(post.fromDomain.requests.length, 1);
});

test('a name with marks of its own is no obstacle', async () => {
  await choose('Feldt, Ann "Nan" <ann@harbour.example>');
  // Inner double quotes turn into single ones, because the whole name is put in quotes for its
  // comma and they would end it early.
  assert.match(shown(), /From"Feldt, Ann 'Nan'" <ann@harbour\.example>/);
});

test('a file stays in the letter, and the letter here', async () => {
  post.picked = { picked: [{ ...(await import('./testPost.ts')).pickOf('plan.pdf') }], dropped: [] };
  await press('Attach a file');
  await choose();
  // Files are checked before sender, subject and recipients, so the refusal names the file even
  // though the sender is fine.
  assert.match(shown(), /Remove “plan\.pdf”, or send this message from your mailbox/);
  assert.deepEqual(post.fromDomain.requests, []);
});

test('the choice is off with its reason where nothing can leave, and what is changed is reviewed anew', async () => {
  await choose();
  const { session } = desk.snapshot().unfolded!;
  // A new subject makes a new draft object, which is no longer the one that was reviewed. The
  // route then drops the review and has the session say why.
  act(() => session.writeSubject('Oars'));
  assert.match(shown(), /has changed\. Review it again/);
  fireEvent.click(choice());
  act(() => domainSendStatus.take(UNSET));
  assert.equal(choice().disabled, true);
  assert.ok(screen.getByLabelText(NO_KEY));
  assert.equal(screen.queryByRole('textbox', { name: 'Send as' }), null);
});

test('a letter that is opened again still leaves from the domain that was chosen, and no other does', async () => {
  await choose();
  const { session } = desk.snapshot().unfolded!;
  const ports = { session, marks: post.marks, sanitize: String, send: undefined, hasNoDrafts: () => false };
  // Builds a new route on each call, as reopening the letter would. Its state can come only from
  // what was stored under the draftId, not from the route behind the screen.
  const chosen = () => {
    const { isChosen, from } = createDomainRoute({ ...ports, outboxList: async () => [] }).snapshot();
    return [isChosen, from];
  };
  // The sender comes back as it was typed, without quotes: those are added when the fields are
  // read for a review.
  assert.deepEqual(chosen(), [true, 'Feldt, Ann <ann@harbour.example>']);
  // Unticking removes the stored sender, so a later route starts with an empty one, even though
  // the route on screen still holds the typed text.
  fireEvent.click(choice());
  assert.deepEqual(chosen(), [false, '']);
});
