// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, test, vi } from 'vitest';
import { IPC } from '../../../../bridge/channels.ts';
import { getBridge } from '../../bridge/bridge.ts';
import { namesOfAll } from '../../unsavedWork.ts';
import { installTestBridge } from '../../testBridge.ts';
import {
  backfillContactsFromMail,
  buildUserContact,
  contactPrimaryLabel,
  filterContacts,
  rankContacts,
  reduceContactsLocal,
  type ContactsListItem,
} from './contactsModel.ts';
import type { ContactsPort } from './contactsPort.ts';
import { ContactsSection } from './ContactsSection.tsx';
import { createContactsRefreshCoalescer } from './refreshCoalescer.ts';

/**
 * Tests the address book at three levels: the coalescer that gathers change reports, the mounted
 * section, and the plain functions of the model. Fake timers run throughout, so waiting happens
 * only when a test advances the clock. Most section tests use a port over an array in memory,
 * opened through `openSection`; they act by label and role, then compare the screen with what was
 * written. The constant is the quiet time after the last report before a reading starts.
 */
const WINDOW_MS = 750;

beforeEach(() => void vi.useFakeTimers());
// Unmounts first, while the fake clock is still in place, so that clean-up meets the timers it was
// set up with.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const person = (name: string, more: Partial<ContactsListItem> = {}): ContactsListItem => ({
  contact_id: name,
  account_id: 'acc:ada',
  display_name: name,
  given_name: null,
  family_name: null,
  org: null,
  title: null,
  photo_url: null,
  emails: [`${name.toLowerCase()}@far.example`],
  source: 'provider',
  ...more,
});

/**
 * The async form also lets promises settle between timers, and `act` has React draw the outcome
 * before the test goes on.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * A plain string must match the whole accessible name, which is what tells “Delete” from “Delete
 * Bea”.
 */
const press = (name: string | RegExp) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });

test('a storm of reports during a reading leads to one more, and none after the end', async () => {
  const runs: PromiseWithResolvers<void>[] = [];
  const changes = createContactsRefreshCoalescer({
    run() {
      runs.push(Promise.withResolvers());
      return runs.at(-1)!.promise;
    },
  });
  changes.notify();
  // The second report comes at 749 ms and starts the wait anew. At 1498 ms nothing has run, and
  // one millisecond later the first run begins.
  await vi.advanceTimersByTimeAsync(WINDOW_MS - 1);
  changes.notify();
  await vi.advanceTimersByTimeAsync(WINDOW_MS - 1);
  assert.equal(runs.length, 0);
  await vi.advanceTimersByTimeAsync(1);
  // While a run is pending, reports set no timer; they are owed a single run after it.
  for (let count = 0; count < 20; count++) changes.notify();
  assert.equal(vi.getTimerCount(), 0);
  // A failed run must not swallow the one that is owed: the second still comes after another
  // window, and no third follows.
  runs[0]!.reject(new Error('engine gone'));
  await vi.advanceTimersByTimeAsync(WINDOW_MS);
  runs[1]!.resolve();
  await vi.advanceTimersByTimeAsync(5 * WINDOW_MS);
  assert.equal(runs.length, 2);
  // Disposal drops the timer this report has just set, and a report after it sets none.
  changes.notify();
  changes.dispose();
  changes.notify();
  await vi.advanceTimersByTimeAsync(5 * WINDOW_MS);
  assert.equal(runs.length, 2);
});

