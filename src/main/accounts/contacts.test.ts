/*
 * Checks how requests about contacts are cleaned before the engine sees them, and how its replies
 * are cleaned before a page does. A single helper plays the engine and returns both the result and
 * the commands sent, so a case can also prove that nothing was sent. Queries are brought within
 * their limits, while malformed changes are refused outright.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { EngineEvent } from '../../engine/events.ts';
import { answerLiveContacts } from './contacts.ts';

/** Asks an engine that gives this answer; tells what it was asked. */
async function ask(request: unknown, answer: unknown) {
  const sent: unknown[] = [];
  const result = await answerLiveContacts(
    async (command) => {
      sent.push(command);
      // An Error given as the answer is thrown, which plays an engine that cannot be reached.
      if (answer instanceof Error) throw answer;
      return { request_id: 5, ...(answer as object) } as EngineEvent;
    },
    () => 5,
    request,
  );
  return { result, sent };
}

const refused = (reason: string) => ({ ok: false, reason });
const DONE = { event: 'task_result', ok: true, error: null };
const NO_NAMES = { display_name: null, given_name: null, family_name: null, org: null, title: null, photo_url: null };

test('a query is kept within its limits, and a failed one is no empty address book', async () => {
  // Numbers are cut to whole ones and held between 1 and 2000: 12.9 becomes 12, 0 becomes 1. What
  // is not a number, such as the text '12', counts as absent and gives 500.
  const limits: [limit: unknown, asked: number][] = [
    [undefined, 500],
    [0, 1],
    [5000, 2000],
    [12.9, 12],
    ['12', 500],
  ];
  for (const [limit, asked] of limits) {
    const { result, sent } = await ask({ limit, prefix: 'x'.repeat(300) }, { event: 'contacts', contacts: [] });
    assert.deepEqual(result, { ok: true, contacts: [] });
    assert.deepEqual(sent, [{ command: 'query_contacts', request_id: 5, prefix: 'x'.repeat(200), limit: asked }]);
  }
  // A success of the wrong event, or a list that is null, must not pass for an address book
  // without entries.
  assert.deepEqual((await ask(null, DONE)).result, refused('bad_engine_reply'));
  assert.deepEqual((await ask(null, { event: 'contacts', contacts: null })).result, refused('bad_engine_reply'));
  assert.deepEqual((await ask(null, new Error('timed out'))).result, refused('engine_error'));

  // A contact with a blank id is left out. In the other, emails of the wrong type become an empty
  // list, and the marks that change the writing direction vanish from the name, while its outer
  // spaces stay.
  const contacts = [
    { contact_id: ' ' },
    { contact_id: 'c1', emails: 'none', phones: 7, display_name: ' B\u202eo\u202c ' },
  ];
  assert.deepEqual((await ask(null, { event: 'contacts', contacts })).result, {
    ok: true,
    contacts: [{ ...NO_NAMES, contact_id: 'c1', display_name: ' Bo ', emails: [], source: 'learned-from-mail' }],
  });
});

test('a change is judged before it is sent, and the engine’s own words come back', async () => {
  const contact = { contact_id: ' c1 ', account_id: 'acc:ada', source: 'user', emails: ['bo'], extra: 1 };
  const upsert = (fields: object) => ({ command: 'upsert_contact', contact: { ...contact, ...fields } });
  // An unknown source, a blank account and a removal without ids are refused, and the empty sent
  // shows that the engine never saw them.
  for (const bad of [upsert({ source: 'imported' }), upsert({ account_id: ' ' }), { command: 'delete_contact' }]) {
    assert.deepEqual(await ask(bad, DONE), { result: refused('invalid_contact'), sent: [] });
  }
  const sentence = 'Enter a valid email address.';
  // The address 'bo' is passed on as it is: judging it is left to the engine, whose sentence
  // becomes the reason.
  const { result, sent } = await ask(upsert({}), { ...DONE, ok: false, error: sentence });
  assert.deepEqual(result, refused(sentence));
  // The ids are trimmed, the unknown field extra is gone, and fields that were not given are
  // filled with null, zero or an empty list.
  assert.deepEqual(sent, [
    {
      command: 'upsert_contact',
      request_id: 5,
      contact: {
        ...NO_NAMES,
        contact_id: 'c1',
        account_id: 'acc:ada',
        source: 'user',
        emails: ['bo'],
        phones: [],
        provider_id: null,
        etag: null,
        interaction_count: 0,
        last_interaction_ms: 0,
        updated_at_ms: 0,
      },
    },
  ]);
  // A removal carries just the two ids, and its success is answered with an empty list of
  // contacts.
  const removal = { command: 'delete_contact', account_id: ' acc:ada ', contact_id: ' c1 ' };
  assert.deepEqual(await ask(removal, DONE), {
    result: { ok: true, contacts: [] },
    sent: [{ command: 'delete_contact', request_id: 5, account_id: 'acc:ada', contact_id: 'c1' }],
  });
});
