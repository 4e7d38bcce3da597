/** The evidence that agents get, from the real engine and a mailbox on a real server. */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'vitest';
import { MailTrial } from '../../../tools/mailTrial.ts';
import { EngineMailEvidence } from './evidence.ts';

const trial = new MailTrial();

/**
 * A new instance each time, so codes given in one call are not remembered by the next.
 */
const evidence = () => new EngineMailEvidence({ sendCommand: (command) => trial.engine.ask(command) }, () => 0);

test('an agent gets the code that comes while it waits, and can cite the letter', async () => {
  await trial.begin();
  await trial.look();
  const account_id = trial.accountId;
  // Not awaited yet: the letter must arrive while the wait is already running. The deadline leaves
  // it about 28 seconds.
  const wait = evidence().waitForOtp(
    { account_id, recipient: 'alice@localhost', sender: 'two.test', regex: 'code: ([A-Z0-9]{6})' },
    Date.now() + 30_000,
  );
  await trial.server.deliver(
    'alice',
    'From: Bob <bob@two.test>\nTo: alice@localhost\nSubject: Sign in\nMessage-ID: <1@two.test>\n\nYour code: AB12CD\n',
  );
  const { code, matched_in, message_id } = await wait;
  // The pattern has a group, so the code comes without the "code: " before it.
  assert.deepEqual([code, matched_in], ['AB12CD', 'body']);

  const named = { account_id, message_id };
  // Exported twice, to show that the same letter gives the same hash, which is then worked out
  // anew from the source.
  const [first, second] = [await evidence().exportRawMessage(named), await evidence().exportRawMessage(named)];
  const source = Buffer.from(String(first['rfc822_base64']), 'base64');
  assert.match(String(source), /Subject: Sign in\r\n[^]*Your code: AB12CD/);
  assert.deepEqual(
    [first['sha256'], second['sha256']],
    Array.from({ length: 2 }, () => createHash('sha256').update(source).digest('hex')),
  );
  // An unknown message is a failure with a reason, in the export as in the timeline.
  assert.match(
    String((await evidence().exportRawMessage({ account_id, message_id: 'other' }))['error']),
    /^raw export failed: .*not_found/,
  );
  assert.match(
    String((await evidence().messageTimeline({ account_id, message_id: 'other' }))['error']),
    /^timeline unavailable: not_found/,
  );
  assert.partialDeepStrictEqual(await evidence().searchLocal({ query: 'AB12CD' }), { status: 'ok', hits: 1 });
  // An account that does not exist must not look like a search without hits.
  const elsewhere = await evidence().searchLocal({ query: 'AB12CD', account_id: 'acc:nobody@localhost' });
  assert.match(String(elsewhere['error']), /there is no such account/);
  // The leading blank is meant: an account id is still recognized with it.
  const here = { query: 'AB12CD', account_id: ` ${account_id}` };
  assert.partialDeepStrictEqual(await evidence().searchLocal(here), { status: 'ok', hits: 1 });
  const unsent = { account_id, recipient: 'carol@two.test' };
  // The same question to both: wasSent merely finds no record, while proveNeverSent can really
  // vouch for it.
  assert.equal((await evidence().wasSent(unsent))['answer'], 'no_record_found');
  assert.partialDeepStrictEqual(await evidence().proveNeverSent(unsent), { answer: 'never_sent', blockers: [] });
});