test('the open section follows the address book with what is looked for, and a closed one asks nothing', async () => {
  const asked: string[] = [];
  let isRunning = true;
  const { push } = installTestBridge({
    // Notes the prefix and then answers; `isRunning` is read at each call, so the test can stop
    // and restart the engine between steps.
    [IPC.contacts]: ({ prefix }: { prefix: string }) => (asked.push(prefix), { ok: isRunning, contacts: [] }),
  });
  const report = (event: string, times = 1) => {
    for (let count = 0; count < times; count++) push(IPC.engineEvent, { event, account_id: 'acc:new' });
  };
  const { unmount } = render(<ContactsSection />);
  await pass(160);
  // `splice(0)` hands over the notes and empties them, so that each step sees only its own
  // questions.
  assert.deepEqual(asked.splice(0), ['', '']);
  // None of these events says that contacts changed, so none leads to a reading while the book is
  // readable.
  for (const event of ['delta', 'sync_status', 'import_progress']) report(event);
  await pass(WINDOW_MS);
  assert.deepEqual(asked, []);
  type('Search contacts', '  Alex  ');
  await pass(160);
  // Twenty reports add one question to that of the search itself, and both carry the text without
  // its outer spaces.
  report('contacts_changed', 20);
  await pass(6 * WINDOW_MS);
  assert.deepEqual(asked.splice(0), ['Alex', 'Alex']);
  isRunning = false;
  report('contacts_changed');
  await pass(WINDOW_MS);
  screen.getByText(/Couldn’t load your contacts/);
  isRunning = true;
  // The same event that was ignored before now leads to a new reading, because the last one
  // failed.
  report('sync_status');
  await pass(WINDOW_MS);
  assert.deepEqual([asked.splice(0), screen.queryByText(/Couldn’t load your contacts/)], [['Alex', 'Alex'], null]);
  // The section closes within the window, so the reading already due must not happen.
  report('contacts_changed');
  unmount();
  await pass(WINDOW_MS);
  assert.deepEqual(asked, []);
});

/** An address book that works, with what was written to it. */
function addressBook(contacts: ContactsListItem[]) {
  // The port looks into this object at each call, so a test can swap the contacts or set a refusal
  // while the section is open.
  const book = { contacts, refusal: undefined as string | undefined, saved: [] as ContactsListItem[] };
  const port: Required<ContactsPort> = {
    query: async ({ prefix }) => filterContacts(book.contacts, prefix),
    read: async ({ contact_id }) => book.contacts.find((each) => each.contact_id === contact_id) ?? null,
    async save(contact) {
      // A refusal returns before anything is noted, so `saved` holds only what was really written.
      if (book.refusal !== undefined) return { ok: false, error: book.refusal };
      book.saved.push(contact);
      book.contacts = reduceContactsLocal(book.contacts, { type: 'upsert', contact });
      return { ok: true };
    },
    async delete({ contact_id: contactId }) {
      book.contacts = reduceContactsLocal(book.contacts, { type: 'delete', contactId });
      return { ok: true };
    },
    mailParticipants: async () => [],
  };
  return { book, port };
}

async function openSection(port: ContactsPort) {
  installTestBridge();
  // An older bridge tells nothing of the engine.
  Object.assign(globalThis, { tavren: { ...getBridge(), live: {} } });
  // Nothing has a size here, and a list without one shows no rows.
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600);
  render(<ContactsSection port={port} />);
  // Gives the first reading time to arrive, so that tests begin with the contacts on screen.
  await pass(200);
}
const openContact = (name: string) => act(async () => void fireEvent.click(screen.getByText(name)));

test('whoever types a name and goes on at once opens that person, and nobody else', async () => {
  await openSection(addressBook([person('Ada'), person('Zoe')]).port);
  screen.getByLabelText('Search contacts').focus();
  type('Search contacts', 'zoe');
  const press = (key: string) => void fireEvent.keyDown(document.activeElement!, { key });
  // No time passes between the typing and these keys, so the list still holds Ada first. Both
  // presses have to wait for the search, or Ada would be opened.
  await act(async () => {
    press('ArrowDown');
    press('Enter');
  });
  assert.equal(screen.getByRole('heading').textContent, 'Zoe');
});

