/** Letters of the kinds that people get, as their senders write them. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SAMPLE_OWNER, type Person } from './sampleMail.ts';

interface Letter {
  /**
   * Also yields the Message-ID when `id` is absent, so two letters with the same subject and no
   * `id` share one.
   */
  subject: string;
  /**
   * The whole value of the field, name and address together, unlike `to`.
   */
  from: string;
  /** Names the message for the answers to it. */
  id?: string;
  /**
   * The bare `id` of the letter that this one answers; `write` adds the domain and the brackets.
   */
  answers?: string;
  to?: Person;
  /**
   * Complete lines such as `List-Unsubscribe: <…>`, without a line break at the end.
   */
  headers?: string[];
  /** The header fields of the content, a blank line, and the content. */
  content: string;
}

const DAY_MS = 86_400_000;
/**
 * Text is encoded as UTF-8. MIME allows 76 characters in an encoded line, so 60 bytes, which give
 * 80 characters, become a line of 76 and one of 4.
 */
const base64 = (bytes: Buffer | string) => Buffer.from(bytes).toString('base64').replace(/.{76}/g, '$&\n');

/**
 * `content` has to come last: it begins with header fields of its own, and its first blank line
 * ends the header of the whole letter. Without an `id`, "Papers for the yard" is named
 * `Papersfortheyard`.
 */
function write({ subject, from, id, answers, to = SAMPLE_OWNER, headers = [], content }: Letter): string {
  return [
    `From: ${from}`,
    `To: ${to.name} <${to.email}>`,
    `Subject: ${subject}`,
    `Date: ${new Date().toUTCString()}`,
    `Message-ID: <${id ?? subject.replace(/\W/g, '')}@harbourline.example>`,
    ...(answers ? [`In-Reply-To: <${answers}@harbourline.example>`] : []),
    ...headers,
    'MIME-Version: 1.0',
    content,
  ].join('\n');
}

/**
 * The kind serves as the boundary too, so a multipart inside another needs a different kind, as
 * `related` within `mixed` has. With the same kind, the inner closing line would end the outer one
 * early.
 */
const multipart = (kind: string, parts: string[]) =>
  `Content-Type: multipart/${kind}; boundary=${kind}\n\n${parts.map((part) => `--${kind}\n${part}\n`).join('')}--${kind}--\n`;

/**
 * `extra` must end with the Content-Disposition field, because the file name is appended to its
 * last line: `inline` becomes `inline; filename="ferry.jpg"`. The type is declared as given and
 * never checked against the name or the bytes.
 */
const file = (name: string, type: string, bytes: Buffer | string, extra = 'Content-Disposition: attachment') =>
  `Content-Type: ${type}; name="${name}"\n${extra}; filename="${name}"\nContent-Transfer-Encoding: base64\n\n${base64(bytes)}`;

/**
 * The `cid:` address must equal the Content-ID that `designedLetter` gives the picture, or the
 * picture isn't found. The first image is one pixel in size and lies on a remote host instead.
 */
const DESIGN = `<!doctype html><html><body>
<img src="https://pics.example/open.gif" width="1" height="1">
<table role="presentation" width="100%" cellspacing="0" cellpadding="0" bgcolor="#ffffff" style="max-width:600px;margin:0 auto;color:#1d2b33">
<tr><td style="padding:16px 0;border-bottom:3px solid #1f6f7f">
<div style="font-weight:700;font-size:26px;line-height:1.2;color:#14505d">The Tidewater Letter</div>
<div style="font-size:13px;color:#51636c">News from the quay · October</div></td></tr>
<tr><td style="padding:20px 0 12px"><img src="cid:ferry@harbourline" width="600" height="200" alt="The Marigold leaves the north mole at dawn" style="display:block"></td></tr>
<tr><td><div style="font-weight:700;font-size:18px;line-height:1.3;color:#14505d">The Marigold sails again</div>
<p style="margin:8px 0 16px">After eleven weeks in the yard our oldest ferry is back on the northern line. She has a quieter engine, wider doors, and the same brass bell. Come aboard on Saturday: the first crossing is free, and Ravi shows the engine room.</p>
<a href="https://harbourline.example/programme" style="display:inline-block;padding:9px 16px;font-weight:600;color:#ffffff;text-decoration:none;background:#1f6f7f;border-radius:4px">See the first day’s programme</a></td></tr>
<tr><td style="padding:24px 0 0"><table role="presentation" width="100%" cellspacing="0" cellpadding="12" bgcolor="#e8f2f3"><tr><td>
<div style="font-weight:700;color:#14505d">Winter timetable from 26 October</div>
<div>First boat 06:40, last boat 21:10. On Sundays an hour later.</div></td></tr></table></td></tr></table></body></html>`;

