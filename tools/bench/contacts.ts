/** Looking for somebody among 10,000 contacts, in the real window. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SEARCH_AFTER_MS } from '../../src/ui/settings/contacts/contactsDesk.ts';
import { Application } from '../application.ts';
import { buildApplication } from '../build.ts';
import { BenchedWindow } from './benchedWindow.ts';
import { figure, percentile, type Figure } from './figure.ts';

const CONTACTS = 10_000;
/**
 * Contacts per script, which makes 100 scripts of 100 contacts.
 */
const AT_ONCE = 100;
const ROUNDS = 5;
const TYPED = ['a', 'k', 'han', 'kim b', 'thorn'];
const FIRST_NAMES = ['Ada', 'Bo', 'Cleo', 'Dan', 'Eve', 'Hana', 'Ida', 'Kim', 'Mia', 'Zoe'];
const LAST_NAMES = ['Abel', 'Berg', 'Cole', 'Frost', 'Holm', 'Kern', 'Lund', 'Moor', 'Sand', 'Thorn'];
const REST_MS = 500;

function contact(number: number) {
  const name = `${FIRST_NAMES[number % 10]} ${LAST_NAMES[Math.floor(number / 10) % 10]} ${Math.floor(number / 100)}`;
  const emails = [`${name.toLowerCase().replaceAll(' ', '.')}@quay.example`];
  return { contact_id: `c${number}`, account_id: 'local-address-book', source: 'user', display_name: name, emails };
}

export async function benchContacts(): Promise<Figure[]> {
  await buildApplication({ isPackaged: false });
  const userData = mkdtempSync(join(tmpdir(), 'tavren-contacts-'));
  const application = await Application.open({ userData });
  try {
    await application.ready();
    await application.settled();
    // Each batch is written into the script as JSON and must be saved in full before the next one
    // starts. One refusal ends the run, as the figure would be for fewer contacts.
    for (let first = 0; first < CONTACTS; first += AT_ONCE) {
      const contacts = JSON.stringify(Array.from({ length: AT_ONCE }, (_, index) => contact(first + index)));
      const save = `(contact) => tavren.live.contacts({ command: 'upsert_contact', contact })`;
      const areSaved = `Promise.all(${contacts}.map(${save})).then((all) => all.every(({ ok }) => ok))`;
      if (!(await application.evaluate(areSaved))) throw new Error('the contacts could not be saved');
    }
    const benched = new BenchedWindow(application);
    await benched.prepare();
    await application.press('Ctrl+,');
    await application.untilFocusOn('Appearance');
    // Two steps down from Appearance, so this depends on the order of the entries in the settings.
    await application.press('ArrowDown', 'ArrowDown');
    await application.goTo('Search contacts');

    const waits: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      for (const text of TYPED) {
        // Each measurement starts from the same results. The rest lets that search finish, and
        // with all of it selected, the new text replaces it in a single input.
        await application.type('zoe');
        await sleep(REST_MS);
        await application.press('Ctrl+A');
        const type = () => application.act({ do: 'type', text });
        // The window waits this long on purpose before it searches. The constant comes from the
        // window's own code, so the figure stays right when the wait is changed.
        waits.push((await benched.time('input', 'contacts', type)) - SEARCH_AFTER_MS);
      }
    }
    // The median of 25 measurements, five texts in five rounds.
    return [figure('a letter typed among 10,000 contacts, after its wait: median', percentile(waits, 0.5), 'ms', 50)];
  } finally {
    await application.quit();
    rmSync(userData, { recursive: true, force: true });
  }
}