test('a contact that is renamed keeps all else, and one that another window changed is not overwritten unseen', async () => {
  const emails = Array.from({ length: 300 }, (_, index) => `p${index}@crowd.example`);
  // The addresses, phone and title are what a renaming could lose. The line break in the name is
  // looked for as a space on screen.
  const crowd = person('Crowd\nof Ada', { contact_id: 'c', emails, phones: ['1'], title: 'All' });
  const { book, port } = addressBook([crowd]);
  await openSection(port);
  await openContact('Crowd of Ada');
  await press('Edit');
  type('Name', 'Everyone');
  book.refusal = 'The disk is full.';
  await press('Save contact');
  assert.equal(screen.getByRole('alert').textContent, 'The disk is full.');
  book.refusal = undefined;
  // The other window dropped the first address, added one and set an organisation; the next line
  // changes the name as well, which clashes with the renaming.
  const elsewhere = { ...crowd, org: 'Harbour Line', emails: [...emails.slice(1), 'new@crowd.example'] };
  book.contacts = [{ ...elsewhere, display_name: 'Nobody' }];
  await press('Save contact');
  assert.match(screen.getByRole('alert').textContent ?? '', /changed meanwhile: its name is now “Nobody”/);
  // The first attempt only tells of the clash. The second, made knowingly, writes the typed name
  // over the other window's contact and keeps its remaining changes.
  assert.deepEqual(book.saved, []);
  await press('Save contact');
  assert.deepEqual(book.saved, [{ ...elsewhere, display_name: 'Everyone' }]);
  assert.ok(screen.getByRole('heading', { name: 'Everyone' }));
});

test('a contact is entered, found in the list and deleted after a question', async () => {
  const { book, port } = addressBook([person('Cleo')]);
  await openSection(port);
  await press('Add contact');
  type('Name', 'Bea');
  // Without an @ this is no address: the form stays open with the fault shown, and the corrected
  // text can be saved from there.
  type('Email', 'bea');
  await press('Save contact');
  assert.equal(screen.getByRole('alert').textContent, 'Enter a valid email address.');
  type('Email', 'bea@quay.example\nbea@home.example');
  await press('Save contact');
  const [saved] = book.saved;
  // A contact entered by hand belongs to the local address book rather than to a mail account, and
  // keeps both addresses in the order of their lines.
  assert.deepEqual(
    [saved?.account_id, saved?.source, saved?.emails],
    ['local-address-book', 'user', ['bea@quay.example', 'bea@home.example']],
  );
  await press('Back to contacts list');
  const names = () => screen.getAllByRole('option').map((row) => row.querySelector('bdi')?.textContent);
  assert.deepEqual(names(), ['Bea', 'Cleo']);
  await openContact('Bea');
  // This button only opens the question and the book still holds two. It then disappears, so the
  // plain “Delete” below is the answer to the question.
  await press('Delete Bea');
  assert.equal(book.contacts.length, 2);
  await press('Delete');
  assert.deepEqual([names(), book.contacts.length], [['Cleo'], 1]);
});

test('a contact whose saving takes its time opens for nobody who has gone on, and words that were left wait', async () => {
  const { book, port } = addressBook([person('Cleo')]);
  const saving = Promise.withResolvers<void>();
  // Taken out before the port's method is replaced, or the new one would call itself without end.
  const { save } = port;
  port.save = async (contact) => {
    await saving.promise;
    return save(contact);
  };
  await openSection(port);
  await press('Add contact');
  type('Name', 'Bea');
  type('Email', 'bea@quay.example');
  await press('Save contact');
  // Leaves the form while the saving is still held back by the promise.
  fireEvent.keyDown(screen.getByLabelText('Name'), { key: 'Escape' });
  await openContact('Cleo');
  // The contact is stored now, but its late arrival must not take the view away from Cleo.
  await act(async () => saving.resolve());
  assert.equal(screen.getByRole('heading').textContent, 'Cleo');
  assert.equal(book.saved.length, 1);

  await press('Edit');
  type('Organisation', 'Quay');
  // Escape leaves the words waiting under the contact's name and they are back at the next Edit.
  // Cancel, further down, gives them up, so the field is empty again.
  fireEvent.keyDown(screen.getByLabelText('Name'), { key: 'Escape' });
  assert.deepEqual(namesOfAll(), ['Cleo']);
  await press('Edit');
  assert.equal(screen.getByLabelText<HTMLInputElement>('Organisation').value, 'Quay');
  await press('Cancel');
  assert.deepEqual(namesOfAll(), []);
  await press('Edit');
  assert.equal(screen.getByLabelText<HTMLInputElement>('Organisation').value, '');
  await press('Cancel');
  await press('Back to contacts list');
  // The words for Bea were used by the saving, although its form had long been left, so a new
  // contact begins blank.
  await press('Add contact');
  assert.equal(screen.getByLabelText<HTMLInputElement>('Name').value, '');
});

