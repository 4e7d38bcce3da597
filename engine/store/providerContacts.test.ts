/*
 * Runs readings of a provider's address book against a real store in a temporary folder and
 * compares what a contact shows after each. The tests work through addressBook(), whose read()
 * plays one reading of the book and whose save() plays the user's typing. State builds up in the
 * database from step to step, so the order of the calls within a test matters.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import { queryContacts, saveContact } from './contacts.ts';
import { saveProviderContacts, type ProviderContact } from './providerContacts.ts';
import { createSql } from './statements.ts';
import { openStore } from './storeFile.ts';

const ME = 'acc:me@home.example';
const OLD = 'ann@old.example';
const NEW = 'ann@new.example';
const OWN = 'ann@own.example';

type Words = Partial<Pick<ProviderContact, 'display_name' | 'org' | 'emails' | 'phones'>>;

/**
 * addressBook() puts its own clean-up here, which closes the database before its folder is
 * removed.
 */
let clean = () => {};
afterEach(() => clean());

function addressBook() {
  const folder = mkdtempSync(join(tmpdir(), 'contacts-'));
  const { db } = openStore(join(folder, 'mail.db'), 'ab'.repeat(32));
  clean = () => (db.close(), rmSync(folder, { recursive: true }));
  const sql = createSql(db);
  const contact = () => queryContacts(sql, '', 9).find(({ account_id }) => account_id === ME);
  return {
    db,
    /** The contact as it is after each reading of the provider's book; nothing stands for one without the contact. */
    async read(words?: Words): Promise<Words | undefined> {
      const ann = { provider_id: 'ann', given_name: null, family_name: null, title: null, org: null };
      const book = words ? [{ ...ann, display_name: 'Ann  Lee', emails: [OLD], phones: ['1'], ...words }] : [];
      // The generator does its work only while it is being drained, so the empty loop is what
      // saves the book.
      for await (const _ of saveProviderContacts(db, sql, ME, book));
      const found = contact();
      if (!found) return undefined;
      const { display_name, org, emails, phones } = found as unknown as ProviderContact;
      return { display_name, org, emails, phones };
    },
    save: (words: Words) => assert.equal(saveContact(sql, { ...contact(), ...words }), undefined),
  };
}

/**
 * The two spaces matter: comparison folds white space, so typing 'Ann Lee' counts as no change.
 */
const ANN: Words = { display_name: 'Ann  Lee', org: null, emails: [OLD], phones: ['1'] };
const moved = { org: 'Quay', emails: [NEW], phones: ['2'] };

/**
 * For one address less, the provider goes from OLD and NEW to OLD and OWN while the user kept NEW.
 * NEW goes because the provider dropped it, OLD stays out because the user did, and OWN comes as
 * new.
 */
const cases: { name: string; typed: Words; given: Words; kept: Words }[] = [
  { name: 'nothing', typed: { display_name: 'Ann Lee' }, given: moved, kept: moved },
  { name: 'the name', typed: { display_name: 'Mum' }, given: moved, kept: { ...moved, display_name: 'Mum' } },
  { name: 'one address for another', typed: { emails: [OWN] }, given: moved, kept: { ...moved, emails: [OWN, NEW] } },
  {
    name: 'one address more',
    typed: { emails: [OWN, OLD] },
    given: { emails: [OLD, NEW] },
    kept: { emails: [OWN, OLD, NEW] },
  },
  { name: 'one address less', typed: { emails: [NEW] }, given: { emails: [OLD, OWN] }, kept: { emails: [OWN] } },
];

for (const { name, typed, given, kept } of cases) {
  test(`where the user has changed ${name}, the rest of a contact follows its provider`, async () => {
    const { read, save } = addressBook();
    const first = name === 'one address less' ? { emails: [OLD, NEW] } : {};
    await read(first);
    save(typed);
    // Reading an unchanged book writes nothing, so even a typed name that differs only in spacing
    // is still there.
    assert.deepEqual(await read(first), { ...ANN, ...first, ...typed });
    const shown = { ...ANN, ...kept };
    for (let time = 0; time < 2; time++) assert.deepEqual(await read(given), shown);
    // What the provider no longer has stays for the sake of the user's own words.
    assert.deepEqual(await read(), name === 'nothing' ? undefined : shown);
    // One that was deleted there by mistake comes back, and is followed again.
    const back = { ...given, org: 'Pier' };
    assert.equal((await read(back))?.org, 'Pier');
  });
}

test('a contact that an earlier version has marked as changed gets what it lacks, and follows its provider again', async () => {
  const { db, read, save } = addressBook();
  await read({});
  save({ display_name: 'Mum' });
  // Without the provider's earlier words, name, organisation and addresses are compared with
  // nothing at all. 'Mum' and OLD then count as the user's own, while the missing organisation and
  // the new phone come from the provider.
  db.exec(`UPDATE contact SET details_json = json_remove(details_json, '$.provider_says')`);
  const emails = [OLD, NEW];
  assert.deepEqual(await read(moved), { ...moved, display_name: 'Mum', emails });
  // Without OLD the list equals what the provider said last, so it counts as unchanged and the
  // next reading replaces it whole.
  save({ emails: [NEW] });
  assert.deepEqual(await read({ ...moved, emails: [NEW, OWN] }), { ...moved, display_name: 'Mum', emails: [NEW, OWN] });
});
