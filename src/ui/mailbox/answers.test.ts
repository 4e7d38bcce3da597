// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { onTestFinished, test, vi } from 'vitest';
import { IPC } from '../../../bridge/channels.ts';
import { requestCompose, subscribeComposeRequests } from '../composer/composeBus.ts';
import { typedAhead } from '../composer/typedAhead.ts';
import { followSteps } from '../focus.ts';
import { readerMessageFromModel } from '../message/viewModels.ts';
import { installTestBridge } from '../testBridge.ts';
import { toasts } from '../toast/toasts.ts';
import { createAnswers } from './answers.ts';
import { mockBodiesFor } from './data/demonstrationMail.ts';

const [model] = mockBodiesFor('t');
/**
 * The bridge hands out this copy with its text, while `message` below has both bodies empty, so an
 * answer to it has to wait for the download first.
 */
const text = { ...model!, labels: ['inbox' as const], body_html: '<p>Boats</p>' };
const message = readerMessageFromModel({ ...text, body_html: null, body_text: null });

test.for([
  ['opens late', true, ['forward, by itself, yes', 'reply, awaited, yes']],
  ['can’t open', false, ['reply, awaited, yes']],
] as const)(
  'a forward that was given up and %s takes no words from the answer after it',
  async ([, isThere, opened]) => {
    vi.useFakeTimers();
    // Holds the resolver of each pending download by thread id, so the test decides which text
    // comes first, and whether it comes at all.
    const arrive: Record<string, (hasText: boolean) => void> = {};
    installTestBridge({
      [IPC.ensureThreadBodies]: (threadId: string) =>
        new Promise((done) => {
          arrive[threadId] = (hasText) =>
            done(hasText ? { ok: true, fetched: 1, pending: 0 } : { ok: false, reason: 'error' });
        }),
      [IPC.getThreadMessages]: () => [text],
    });
    const found: string[] = [];
    const endings = [
      followSteps(document),
      subscribeComposeRequests(({ kind }, _, claim) => {
        // One line for each composer that opens: its kind, whether its claim still holds, and the
        // words typed so far. "reply, awaited, yes" means the reply still owns what was typed.
        found.push(`${kind}, ${claim.holds() ? 'awaited' : 'by itself'}, ${typedAhead.typed().words}`);
      }),
      () => (typedAhead.goElsewhere(), toasts.clear(), vi.useRealTimers()),
    ];
    // Registered before the first key, so the listeners, toasts and fake timers are put back even
    // when the assertion fails.
    onTestFinished(() => endings.forEach((end) => end()));
    const answersTo = (threadId: string) =>
      createAnswers(
        { threadId, subject: '', selfAddresses: [], mailboxAddresses: [] },
        { onCompose: requestCompose, hasLeft: () => false },
      );
    // Runs `act` inside the dispatch of the key, as a shortcut would, so the answer begins while
    // that keydown is still under way.
    const press = (key: string, act = () => {}) => {
      document.body.addEventListener('keydown', act, { once: true });
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
      document.body.removeEventListener('keydown', act);
    };

    press('f', () => answersTo('t').onForward!(message));
    press('Escape');
    // The next key is another task.
    await vi.advanceTimersByTimeAsync(200);
    press('a', () => answersTo('u').onReplyAll!(message));
    for (const key of 'yes') press(key);
    await vi.advanceTimersByTimeAsync(200);
    // The text of the forward is settled while the reply still waits for its own. With `true` the
    // forward opens, but its claim no longer holds; with `false` nothing opens for it.
    arrive['t']!(isThere);
    await vi.advanceTimersByTimeAsync(10);
    arrive['u']!(true);
    await vi.advanceTimersByTimeAsync(10);
    assert.deepEqual(found, opened);
  },
);
