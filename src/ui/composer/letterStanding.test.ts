import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { SendBlocker } from './composerSession.ts';
import { canReview, canWriteIn, hintOf, standingOf, type LetterFacts } from './letterStanding.ts';
import { parseRecipients } from './model/recipients.ts';
import { accountOf } from './testPost.ts';

const facts: LetterFacts = {
  state: {
    accountId: 'ann',
    draft: {
      draftId: 'd',
      mode: { kind: 'new' },
      to: parseRecipients('bo'),
      cc: [],
      bcc: [],
      subject: '',
      bodyHtml: '',
      fromAddress: 'ann@home.example',
      attachments: [],
    },
    ending: { kind: 'open' },
    isHeld: false,
  },
  progress: { kind: 'written' },
  blocker: null,
  isFromDomain: false,
  accounts: [accountOf('ann', 'ann@home.example')],
  statuses: new Map(),
  isSignedOut: false,
};
const during = (more: Partial<LetterFacts['state']>) => ({ state: { ...facts.state, ...more } });
const failed = (cause: string) => ({ progress: { kind: 'failed', reason: { fate: 'uncertain', cause } } }) as const;

test('only a letter that nobody is closing or sending can be written in, and one that may have left is not sent again', () => {
  const cases: [more: Partial<LetterFacts>, stage: string, canWrite: boolean, canSend: boolean][] = [
    [{}, 'written', true, true],
    [failed('unanswered'), 'written', true, true],
    [failed('domain_unknown'), 'doubtful', true, false],
    [{ ...failed('domain_unknown'), ...during({ ending: { kind: 'closing' } }) }, 'locked', false, false],
    [during({ ending: { kind: 'discarding' } }), 'locked', false, false],
    [during({ ending: { kind: 'discard_asked' } }), 'written', true, true],
    [during({ isHeld: true }), 'locked', false, false],
    [{ progress: { kind: 'held', isAwaitingYes: false }, ...during({ isHeld: true }) }, 'on_its_way', false, false],
    [{ progress: { kind: 'in_outbox' } }, 'on_its_way', false, false],
    [{ progress: { kind: 'left' } }, 'left', false, false],
    [{ progress: { kind: 'posted' } }, 'posted', false, false],
  ];
  for (const [more, ...expected] of cases) {
    const standing = standingOf({ ...facts, ...more });
    assert.deepEqual([standing.stage, canWriteIn(standing), canReview(standing)], expected, JSON.stringify(more));
  }
});

test('what keeps a letter from leaving is told once, the gravest first, and waived only where it may leave so', () => {
  const content = (...reasons: (SendBlocker & { kind: 'content' })['reasons']): Partial<LetterFacts> => ({
    blocker: { kind: 'content', reasons },
  });
  const readOnly: Partial<LetterFacts> = {
    blocker: { kind: 'sender', reason: 'read_only_account' },
    ...during({ accountId: 'platform:7' }),
  };
  const cases: [more: Partial<LetterFacts>, kind: string | undefined, hint: RegExp | null][] = [
    [{}, undefined, null],
    [content('no_to', 'no_subject'), 'waivable', /^Nobody is in To$/],
    [{ ...content('no_subject'), isFromDomain: true }, 'fault', /^There is no subject$/],
    [content('no_to', 'invalid_recipient'), 'fault', /^“bo” is no e-mail address$/],
    [{ blocker: { kind: 'coming', count: 2 } }, 'coming', /still on their way/],
    [{ blocker: { kind: 'files' } }, 'fault', null],
    [{ blocker: { kind: 'sender', reason: 'no_send_identity' } }, 'fault', /no send identity/],
    [{ ...readOnly, accounts: [accountOf('platform:7', 'ann@cloud.example')] }, 'unpermitted', null],
    [readOnly, 'unlinked', null],
  ];
  for (const [more, kind, hint] of cases) {
    const standing = standingOf({ ...facts, ...more });
    assert.equal(standing.obstacle?.kind, kind, JSON.stringify(more));
    assert.match(hintOf(standing) ?? '', hint ?? /^$/);
  }
});
