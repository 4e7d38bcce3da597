/*
 * Runs the template model's public functions against a small in-memory storage. What the storage
 * tests write or plant under the model's one key comes back through its reader, so they cover the
 * round trip, the refusals and damaged contents alike. The last test leaves storage aside and
 * takes a recipient list through parsing and formatting.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  formatAddressList,
  MAX_BODY_LENGTH,
  MAX_TEMPLATES,
  parseAddressList,
  readTemplates,
  seedFromTemplate,
  TEMPLATES_STORAGE_KEY,
  writeTemplates,
  type Template,
} from './templatesModel.ts';

const BARE: Template = { id: '1', name: 'Bare', to: [], cc: [], bcc: [], subject: '', body: '', updatedAtMs: 1 };
/**
 * The comma in the name and the trailing line breaks would show any careless splitting or
 * trimming.
 */
const FULL: Template = {
  ...BARE,
  id: '2',
  to: ['"Doe, Jane" <jane@x.example>'],
  cc: ['ada@x.example'],
  subject: 'Minutes',
  body: '<b>Hello</b>\n\n',
};

/**
 * Without an argument the key is absent and reads as null, which is not the same as damaged text.
 */
function memory(stored?: string) {
  const entries = new Map(stored === undefined ? [] : [[TEMPLATES_STORAGE_KEY, stored]]);
  return {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, text: string) => void entries.set(key, text),
  };
}

test('templates come back as they were written, and too many or too long ones are refused whole', () => {
  const storage = memory();
  assert.deepEqual(writeTemplates([BARE, FULL], storage), { ok: true });
  const tooMany = Array.from({ length: MAX_TEMPLATES + 1 }, () => BARE);
  assert.deepEqual(writeTemplates(tooMany, storage), { ok: false, reason: 'count_cap' });
  const tooLong = { ...BARE, body: 'x'.repeat(MAX_BODY_LENGTH + 1) };
  assert.deepEqual(writeTemplates([tooLong], storage), { ok: false, reason: 'body_cap' });
  // Both refusals came before anything was stored, so the first write still stands.
  assert.deepEqual(readTemplates(storage), [BARE, FULL]);
  assert.deepEqual(seedFromTemplate(FULL), {
    to: FULL.to,
    cc: FULL.cc,
    bcc: [],
    subject: 'Minutes',
    body: '<b>Hello</b>\n\n',
  });
});

test('a storage that fails or holds something else costs no exception', () => {
  const refuse = () => {
    throw new Error('the storage is full');
  };
  assert.deepEqual(writeTemplates([BARE], { getItem: refuse, setItem: refuse }), { ok: false, reason: 'storage' });
  assert.deepEqual(readTemplates({ getItem: refuse, setItem: refuse }), []);
  // The first text does not parse; the other two parse, but to no array.
  for (const damaged of ['{', '{"id":"1"}', 'null']) assert.deepEqual(readTemplates(memory(damaged)), []);
  // The first entry lacks a name and a body.
  assert.deepEqual(readTemplates(memory(JSON.stringify([{ id: '1' }, FULL, null]))), [FULL]);
});

test('recipients survive the way through the form', () => {
  const typed = 'Doe, Jane <jane@x.example>, bob@x.example; "Ada" <ada@x.example>, nobody';
  const addresses = ['"Doe, Jane" <jane@x.example>', 'bob@x.example', 'Ada <ada@x.example>', 'nobody'];
  assert.deepEqual(parseAddressList(typed), addresses);
  // The quotes kept around "Doe, Jane" stop its comma from splitting the joined text.
  assert.deepEqual(parseAddressList(formatAddressList(addresses)), addresses);
});
