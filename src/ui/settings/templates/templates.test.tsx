// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, test } from 'vitest';
import { subscribeComposeRequests } from '../../composer/composeBus.ts';
import type { ComposeMode } from '../../composer/draft.ts';
import { templateDesk } from './templateDesk.ts';
import { TemplatesSection } from './TemplatesSection.tsx';
import { MAX_TEMPLATES, readTemplates, writeTemplates, type Template } from '../../composer/templatesModel.ts';

/**
 * The blank subject, the markup in the body and the empty cc and bcc are carried through
 * unchanged; the last test compares them field by field with the letter that is opened.
 */
const MINUTES: Template = {
  id: '1',
  name: 'Minutes',
  to: ['crew@x.example', 'Ada <ada@x.example>'],
  cc: [],
  bcc: [],
  subject: ' ',
  body: '<b>Hello</b>',
  updatedAtMs: 1,
};

beforeEach(() => localStorage.clear());
// Unmounting alone would not do: the desk keeps an open form beyond its component, as the first
// test relies on, so a form left open would turn up in the next test.
afterEach(() => {
  cleanup();
  templateDesk.putAway();
});

/**
 * A name given as a string must match the whole accessible name, so 'Delete' does not find 'Delete
 * template Minutes'. The lookup throws when no button or more than one matches.
 */
const press = (name: string | RegExp, within_: HTMLElement = document.body) =>
  fireEvent.click(within(within_).getByRole('button', { name }));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
/**
 * Reads what was stored, not what is shown, so a test can tell a refused save from a kept one.
 */
const names = () => readTemplates().map(({ name }) => name);

test('a template is written, changed and deleted, and only after a yes', () => {
  render(<TemplatesSection />);
  press('New template');
  press('Save template');
  assert.equal(screen.getByRole('alert').textContent, 'Give this template a name.');
  assert.deepEqual(names(), []);
  type('Name', ' Minutes ');
  type('To', 'crew@x.example');
  press('Save template');
  assert.ok(screen.getByText('(no subject) · To crew@x.example'));
  // The name was typed as ' Minutes ' and is found here without its blanks.
  press('Edit template Minutes');
  type('Subject', 'Tuesday');
  // Whoever leaves the settings finds the words again.
  cleanup();
  render(<TemplatesSection />);
  press('Save template');
  assert.ok(screen.getByText('Tuesday · To crew@x.example'));
  press('Delete template Minutes');
  // A function, since the question is asked twice and each time has to be looked up afresh.
  const question = () => screen.getByRole('group', { name: 'Confirm deleting Minutes' });
  assert.match(question().textContent ?? '', /^Delete Minutes\? This cannot be undone\./);
  press('Cancel', question());
  assert.deepEqual(names(), ['Minutes']);
  press('Delete template Minutes');
  press('Delete', question());
  assert.deepEqual(names(), []);
});

test('what cannot be stored stays in the form, which says why', () => {
  // Fills the store exactly to its limit, so that one more is the first to be refused.
  writeTemplates(Array.from({ length: MAX_TEMPLATES }, (_, index) => ({ ...MINUTES, id: String(index) })));
  render(<TemplatesSection />);
  press('New template');
  type('Name', 'One more');
  press('Save template');
  assert.equal(
    screen.getByRole('alert').textContent,
    `You can save up to ${MAX_TEMPLATES} templates. Delete one before adding another.`,
  );
  assert.equal(screen.getByLabelText<HTMLInputElement>('Name').value, 'One more');
  assert.equal(names().length, MAX_TEMPLATES);
});

test('a template opens a letter, and says so when nobody can write one here', () => {
  writeTemplates([MINUTES]);
  render(<TemplatesSection />);
  press('Use template Minutes');
  // Nobody has subscribed to compose requests yet, so this press finds no taker.
  assert.match(screen.getByRole('alert').textContent ?? '', /nothing was opened/);
  const opened: ComposeMode[] = [];
  const leave = subscribeComposeRequests((mode) => void opened.push(mode));
  press('Use template Minutes');
  leave();
  const { to, cc, bcc, subject, body } = MINUTES;
  // Exactly one request: the earlier press was not kept for later. The template's id, name and
  // time stay out of the seed.
  assert.deepEqual(opened, [{ kind: 'mailto', seed: { to, cc, bcc, subject, body } }]);
});
