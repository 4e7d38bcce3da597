// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, test } from 'vitest';
import {
  disconnectedConnector,
  type ConnectorError,
  type Result,
  type TavrenConnector,
  type ThreadSummariseResponse,
} from '../../connector/connector.ts';
import { AIDrawer } from './AIDrawer.tsx';
import { describeError, summaryFromResult } from './threadSummary.ts';
import { GATED_LABEL, ThreadSummaryPanel } from './useThreadSummary.tsx';

// Panels left over from one test would give the next one two chips, and getByRole fails on more
// than one match.
afterEach(cleanup);

type Answer = Result<ThreadSummariseResponse>;
/**
 * The summary is taken as unknown so that a test can hand over what the type forbids, such as 7 or
 * null. `more` is spread last and so replaces the citations and confidence given here.
 */
const ready = (summary: unknown, more = {}): Answer => ({
  ok: true,
  value: { summary: summary as string, citations: [], confidence: 'high', ...more },
});
const failed = (error: ConnectorError): Answer => ({ ok: false, error });

/**
 * `asked` grows before the answer is made, so a question that fails or stays open is counted too.
 * Tests hold the same array and see it change.
 */
function connectorOf(answer: (threadId: string) => Promise<Answer> | Answer) {
  const asked: string[] = [];
  const connector: TavrenConnector = {
    ...disconnectedConnector(),
    async threadSummarise({ threadId }) {
      asked.push(threadId);
      return answer(threadId);
    },
  };
  return { connector, asked };
}

/**
 * The anchored pattern keeps the "Re-summarise thread: …" button from being taken for the chip.
 */
const chip = () => screen.getByRole('button', { name: /^Summarise thread: / });
/**
 * The async act lets an answer that is already there reach the screen before the next line looks
 * for it.
 */
const press = (name: string | RegExp) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
/**
 * Undefined stands for a closed panel, since the section isn't rendered then.
 */
const panelState = () => document.querySelector<HTMLElement>('.summary-panel')?.dataset['state'];

test('each answer ends in a state of its own, and a text that nobody has is no failure', () => {
  const invalid = (message: string) => failed({ kind: 'invalid_request', message });
  // The wording counts for invalid_request alone: "no thread text" from upstream stays an error.
  // Of the others, "quota unavailable for this workspace" has the word but doesn't say it of a
  // thread's text.
  const cases: [Answer, string][] = [
    [ready('Bo asks for the key.'), 'ready'],
    ...['   ', 7, null, {}, ['x']].map((summary): [Answer, string] => [ready(summary), 'empty']),
    [{ ok: true, value: null as never }, 'empty'],
    ...[
      'No thread content available to summarise.',
      'thread content unavailable',
      'no thread text',
      'Thread text unavailable for this conversation',
    ].map((message): [Answer, string] => [invalid(message), 'unavailable']),
    ...[
      'threadId is required',
      'model not available in your region',
      'quota unavailable for this workspace',
      'no content-type header on the request',
      'summariser temporarily unavailable',
    ].map((message): [Answer, string] => [invalid(message), 'error']),
    [failed({ kind: 'upstream', message: 'no thread text' }), 'error'],
  ];
  // The answer is the assertion's message, so a failure tells which case broke.
  for (const [answer, kind] of cases) assert.equal(summaryFromResult(answer).kind, kind, JSON.stringify(answer));

  // One summary with nothing else right about it: a quote without a messageId, a bare string and
  // null are all dropped, and an unknown confidence counts as low. The text itself is kept.
  const odd = summaryFromResult(ready('x', { confidence: 'certain', citations: [{ quote: 'q' }, 'y', null] }));
  assert.deepEqual(odd, { kind: 'ready', answer: { summary: 'x', citations: [], confidence: 'low' } });
});

test('a failure is told in a sentence', () => {
  // The empty messages matter: upstream and invalid_request must then fall back on a sentence of
  // their own. The waiting time of 9 ms isn't told.
  const errors: [ConnectorError, string][] = [
    [{ kind: 'unauthorized' }, 'Your session expired. Sign in again to let Tavren read this thread.'],
    [{ kind: 'forbidden', missing: 'kelvo' }, 'This needs the kelvo entitlement, which isn’t active.'],
    [{ kind: 'rate_limited', retryAfterMs: 9 }, 'Tavren is catching up. Try again in a moment.'],
    [{ kind: 'upstream', message: '' }, 'Tavren couldn’t reach the summariser.'],
    [{ kind: 'invalid_request', message: '' }, 'That request wasn’t valid.'],
  ];
  for (const [error, sentence] of errors) assert.equal(describeError(error), sentence);
});

