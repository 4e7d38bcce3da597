// @vitest-environment jsdom
import assert from 'node:assert/strict';
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeAll, test } from 'vitest';
import { MessageRenderer } from '../../../data/render/messageRenderer.ts';
import { buildRsvpReplyIcs } from '../../../pim/rsvpIcs.ts';
import { readLaterParts } from '../../later.tsx';
import type { ReaderMessageVM } from '../../message/viewModels.ts';
import { toasts } from '../../toast/toasts.ts';
import { Invitation } from './Invitation.tsx';
import type { MessageReaderProps } from './readerProps.ts';

beforeAll(readLaterParts);
// A busy computer draws late.
configure({ asyncUtilTimeout: 10_000 });
afterEach(() => {
  cleanup();
  toasts.clear();
});

const NORA = 'nora@feldt.example';
const invite = (organizer: string, guest = NORA) =>
  `BEGIN:VCALENDAR
METHOD:REQUEST
BEGIN:VEVENT
UID:one
DTSTART:20300107T090000Z
SUMMARY:Launch
ORGANIZER:mailto:${organizer}
ATTENDEE:mailto:${guest}
END:VEVENT
END:VCALENDAR`;
const INVITE = invite('ruth@two.example');

const file = { id: '2', name: 'invite.ics', sizeBytes: 400, mime: 'text/calendar', contentId: null };
const letter = (messageId: string, more: Partial<ReaderMessageVM> = {}) =>
  ({
    messageId,
    messageIdHeader: `<${messageId}@x>`,
    references: [],
    accountId: 'nora',
    accountEmail: NORA,
    fromEmail: 'ruth@two.example',
    iso: '2030-01-01T00:00:00Z',
    bodyText: 'Come!',
    attachments: [file],
    inlineAttachments: [],
    ...more,
  }) as unknown as ReaderMessageVM;

type Services = Partial<MessageReaderProps>;
const contentOf = (ics: string) => ({
  ok: true as const,
  contentBase64: Buffer.from(ics).toString('base64'),
  sizeBytes: ics.length,
  mime: 'text/calendar',
  filename: 'invite.ics',
});

function show(message: ReaderMessageVM, services: Services = {}) {
  const all = { subject: '', renderer: new MessageRenderer(window), messages: [message], ...services };
  return render(<Invitation message={message} services={all} />);
}
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

test('an invitation that came as a file is fetched again when there is a connection, and whoever was invited answers', async () => {
  let isOnline = false;
  const answers: string[] = [];
  show(letter('a'), {
    mailboxAddresses: [NORA, 'Boats@feldt.example'],
    fetchAttachmentContent: async () =>
      isOnline ? contentOf(invite('ruth@two.example', 'boats@feldt.example')) : { ok: false, reason: 'offline: x' },
    onInviteRespond: async (_message, response, { attendeeEmail }) => {
      answers.push(`${response} ${attendeeEmail}`);
      return { ok: true, reason: 'It waits.' };
    },
  });
  await screen.findByText(/the invitation shows when you’re back online/);
  isOnline = true;
  // What listens for it does so some time after the words are shown.
  await waitFor(() => {
    act(() => void window.dispatchEvent(new Event('online')));
    assert.ok(screen.queryByRole('heading', { name: 'Launch' }));
  });
  const button = screen.getByRole('button', { name: 'Maybe' });
  for (let clicks = 0; clicks < 2; clicks++) fireEvent.click(button);
  await screen.findByText('You replied tentative. It waits.');
  assert.deepEqual(answers, ['tentative boats@feldt.example']);
});

test('an answer that is given the moment there is a button is told too', async () => {
  const observer = new MutationObserver(() => {
    const button = screen.queryByText('Maybe');
    if (!button) return;
    observer.disconnect();
    button.click();
  });
  observer.observe(document.body, { childList: true, subtree: true });
  show(letter('e'), {
    fetchAttachmentContent: async () => contentOf(INVITE),
    onInviteRespond: async () => ({ ok: true, reason: 'It waits.' }),
  });
  await screen.findByText('You replied tentative. It waits.');
});

test('an answer goes on when its letter is left, and only a failure is told elsewhere', async () => {
  const { promise, resolve } = Promise.withResolvers<{ ok: boolean; reason?: string }>();
  const message = letter('b', { bodyText: INVITE });
  const services = { onInviteRespond: () => promise };
  const { unmount } = show(message, services);
  press('Accept');
  unmount();
  const again = show(message, services);
  assert.ok(screen.getByRole('button', { name: 'Sending…' }));
  again.unmount();
  resolve({ ok: false, reason: 'The mail server refused it.' });
  await waitFor(() =>
    assert.deepEqual(
      toasts.snapshot().map((toast) => toast.message),
      ['“Launch”: The mail server refused it.'],
    ),
  );
  show(message, services);
  assert.ok(screen.getByRole('button', { name: 'Accept' }));
});

test('a letter says what was answered to it, by the reply that was sent', async () => {
  const message = letter('c', { bodyText: INVITE });
  const reply = (id: string, response: 'accept' | 'decline', iso: string, more: Partial<ReaderMessageVM> = {}) => ({
    ...letter(id, { references: ['<c@x>'], fromEmail: NORA, isSent: true, iso, ...more }),
    response,
  });
  const replies = [
    reply('late', 'decline', '2030-01-03T00:00:00Z'),
    reply('early', 'accept', '2030-01-02T00:00:00Z'),
    reply('unsent', 'accept', '2030-01-04T00:00:00Z', { isDraft: true }),
    {
      ...letter('forged', { references: ['<c@x>'], fromEmail: NORA, iso: '2030-01-04T00:00:00Z' }),
      response: 'accept' as const,
    },
    reply('foreign', 'accept', '2030-01-04T00:00:00Z', { fromEmail: 'bo@x.example' }),
  ];
  show(message, {
    messages: [message, ...replies],
    selfAddresses: [NORA],
    fetchAttachmentContent: async ({ messageId }) => {
      const { response } = replies.find((one) => one.messageId === messageId)!;
      return contentOf(buildRsvpReplyIcs({ inviteIcs: INVITE, response, attendeeEmail: NORA }).ics);
    },
    onInviteRespond: async () => ({ ok: true }),
  });
  await screen.findByText('You declined.');
});

test('nobody answers their own invitation', () => {
  show(letter('d', { bodyText: invite(NORA) }), { onInviteRespond: async () => ({ ok: true }) });
  assert.equal(screen.getByRole('status').textContent, 'You organise this event.');
  assert.equal(screen.queryByRole('button'), null);
});
