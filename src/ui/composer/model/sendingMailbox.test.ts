/*
 * Checks which mailbox a letter leaves from and what the user is told when it can't leave. The
 * account is resolved from the compose mode first, and the open mailbox counts only for letters
 * that belong to none. Whether that account can send is a separate question, with a reason code
 * that is then turned into a hint. The functions keep no state, so the cases don't depend on their
 * order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { ComposeMode, SourceMessage } from '../draft.ts';
import {
  DEFAULT_FROM_ADDRESS,
  fromDisplayState,
  fromSendability,
  fromSendabilityHint,
  resolveComposeAccount,
  selfExclusionAddresses,
} from './sendingMailbox.ts';

const source: SourceMessage = { messageId: 'm', subject: '', from: 'a@x.test', date: '', bodyHtml: '' };
const reply = (accountId: string): ComposeMode => ({ kind: 'reply', toAll: false, source, accountId });

test('an answer leaves from the mailbox that it belongs to, whatever is open', () => {
  // The open mailbox must make no difference to a reply. A blank source account is refused even
  // while `A` is open, because falling back would send the answer from the wrong address.
  for (const active of ['A', 'platform:1', '', undefined]) {
    assert.deepEqual(resolveComposeAccount(reply('B'), active), { ok: true, accountId: 'B', origin: 'source' });
    assert.deepEqual(resolveComposeAccount(reply('  '), active), { ok: false, reason: 'unresolved_source_account' });
  }
  assert.deepEqual(resolveComposeAccount({ kind: 'new' }, 'A'), { ok: true, accountId: 'A', origin: 'active' });
  assert.deepEqual(resolveComposeAccount({ kind: 'new' }, ' '), { ok: false, reason: 'no_active_account' });
  const accounts = [
    { accountId: 'A', email: 'Me@x.test', addresses: ['me@x.test', ' alias@x.test'] },
    { accountId: 'B', email: 'me@y.test', addresses: [''] },
  ];
  assert.deepEqual(selfExclusionAddresses(accounts), ['me@x.test', 'alias@x.test', 'me@y.test']);
});

test('says whether a mailbox can send, why not, and never shows the stand-in for its address', () => {
  const engine = { route: 'engine', writable: true, sendIdentityCount: 1, effectiveFrom: 'me@x.test' } as const;
  const no = (reason: string) => ({ ok: false, reason });
  // The engine needs both an identity and a real address, so the next three rows fail with the
  // same reason. Over the platform only `writable` counts: no identity and no address still pass
  // there.
  assert.deepEqual(
    [
      engine,
      { ...engine, sendIdentityCount: 0 },
      { ...engine, effectiveFrom: DEFAULT_FROM_ADDRESS },
      { ...engine, effectiveFrom: ' ' },
      { ...engine, route: 'platform' as const, sendIdentityCount: 0, effectiveFrom: '' },
      { ...engine, route: 'platform' as const, writable: false },
    ].map(fromSendability),
    [{ ok: true }, ...Array<unknown>(3).fill(no('no_send_identity')), { ok: true }, no('read_only_account')],
  );
  // Without its connection, an account has no other fault that one could name.
  assert.match(
    fromSendabilityHint('no_send_identity', { accountKnown: false, healthKind: 'tls_error' }),
    /isn’t connected/,
  );
  assert.match(fromSendabilityHint('no_send_identity', { healthKind: 'tls_error' }), /secure connection/);
  // `syncing` has no cause listed, so the general hint appears instead of a guessed fault.
  assert.match(fromSendabilityHint('no_send_identity', { healthKind: 'syncing' }), /no send identity yet/);
  // The two cases take different messages, and neither may let the placeholder address through.
  for (const accountKnown of [true, false]) {
    const state = fromDisplayState({ fromAddress: DEFAULT_FROM_ADDRESS, identityCount: 0, accountKnown });
    assert.ok(state.kind === 'unresolved' && !/localhost/.test(state.message));
  }
});