test('a conversation is summed up once for one press, and shown again without another', async () => {
  // The number in the text is the count of questions so far, the current one included, so it tells
  // a kept answer from a new one.
  const { connector, asked } = connectorOf((threadId) => ready(`About ${threadId}, ${asked.length}`));
  render(<ThreadSummaryPanel connector={connector} threadId="t" title="Ferries" />);
  assert.deepEqual([asked, chip().ariaExpanded ?? chip().getAttribute('aria-expanded')], [[], 'false']);
  await press(/^Summarise/);
  assert.deepEqual([asked, panelState()], [['t'], 'ready']);
  assert.equal(document.getElementById(chip().getAttribute('aria-controls')!)?.className, 'summary-panel');
  await press(/^Summarise/);
  assert.equal(panelState(), undefined);
  await press(/^Summarise/);
  // Still number 1 after closing and opening: the panel showed what it had kept.
  screen.getByText('About t, 1');
  await press('Re-summarise thread: Ferries');
  screen.getByText('About t, 2');
  assert.deepEqual(asked, ['t', 't']);
});

test('an answer for a conversation that is left is dropped, also when one comes back', async () => {
  // Holds the resolver of each question in the order asked, so the test decides when and in which
  // order they are answered.
  const answers: ((answer: Answer) => void)[] = [];
  const { connector, asked } = connectorOf(() => new Promise((answer) => answers.push(answer)));
  const shown = (threadId: string) => <ThreadSummaryPanel connector={connector} threadId={threadId} title={threadId} />;
  const { rerender } = render(shown('t'));
  await press(/^Summarise/);
  screen.getByText('Summarising…');
  rerender(shown('u'));
  assert.equal(panelState(), undefined);
  rerender(shown('t'));
  await press(/^Summarise/);
  // The first question was also about t, and t is on screen again, so comparing thread ids
  // wouldn't be enough to drop its answer. The second question must go on loading.
  await act(async () => answers[0]!(ready('Too late')));
  assert.deepEqual([panelState(), asked.length], ['loading', 2]);
  await act(async () => answers[1]!(failed({ kind: 'upstream', message: 'no luck' })));
  assert.equal(screen.getByRole('alert').textContent, 'no luck');
  await press('Close summary');
  // A failure isn't kept like a summary: opening the panel again asks a third time, and as nobody
  // resolves that one it stays loading.
  await press(/^Summarise/);
  assert.deepEqual([panelState(), asked.length], ['loading', 3]);
});

test('without an assistant nothing is asked, and the panel says what is missing', async () => {
  const shown = (connector: TavrenConnector | null) => (
    <ThreadSummaryPanel connector={connector} threadId="t" title="Ferries" />
  );
  const { rerender } = render(shown(null));
  assert.equal(screen.queryByRole('status'), null);
  await press(/^Summarise/);
  assert.deepEqual([screen.getByRole('status').textContent, panelState()], [GATED_LABEL, 'gated']);
  // Nothing was asked, so there is nothing to ask anew.
  assert.equal(screen.queryByRole('button', { name: /^Re-summarise/ }), null);
  // Nobody has pressed for the one that comes now.
  const { connector, asked } = connectorOf(() => ready('x'));
  // The panel's state is still open here, but with a connector and no summary it counts as closed,
  // and the connector must not be asked by itself.
  rerender(shown(connector));
  assert.deepEqual([panelState(), asked], [undefined, []]);
  // Without the connector the same open state shows the panel again, which is why there is a close
  // button to press.
  rerender(shown(null));
  await press('Close summary');
  assert.equal(panelState(), undefined);
});

test('the drawer names its sources and leads to them, and survives a connector that breaks', async () => {
  const citation = { messageId: 'm1', quote: 'the key hangs at Tom’s' };
  const opened: unknown[] = [];
  // Read anew at each question through the arrow below, so that assigning another function changes
  // what the same connector answers.
  let answer = async () => ready('Tom has it.', { citations: [citation] });
  const { connector, asked } = connectorOf(() => answer());
  const shown = (threadId: string, canOpen = true) => (
    <AIDrawer
      connector={connector}
      threadId={threadId}
      title="The key"
      onClose={() => opened.push('closed')}
      onOpenSource={canOpen ? (source) => opened.push(source) : undefined}
    />
  );
  const { rerender } = render(shown('t'));
  // The drawer asks without a press; this lets its answer arrive before a source is looked for.
  await act(async () => {});
  await press(/the key hangs/);
  await press('Close');
  assert.deepEqual(opened, [citation, 'closed']);
  // With no way to open a source, the quote must not pose as a button.
  rerender(shown('t', false));
  assert.equal(screen.queryByRole('button', { name: /the key hangs/ }), null);
  answer = async () => {
    throw new Error('summariser crashed');
  };
  // Another conversation makes the drawer ask again by itself, this time of a connector that
  // rejects.
  rerender(shown('u'));
  await waitFor(() => assert.equal(screen.getByRole('alert').textContent, 'summariser crashed'));
  answer = async () => failed({ kind: 'invalid_request', message: 'no thread text' });
  await press('Try again');
  assert.equal(screen.getByRole('alert').textContent, 'no thread text');
  // One question for t, one for u and one for the retry. Taking onOpenSource away while t was
  // shown asked nothing.
  assert.deepEqual(asked, ['t', 'u', 'u']);
});
