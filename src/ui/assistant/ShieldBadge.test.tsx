// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, test, vi } from 'vitest';
import {
  disconnectedConnector,
  type Result,
  type ScanInboundRequest,
  type ScanInboundResponse,
  type TavrenConnector,
} from '../../connector/connector.ts';
import { followDeeds } from '../attendance.ts';
import { levelForRisk, verdictFromScan } from './shield.ts';
import { ShieldBadge, type ShieldBadgeProps } from './ShieldBadge.tsx';

afterEach(cleanup);

type Answer = Result<ScanInboundResponse>;
const found = (injectionRisk: unknown, sanitisedHtml: string): Answer => ({
  ok: true,
  value: { injectionRisk, sanitisedHtml } as ScanInboundResponse,
});

/**
 * Builds a connector that records the scans asked of it, and a badge that records its verdicts.
 * Scans are kept per connector, so two scenes share none even when both use message 'a'.
 */
function scene(answer: (messageId: string) => Promise<Answer> | Answer) {
  const scanned: string[] = [];
  const verdicts: unknown[] = [];
  // Holds the callback and not its answer, so a test can ask again after the badge has moved on.
  const wanted = new Map<string, ScanInboundRequest['isWanted']>();
  const connector: TavrenConnector = {
    ...disconnectedConnector(),
    async scanInbound({ messageId, isWanted }) {
      scanned.push(messageId);
      wanted.set(messageId, isWanted);
      return answer(messageId);
    },
  };
  const badge = (messageId: string, more: Partial<ShieldBadgeProps> = {}) => (
    <ShieldBadge
      connector={connector}
      messageId={messageId}
      purifiedHtml="dirty"
      onVerdict={(verdict) => verdicts.push([messageId, verdict.level, verdict.safeHtml])}
      {...more}
    />
  );
  return { scanned, verdicts, badge, isWanted: (messageId: string) => wanted.get(messageId)!() };
}

const shown = () => {
  const badge = document.querySelector<HTMLElement>('.shield-badge')!;
  return [badge.dataset['level'], badge.textContent];
};

test('only a low number reads as safe', () => {
  // The edges matter: 0.2 is already caution and 0.6 already danger. A value that is no usable
  // number lands on caution, and 7, beyond the usual range, on danger.
  const risks = {
    safe: [0, 0.05, 0.19],
    caution: [0.2, 0.3, Number.NaN, '0', null, undefined],
    danger: [0.6, 0.95, 7],
  };
  for (const [level, values] of Object.entries(risks)) {
    for (const risk of values) assert.equal(levelForRisk(risk), level, String(risk));
  }
  // sanitised is expected true where the scanner's text differs from the one given, and false
  // where both are 'same'.
  assert.equal(verdictFromScan({ injectionRisk: 0.9, sanitisedHtml: 'clean' }, 'dirty').sanitised, true);
  assert.equal(verdictFromScan({ injectionRisk: 0.01, sanitisedHtml: 'same' }, 'same').sanitised, false);
});

test('a letter is scanned once, and what is found about another one is dropped', async () => {
  // Keeps the resolver of each scan by message, so the test chooses when each answer arrives.
  const answers: Record<string, (answer: Answer) => void> = {};
  const { scanned, verdicts, badge, isWanted } = scene(
    (messageId) => new Promise((answer) => (answers[messageId] = answer)),
  );
  const { rerender, unmount } = render(badge('a'));
  assert.equal(shown()[0], 'scanning');
  rerender(badge('b'));
  // Moving to b has run the effect's cleanup for a, so only b still counts as in view.
  assert.deepEqual(['a', 'b'].map(isWanted), [false, true]);
  // The answer for a comes while b is on screen. It must change neither the badge nor the list of
  // verdicts.
  await act(async () => answers['a']!(found(0, 'dirty')));
  assert.deepEqual([shown()[0], verdicts], ['scanning', []]);
  await act(async () => answers['b']!(found(0.95, 'clean')));
  // Another listener is no reason to scan again.
  rerender(badge('b', { onVerdict: () => {} }));
  // One verdict in total: none for a, and none repeated for b by the new listener, which replaced
  // the recording one after the verdict was in.
  assert.deepEqual([scanned, verdicts], [['a', 'b'], [['b', 'danger', 'clean']]]);
  assert.deepEqual(shown(), ['danger', 'Injection blockedsanitized · instructions ignored']);
  assert.match(screen.getByRole('img').getAttribute('aria-label')!, /^Message trust: Injection blocked\. This message/);
  unmount();
  render(badge('b'));
  // The kept scan is still a promise, so even a known verdict needs this turn before it shows.
  await act(async () => {});
  assert.deepEqual([shown()[0], scanned], ['danger', ['a', 'b']]);
});

test('another assistant that takes over by itself scans the letter again once somebody is there', async () => {
  const stop = followDeeds(document);
  vi.useFakeTimers();
  // Two scenes give two connectors with the same message and text, so a second scan can only come
  // from the change of connector.
  const [before, after] = [scene(() => found(0, 'dirty')), scene(() => found(0, 'dirty'))];
  const { rerender } = render(before.badge('a'));
  rerender(after.badge('a'));
  // A minute without any input must not start a scan on the new connector.
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  assert.deepEqual([before.scanned, after.scanned], [['a'], []]);
  // The key press is what tells followDeeds that somebody is there. The scan is then expected
  // within the second that follows.
  document.dispatchEvent(new KeyboardEvent('keydown'));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  assert.deepEqual([after.scanned, shown()[0]], [['a'], 'safe']);
  vi.useRealTimers();
  stop();
});

test('a scan that tells nothing of use never reads as safe', async () => {
  const broken = () => {
    throw new Error('scanner crashed');
  };
  // One scanner answers with an error and the other throws. Both must end in the same badge.
  const failures = [() => ({ ok: false, error: { kind: 'unauthorized' } }) as const, broken];
  for (const answer of failures) {
    const { verdicts, badge } = scene(answer);
    render(badge('a'));
    await act(async () => {});
    // The verdict list stays empty, since a failure is no verdict and onVerdict is not called for
    // it.
    assert.deepEqual([shown(), verdicts], [['caution', 'Scan unavailable'], []]);
    cleanup();
  }
});

test('the expanded badge says below what is wrong, and nothing where all is well', async () => {
  // The badge is given 'dirty', so a scanner that returns 'dirty' has changed nothing. That is why
  // the same risk of 0.9 has two different texts.
  for (const [risk, html, role, says] of [
    [0.9, 'clean', 'alert', /They were sanitized and ignored/],
    [0.9, 'dirty', 'alert', /They still stand in it and are ignored/],
    [0.4, 'dirty', 'note', /second look/],
    [0, 'dirty', undefined, /^$/],
  ] as const) {
    render(scene(() => found(risk, html)).badge('a', { variant: 'expanded' }));
    await act(async () => {});
    const note = document.querySelector('.shield-note');
    // A risk of 0 renders no note at all, so the role is undefined and the text falls back to the
    // empty string.
    assert.equal(note?.getAttribute('role'), role);
    assert.match(note?.textContent ?? '', says);
    cleanup();
  }
});
