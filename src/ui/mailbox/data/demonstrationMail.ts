/** Mail that nobody wrote, for a window that is told to demonstrate itself. */
import type { MessageModel, ThreadHeader } from '../../../engine/mail.ts';
import { escapeHtml } from '../../../shared/escapeHtml.ts';

const DEMONSTRATION_DATE = '2026-01-05T09:00:00.000Z';
const READER = { display_name: 'You', email: 'you@demonstration.example' };
const person = (display_name: string) => ({
  display_name,
  email: `${display_name.toLowerCase().replace(/\W+/g, '.')}@demonstration.example`,
});

function message(message_id: string, thread_id: string, more: Partial<MessageModel>): MessageModel {
  return {
    message_id,
    thread_id,
    account_id: 'demonstration',
    subject: null,
    from: person('Unknown'),
    to: [READER],
    cc: [],
    bcc: [],
    reply_to: null,
    date: DEMONSTRATION_DATE,
    body_html: null,
    body_text: null,
    inline_attachments: [],
    attachments: [],
    in_reply_to: null,
    message_id_header: null,
    list_unsubscribe: null,
    labels: [],
    is_read: true,
    is_starred: false,
    importance: 'normal',
    ...more,
  };
}

const quoted = (who: string, text: string) => `<p>On Monday ${who} wrote:</p><blockquote><p>${text}</p></blockquote>`;

const SCRIPTED: Record<string, () => MessageModel[]> = {
  t1: () => [
    message('t1-m1', 't1', {
      subject: 'The garden plan',
      from: person('Fern Hollis'),
      is_starred: true,
      is_read: false,
      body_html: `<p>Here is the plan with the pond in it.</p><img src="cid:plan@demonstration" alt="Plan">${quoted('Fern Hollis', 'Shall we have a pond?')}`,
    }),
  ],
  t2: () => {
    const from = person('Otis Marlow');
    const question = 'Can you look over the offer?';
    return [
      message('t2-m1', 't2', { subject: 'The offer', from, body_html: `<p>${question}</p>` }),
      message('t2-m2', 't2', {
        subject: 'Re: The offer',
        from,
        is_read: false,
        date: '2026-01-05T11:00:00.000Z',
        body_html: `<p>Now with the file.</p>${quoted('Otis Marlow', question)}`,
        attachments: [
          {
            attachment_id: 'offer',
            filename: 'offer.pdf',
            mime_type: 'application/pdf',
            size_bytes: 48_200,
            content_id: null,
          },
        ],
      }),
    ];
  },
  t4: () => [
    message('t4-m1', 't4', {
      subject: 'Bulbs for the spring',
      from: person('Seed and Spade'),
      body_html:
        '<img src="https://news.demonstration.example/open.gif" width="1" height="1"><img src="https://news.demonstration.example/banner.png" width="600" height="200" alt="Tulips"><p>Plant them now.</p>',
      list_unsubscribe: '<https://news.demonstration.example/leave>, <mailto:leave@demonstration.example>',
    }),
  ],
};

export function mockBodiesFor(threadId: string, header?: ThreadHeader): MessageModel[] {
  const scripted = SCRIPTED[threadId]?.();
  if (scripted) return scripted;
  return [
    message(`${threadId}/msg-0`, threadId, {
      account_id: header?.account_id ?? 'demonstration',
      subject: header?.subject ?? null,
      ...(header?.participants[0] && { from: header.participants[0] }),
      date: header?.last_message_at ?? DEMONSTRATION_DATE,
      is_read: header ? header.unread_count === 0 : true,
      body_html: `<p>${escapeHtml(header?.snippet || 'No preview available.')}</p>`,
    }),
  ];
}

/** A list of them, for a window without any other mail. */
export const demonstrationHeaders = (): readonly ThreadHeader[] => HEADERS;

const HEADERS = Object.entries(SCRIPTED).map(([thread_id, messages]): ThreadHeader => {
  const all = messages();
  const newest = all.at(-1)!;
  return {
    thread_id,
    account_id: newest.account_id,
    subject: newest.subject,
    snippet: null,
    participants: [newest.from],
    message_count: all.length,
    unread_count: all.filter(({ is_read }) => !is_read).length,
    has_attachment: all.some(({ attachments }) => attachments.length > 0),
    labels: ['inbox'],
    last_message_at: newest.date,
    importance: newest.importance,
    starred: all.some(({ is_starred }) => is_starred),
  };
});

const MOST_IN_BRIEF = 5;

export const isInDemonstrationBrief = (header: ThreadHeader): boolean => HEADERS.indexOf(header) < MOST_IN_BRIEF;