test('an address book that can only be read offers no change, and an unreadable one is not called empty', async () => {
  const { port } = addressBook([person('Cleo')]);
  // The second port can save but not delete. That is not enough either: editing is offered for
  // neither.
  for (const half of [{ query: port.query }, { query: port.query, save: port.save }]) {
    await openSection(half);
    assert.ok(screen.getByText('Editing contacts is not available yet'));
    assert.equal(screen.queryByText(/^Edits stay on this device/), null);
    await openContact('Cleo');
    assert.deepEqual(
      screen.getAllByRole('button').map(({ textContent }) => textContent),
      ['Back'],
    );
    // Both rounds draw into one document, so the first has to go before the second looks for its
    // texts.
    cleanup();
  }
  await openSection({ query: () => Promise.reject(new Error('engine_error')) });
  assert.match(screen.getByRole('alert').textContent ?? '', /Couldn’t load your contacts/);
});

test('people of recent mail are added once, the first refusal ends it, and what was saved stays', async () => {
  const { book, port } = addressBook([person('Cleo')]);
  // Only two of these five are new. Cleo is known whatever the case of her address, Dan appears
  // twice, and the no-reply address is no person; Dan and Eve remain.
  const people = ['CLEO@far.example', 'dan@far.example', 'Dan@far.example', 'no-reply@shop.example', 'eve@far.example'];
  port.mailParticipants = async () => people.map((email) => ({ name: null, email, accountId: 'acc:ada' }));
  const { save } = port;
  // Lets the first contact through and refuses from the second on, so the adding ends with Dan
  // saved and Eve not.
  port.save = async (contact) => (book.saved.length > 0 ? { ok: false } : save(contact));
  await openSection(port);
  await press('Add people from mail');
  assert.equal(screen.getByRole('alert').textContent, 'Could not save a contact from mail.');
  assert.deepEqual(
    book.saved.map(({ contact_id, account_id }) => [contact_id, account_id]),
    [['mail:dan@far.example', 'acc:ada']],
  );
  port.save = save;
  // With saving restored, this press adds Eve alone, as Dan is known by now. The next finds
  // nobody, which leaves two saved in all.
  await press('Add people from mail');
  await press('Add people from mail');
  assert.ok(screen.getByText('No new people were in that mail.'));
  assert.equal(book.saved.length, 2);
});

test('contacts are named, ordered, found and replaced as people expect', () => {
  const ann = person('Ann', { org: 'Quay' });
  // The last one has no name and goes by its address. Émile belongs between B and Z, which a
  // comparison by character codes would miss.
  const list = [person('Émile'), ann, person('Zoe'), person('', { display_name: null, emails: ['bo@x.example'] })];
  const names = (contacts: readonly ContactsListItem[]) => contacts.map(contactPrimaryLabel).join();
  assert.equal(names(rankContacts(list)), 'Ann,bo@x.example,Émile,Zoe');
  // A blank search gives back the very same array, not a copy; the strict comparison would fail
  // for an equal one.
  assert.equal(filterContacts(list, '  '), list);
  assert.equal(names(filterContacts(list, 'QUAY')), 'Ann');
  const renamed = { ...ann, display_name: 'Anna' };
  // The changed contact stays in its place, second of four, instead of moving to the end.
  assert.equal(names(reduceContactsLocal(list, { type: 'upsert', contact: renamed })), 'Émile,Anna,Zoe,bo@x.example');
  const namesake = { ...ann, account_id: 'acc:other' };
  // The same id under another account is another contact, so the list grows from four to five.
  assert.equal(reduceContactsLocal(list, { type: 'upsert', contact: namesake }).length, 5);
  assert.equal(buildUserContact({ displayName: 'Bo', email: 'bo@@x.example', org: '' }), null);
  // The address matches Ann's once its space and capitals are set aside, so nobody is added.
  assert.deepEqual(backfillContactsFromMail([ann], [{ name: 'Ann', email: ' ANN@far.example' }], 0), { added: [] });
});