/** With a picture that came along, a tracker, and a way out of its list. */
export const designedLetter = (to = SAMPLE_OWNER): string =>
  write({
    to,
    subject: 'Tidewater Letter, October',
    from: 'Ines Carvalho <ines@harbourline.example>',
    headers: [
      'List-Unsubscribe: <https://lists.harbourline.example/leave?id=7>',
      'List-Unsubscribe-Post: List-Unsubscribe=One-Click',
    ],
    content: multipart('mixed', [
      multipart('related', [
        `Content-Type: text/html; charset=utf-8\nContent-Transfer-Encoding: base64\n\n${base64(DESIGN)}`,
        file(
          'ferry.jpg',
          'image/jpeg',
          readFileSync(join(import.meta.dirname, 'ferry.jpg')),
          'Content-ID: <ferry@harbourline>\nContent-Disposition: inline',
        ),
      ]),
      file('timetable.csv', 'text/csv', 'boat,first,last\nMarigold,06:40,21:10\n'),
    ]),
  });

/** For a meeting in a week. */
export function invitationLetter(): string {
  // Both this date and the times below are in UTC, as their Z says. 2026-03-05T14:20:00.000Z is
  // cut to 2026-03-05 and becomes 20260305.
  const day = new Date(Date.now() + 7 * DAY_MS).toISOString().slice(0, 10).replaceAll('-', '');
  // The lines start at the margin because a leading space would join a line to the one before it
  // in this format. The UID is fixed, so each call describes the same event, if on another day.
  const calendar = `BEGIN:VCALENDAR
METHOD:REQUEST
VERSION:2.0
PRODID:-//harbourline.example//Planner//EN
BEGIN:VEVENT
UID:launch@harbourline.example
DTSTAMP:20260101T000000Z
DTSTART:${day}T090000Z
DTEND:${day}T100000Z
SUMMARY:Launch of the Marigold
LOCATION:Quay 4
ORGANIZER;CN=Ruth Salcedo:mailto:ruth.salcedo@harbourline.example
ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:${SAMPLE_OWNER.email}
END:VEVENT
END:VCALENDAR`;
  // In an `alternative` the later part is the preferred one, so the plain text is only for readers
  // that can't show a calendar. The `method` in the part's type repeats the METHOD inside the
  // calendar.
  return write({
    subject: 'Invitation: Launch of the Marigold',
    from: 'Ruth Salcedo <ruth.salcedo@harbourline.example>',
    content: multipart('alternative', [
      'Content-Type: text/plain; charset=utf-8\n\nYou are invited to the launch on Quay 4.',
      `Content-Type: text/calendar; charset=utf-8; method=REQUEST\n\n${calendar}`,
    ]),
  });
}

/** A harmless file, a doubtful one, and a program that calls itself a bill. */
export const filesLetter = (): string =>
  write({
    subject: 'Papers for the yard',
    from: 'Jonas Wetherby <jonas.wetherby@harbourline.example>',
    content: multipart('mixed', [
      'Content-Type: text/plain; charset=utf-8\n\nThe three files you asked for.',
      file('berths.txt', 'text/plain', 'Berth 4 is free from Monday.\n'),
      file('costs.xlsm', 'application/vnd.ms-excel.sheet.macroEnabled.12', 'PK\u0003\u0004 costs'),
      file('invoice.pdf.exe', 'application/pdf', 'MZ\u0090\u0000 a program'),
    ]),
  });

/** Each answer quotes all that came before. The oldest comes first. */
export function longConversation(length: number): string[] {
  const people = ['Tom Achterberg <tom@rowing.example>', 'Amara Okafor <amara@rowing.example>'];
  let quoted = '';
  // The callback runs in order of index, which `quoted` relies on: it carries the text of one
  // letter into the next. A length of 0 gives an empty list.
  return Array.from({ length }, (_, index) => {
    const text = index === 0 ? 'Who has the key to the boat house?' : `Not me. That was answer number ${index}.`;
    const body = quoted ? `${text}\n\nOn Monday somebody wrote:\n${quoted}` : text;
    // With the `m` flag each line gets a mark, empty and already quoted ones included. So the
    // first question stands behind one mark in the second letter and behind two in the third.
    quoted = body.replace(/^/gm, '> ');
    // Letter 2 is `key-2` and answers `key-1`; the first letter answers none. This chain gives the
    // order, as letters built within the same second have equal dates.
    return write({
      subject: `${index === 0 ? '' : 'Re: '}Boat house key`,
      from: people[index % 2]!,
      id: `key-${index}`,
      ...(index > 0 && { answers: `key-${index - 1}` }),
      content: `Content-Type: text/plain; charset=utf-8\n\n${body}`,
    });
  });
}
