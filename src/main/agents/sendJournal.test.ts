/*
 * Checks that the send journal refuses to repeat a send that may have left, through restarts, torn
 * files and damaged rows. Most tests write a journal to a fresh temporary path and open further
 * journals on the same file, which stands for a restart of the program. The last one needs no
 * file: it joins receipts written by hand to a timeline and looks at the section that is added.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'vitest';
import { AgentSendJournal, withAgentSendReceipts } from './sendJournal.ts';

const ACTOR = 'agent-token:0123456789abcdef';
/**
 * Makes only the directory, so a journal opened here begins without any rows.
 */
const newPath = () => join(mkdtempSync(join(tmpdir(), 'agent-sends-')), 'sends.jsonl');
const refused = (reason: string) => ({ ok: false, reason });
const outcomesOf = (journal: AgentSendJournal) => journal.recent().map(({ outcome }) => outcome);

function claimed(journal: AgentSendJournal, draftId: string, rail?: 'resend'): string {
  const claim = journal.claim(ACTOR, 'a', draftId, rail);
  assert.ok(claim.ok);
  return claim.id;
}

test('what is under way, has left or may have left is not sent again, also after a restart', () => {
  const path = newPath();
  const journal = new AgentSendJournal(path);
  const sent = claimed(journal, 'sent');
  assert.deepEqual(journal.claim(ACTOR, 'a', 'sent'), refused('in_progress'));
  // An attempt can be finished only under the id that its claim returned, even if account and
  // draft are right.
  assert.throws(() => journal.finish('other', ACTOR, 'a', 'sent', 'sent'), /no active attempt/);
  journal.finish(sent, ACTOR, 'a', 'sent', 'sent');
  journal.finish(claimed(journal, 'lost'), ACTOR, 'a', 'lost', 'unknown');
  journal.finish(claimed(journal, 'declined'), ACTOR, 'a', 'declined', 'refused');
  claimed(journal, 'cut off');
  // All three are opened before the loop runs. The first reopening finds "cut off" still started
  // and appends an unknown row; the second reads that row and has nothing to add. The journal that
  // made the claim keeps its own view in memory, so for it the send is still in progress.
  for (const opened of [journal, new AgentSendJournal(path), new AgentSendJournal(path)]) {
    const cutOff = opened === journal ? 'in_progress' : 'outcome_unknown';
    assert.deepEqual(opened.claim(ACTOR, 'a', 'sent'), refused('already_sent'));
    assert.deepEqual(opened.claim(ACTOR, 'a', 'lost'), refused('outcome_unknown'));
    assert.deepEqual(opened.claim(ACTOR, 'a', 'cut off'), refused(cutOff));
  }
  const reopened = new AgentSendJournal(path);
  // One unknown row at the end, although the file has been reopened three times by now.
  assert.deepEqual(outcomesOf(reopened).slice(-2), ['started', 'unknown']);
  // A refused send has not left, so its draft may be claimed again.
  claimed(reopened, 'declined');
});

test('wherever a crash tears the last line, sending goes on, and nothing that may have left is repeated', () => {
  const path = newPath();
  const journal = new AgentSendJournal(path);
  const id = claimed(journal, 'd1');
  // Taken while the file holds just the started row, so this is the length of that row with its
  // newline.
  const startBytes = readFileSync(path).length;
  journal.finish(id, ACTOR, 'a', 'd1', 'sent');
  const whole = readFileSync(path);
  for (let length = 0; length < whole.length; length++) {
    writeFileSync(path, whole.subarray(0, length));
    const claim = new AgentSendJournal(path).claim(ACTOR, 'a', 'd1');
    // The row counts as soon as only its newline is missing. Were it 200 bytes long with the
    // newline, 199 would be enough, and at 198 the torn row is cut off and the draft is free.
    const isWritten = length >= startBytes - 1;
    // The same holds for the sent row. Torn any earlier it is dropped, the started row before it
    // stands alone, and opening the journal turns that into unknown.
    const reason = length === whole.length - 1 ? 'already_sent' : 'outcome_unknown';
    assert.deepEqual(claim.ok ? 'free' : claim.reason, isWritten ? reason : 'free', `torn at byte ${length}`);
    // The repair and the claim after it must leave a file that can be read once more.
    assert.ok(new AgentSendJournal(path).recent().length > 0);
  }
});

