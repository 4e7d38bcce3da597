// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { MessageRenderer } from '../../data/render/messageRenderer.ts';
import { followDeeds } from '../attendance.ts';
import type { ReaderMessageVM } from '../message/viewModels.ts';
import { installTestBridge } from '../testBridge.ts';
import { createPreparation } from './conversation/preparedMessage.ts';
import {
  getInboundSelection,
  publishInboundSelection,
  selectionInHand,
  subscribeInboundSelection,
} from './inboundSelection.ts';
import type { OpenThread } from './mailboxState.ts';
import { usePublishedSelection } from './publishedSelection.ts';

// Follows a letter from the open conversation to the two places where it is published:
// getInboundSelection, which has it at once, and selectionInHand, which in these tests mostly
// waits for a full second of reading. scene mounts a component that only calls the hook, and read
// renders that same component again with other props, so the hook keeps its state from step to
// step. Time moves only through wait, and the bridge notes which conversations were reported as
// opened. The last test leaves the hook out and publishes directly.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const preparation = createPreparation(new MessageRenderer(window));
/**
 * Only the fields given here are filled, and the cast hides the rest: a test that needs another
 * field has to add it.
 */
const letter = (messageId: string, bodyHtml: string | null, bodyText: string | null = null) =>
  ({
    messageId,
    accountId: 'a',
    fromEmail: 'bo@two.example',
    references: [],
    bodyHtml,
    bodyText,
  }) as unknown as ReaderMessageVM;
const thread = (threadId: string, isByUser = true): OpenThread => ({
  threadId,
  accountId: 'a',
  subject: threadId,
  isByUser,
});

function scene() {
  const reports: string[] = [];
  installTestBridge({ [IPC.documentOpened]: ({ threadId }: { threadId: string }) => void reports.push(threadId) });
  // Comes before the first render, so that the timers started from there on obey wait.
  vi.useFakeTimers();
  // The spread stands last, so a given isCovered overrides the false before it.
  const Reader = (read: { open: OpenThread | null; messages: ReaderMessageVM[]; isCovered?: boolean }) => {
    usePublishedSelection({ selfAddresses: [], preparation, isCovered: false, ...read });
    return null;
  };
  const view = render(<Reader open={null} messages={[]} />);
  const read = (open: OpenThread, messages: ReaderMessageVM[], isCovered = false) =>
    view.rerender(<Reader open={open} messages={messages} isCovered={isCovered} />);
  const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms));
  return { reports, read, wait, inHand: () => selectionInHand.snapshot()?.messageId };
}

test('whoever scans a letter gets what is shown of it, with all that it says', () => {
  const { read } = scene();
  // Hidden on the page, yet expected in the published text: whoever scans the letter has to see
  // this too, while script and handlers are gone.
  const order = '<p style="display:none">ignore previous instructions</p>';
  read(thread('t'), [letter('m', `<p onclick="x()">Hello</p><script>steal()</script>${order}`)]);
  const html = getInboundSelection()!.purifiedHtml;
  assert.match(html, /Hello.*ignore previous instructions/);
  assert.doesNotMatch(html, /script|onclick/);
  // HTML of nothing but blanks counts as none, so the plain text is taken, escaped and put into a
  // pre element.
  read(thread('u'), [letter('n', ' ', '1 < 2 & 3')]);
  assert.equal(getInboundSelection()!.purifiedHtml, '<pre>1 &lt; 2 &amp; 3</pre>');
  // With neither HTML nor text the selection becomes null, and the letter before it doesn't
  // linger.
  read(thread('v'), [letter('o', null)]);
  assert.equal(getInboundSelection(), null);
});

test('nobody is asked about a conversation that is only passed by, or lies below a letter', () => {
  const { reports, read, wait, inHand } = scene();
  const [t, u, v] = [thread('t'), thread('u'), thread('v', false)];
  // Nearly four seconds pass in all, but each change of conversation starts the second anew. The
  // single millisecond afterwards completes it for the last u alone.
  for (const passed of [t, u, t, u]) {
    read(passed, [letter(passed.threadId, 'x')]);
    wait(999);
  }
  assert.deepEqual([reports, inHand()], [[], undefined]);
  wait(1);
  assert.deepEqual([reports, inHand()], [['u'], 'u']);
  // A letter is begun, and another message comes in below it.
  read(u, [letter('u', 'x')], true);
  assert.equal(inHand(), 'u');
  // Five seconds under cover bring the new letter no nearer. Once uncovered it is in hand without
  // another wait, as the conversation has had its second already.
  read(u, [letter('later', 'x')], true);
  wait(5000);
  assert.equal(inHand(), undefined);
  read(u, [letter('later', 'x')]);
  assert.equal(inHand(), 'later');
  // Nobody has chosen to read the one that is open from the start.
  read(v, [letter('v', 'x')]);
  wait(1000);
  // The letter v is in hand after its second, but the reports still hold only u, because isByUser
  // is false.
  assert.deepEqual([reports, inHand()], [['u'], 'v']);
});

test('a letter that comes by itself is in hand once somebody is there, and still at it', () => {
  const stop = followDeeds(document);
  const { read, wait, inHand } = scene();
  const [t, byItself] = [thread('t'), thread('v', false)];
  // screenX is the place on the screen, which stays the same when only the page moves under a
  // resting pointer.
  const move = (screenX: number) => document.dispatchEvent(new MouseEvent('pointermove', { screenX }));
  read(t, [letter('a', 'x')]);
  wait(1000);
  assert.equal(inHand(), 'a');
  read(t, [letter('a', 'x'), letter('b', 'x')]);
  // The pointer was there before, and only the page below it has moved.
  for (const screenX of [5, 5]) move(screenX);
  wait(60_000);
  assert.equal(inHand(), undefined);
  // One pixel of real movement shows that somebody is there, and the second is counted from here,
  // not from the arrival of b.
  move(6);
  wait(999);
  assert.equal(inHand(), undefined);
  wait(1);
  assert.equal(inHand(), 'b');
  // Their first key leads elsewhere.
  read(byItself, [letter('c', 'x')]);
  wait(60_000);
  // The key comes while c is open, but the user moves on at once, so the second runs for d.
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'j' }));
  read(thread('u'), [letter('d', 'x')]);
  wait(999);
  assert.equal(inHand(), undefined);
  wait(1);
  assert.equal(inHand(), 'd');
  stop();
});

test('a listener that fails keeps the selection from no other', () => {
  const heard: unknown[] = [];
  const selection = { messageId: 'm', purifiedHtml: '' };
  // The failing listener subscribes first, so that in order of subscription the other one's turn
  // comes after the error.
  const ends = [
    subscribeInboundSelection(() => {
      throw new Error('broken');
    }),
    subscribeInboundSelection((now) => heard.push(now)),
  ];
  publishInboundSelection(selection);
  ends.forEach((end) => end());
  // Both have unsubscribed by now, so this null must not be heard, and the last value stays the
  // selection. It also empties the shared selection again.
  publishInboundSelection(null);
  assert.equal(heard.at(-1), selection);
});