test('any other damaged line ends sending, and nothing is written', () => {
  const path = newPath();
  claimed(new AgentSendJournal(path), 'd1');
  const row = readFileSync(path, 'utf8');
  // Broken JSON, an outcome outside the list and an empty account id. Each ends with a newline and
  // has a good row after it, so none passes for a line torn by a crash.
  for (const damage of [
    '{"id":\n',
    row.replace('started', 'sending'),
    row.replace('"accountId":"a"', '"accountId":""'),
  ]) {
    const text = row + damage + row;
    writeFileSync(path, text);
    assert.throws(() => new AgentSendJournal(path), /damaged in line 2/);
    // Reading throws before the constructor appends anything, so the file stays as it was found.
    assert.equal(readFileSync(path, 'utf8'), text);
  }
});

test('what a provider says of a letter’s way is kept with its send', () => {
  const path = newPath();
  const journal = new AgentSendJournal(path);
  const id = claimed(journal, 's1', 'resend');
  journal.finish(id, ACTOR, 'a', 's1', 'sent', 'email-one');
  // The provider's id has to match the one given to finish, or a notice could be put down to
  // another letter.
  assert.throws(() => journal.recordDelivery(id, 'email-two', 'sent'), /no submitted provider send/);
  journal.recordDelivery(id, 'email-one', 'sent');
  journal.recordDelivery(id, 'email-one', 'delivered');
  const reopened = new AgentSendJournal(path);
  // Holds also for keys without a value, because an appended row is kept in memory as it reads
  // back from its JSON.
  assert.deepEqual(reopened.recent(), journal.recent());
  // Four rows: started, sent, and one copy of the sent row for each notice.
  assert.deepEqual(
    reopened.recent().map(({ rail, deliveryEvent }) => [rail, deliveryEvent]),
    [undefined, undefined, 'sent', 'delivered'].map((event) => ['resend', event]),
  );
  assert.deepEqual(reopened.claim(ACTOR, 'a', 's1'), refused('already_sent'));
});

test('a timeline says what is known of the send, and never more', () => {
  const receipt = { id: 'i', at: 5, actor: ACTOR, accountId: 'a', draftId: 'd1', outcome: 'sent' as const };
  const delivered = { ...receipt, at: 9, providerId: 'p1', deliveryEvent: 'email.delivered' };
  // Without a draft id the submission is left out entirely, as for a message that no send record
  // names.
  const timeline = (draft_id?: string) =>
    JSON.stringify({
      timeline: { account_id: 'a', delivery: 'unknown', ...(draft_id && { submission: { draft_id } }) },
    });
  const joined = (draftId: string | undefined, receipts: Parameters<typeof withAgentSendReceipts>[1]) => {
    const { timeline: engine, agent_send_journal: section } = JSON.parse(
      withAgentSendReceipts(timeline(draftId), receipts),
    );
    // Even a delivered notice must leave the engine's own word on delivery alone; it appears only
    // in the added section.
    assert.equal(engine.delivery, 'unknown');
    return section;
  };
  assert.deepEqual(joined('d1', [receipt, delivered]), {
    source: 'agent_send_journal',
    available: true,
    draft_id: 'd1',
    receipts: [
      { outcome: 'sent', at_ms: 5 },
      { outcome: 'sent', at_ms: 9, provider_id: 'p1', delivery_event: 'email.delivered' },
    ],
    delivery_notices: [{ event: 'email.delivered', provider_id: 'p1', recorded_at_ms: 9 }],
  });
  assert.match(joined('d1', [receipt]).note, /^No provider delivery notice/);
  assert.match(joined('d2', [receipt]).note, /^This send was not made through/);
  // No draft id gives an empty list though a receipt exists, and null in place of the receipts
  // means that the journal is not open.
  assert.deepEqual([joined(undefined, [receipt]).receipts, joined(undefined, null).available], [[], false]);
  // Output that is no JSON, or has no timeline with an account, comes back as the same text.
  for (const output of ['no JSON', '{"error":"gone"}']) assert.equal(withAgentSendReceipts(output, []), output);
});
