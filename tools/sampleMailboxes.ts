/**
 * Three mailboxes of one person on one throw-away server: work, home and the rowing club. What lies in their inboxes is
 * written by hand, and below it lie some years of invented mail.
 */
import { createTransport } from 'nodemailer';
import type { AccountConfig } from '../src/engine/accounts.ts';
import { designedLetter } from './letters.ts';
import { startMailServer, type MailServer } from './mailServer.ts';
import { fillMaildir, generateMessages, type Person, type SampleMessage } from './sampleMail.ts';
import { CONVERSATIONS, type Conversation, type MailboxName } from './sampleConversations.ts';
import { accountOn } from './sampleMailbox.ts';

const PASSWORD = 'harbour-4471';
const HOUR_MS = 3_600_000;
/** The invented mail is older than all that is written here. */
const OLDER_THAN_MS = 40 * 24 * HOUR_MS;

/**
 * The keys also serve as the display names of the accounts, and their order decides the seed of
 * each mailbox. The parts before the "@" must differ, since they alone name the folder in which a
 * user's mail is stored.
 */
const OWNERS: Record<MailboxName, Person & { olderMessages: number }> = {
  'Harbour Line': { name: 'Nora Feldt', email: 'nora.feldt@harbourline.example', olderMessages: 1500 },
  Private: { name: 'Nora Feldt', email: 'nora@feldt.example', olderMessages: 400 },
  'Rowing club': { name: 'Nora Feldt', email: 'crew@rowingclub.example', olderMessages: 60 },
};

/** Where old mail lies: the inboxes hold only what is written above. */
const OLD_FOLDERS: Record<MailboxName, Record<string, string>> = {
  'Harbour Line': {
    'Projects/Ferry terminal': 'Tenders',
    'Projects/Quay survey': 'Yard and repairs',
    Suppliers: 'Tenders',
  },
  Private: { Family: 'House' },
  'Rowing club': {},
};

/**
 * Sent mail stays where it is. Everything without an entry goes to `Archive`, including old mail
 * from the inbox, `Junk` and `Trash`; `Suppliers` becomes `Tenders` at work but `Archive` in the
 * private mailbox.
 */
const oldFolder = (mailbox: MailboxName, folder: string) =>
  folder === 'Sent' ? folder : (OLD_FOLDERS[mailbox][folder] ?? 'Archive');

/**
 * Builds messages without sending them. `buffer` makes the result a Buffer, which the cast in
 * `write` relies on, and the Windows line ends give the CRLF that `fillMaildir` counts on for its
 * sizes.
 */
const writer = createTransport({ streamTransport: true, buffer: true, newline: 'windows' });

/**
 * "Me" returns the very object from `OWNERS`, so own letters can be told by identity. Anybody else
 * gets a new object on every call and has to be compared by address. "Jonas Wetherby" is at
 * `harbourline.example` in the work mailbox and at `wetherby.example` in the others.
 */
function personOf(name: string, { mailbox }: Conversation): Person {
  if (name === 'Me') return OWNERS[mailbox];
  const words = name
    .toLowerCase()
    .replace(/[^a-z ]/g, '')
    .split(/ +/);
  return { name, email: `${words.join('.')}@${mailbox === 'Harbour Line' ? 'harbourline' : words.at(-1)}.example` };
}

/** A small drawing, a table, or a page that any program opens. */
function contentOf(fileName: string): string {
  if (fileName.endsWith('.csv')) return 'boat,first,last\nMarigold,06:40,21:10\n';
  if (fileName.endsWith('.svg')) {
    return '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 24"><path d="M4 16h32l-6 6H10z" fill="#1f6f7f"/></svg>';
  }
  return '%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj 3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF\n';
}

/**
 * Turns a handwritten conversation into messages, in the order of its letters. Each letter must
 * start with the author's name, a colon and a space.
 */
async function write(conversation: Conversation, now: number): Promise<SampleMessage[]> {
  const { mailbox, subject, hoursAgo, folder = 'INBOX', is = [], files = [], letters } = conversation;
  const authors = letters.map((letter) => personOf(letter.slice(0, letter.indexOf(':')), conversation));
  // Keyed by address, so someone who wrote several letters is listed once.
  const others = [...new Map(authors.map((author) => [author.email, author])).values()];
  // Follows from subject, position and mailbox alone, so letters can refer to earlier ones while
  // all are being built at the same time. Two conversations in one mailbox therefore need
  // different subjects.
  const id = (index: number) => `<${subject.replace(/\W/g, '')}.${index}@${mailbox.replace(/\W/g, '')}.example>`;
  const toAddress = ({ name, email }: Person) => ({ name, address: email });
  return Promise.all(
    letters.map(async (letter, index): Promise<SampleMessage> => {
      const author = authors[index]!;
      const isOwn = author === OWNERS[mailbox];
      const isLast = index === letters.length - 1;
      // `hoursAgo` is the age of the last letter, and those before it lie five hours apart: three
      // letters with a value of 2 are 12, 7 and 2 hours old.
      const receivedMs = now - (hoursAgo + (letters.length - 1 - index) * 5) * HOUR_MS;
      const readers = [...new Set([OWNERS[mailbox], ...others])].filter(({ email }) => email !== author.email);
      const { message } = await writer.sendMail({
        from: toAddress(author),
        to: readers.map(toAddress),
        subject: index === 0 ? subject : `Re: ${subject}`,
        date: new Date(receivedMs),
        messageId: id(index),
        ...(index > 0 && { inReplyTo: id(index - 1), references: letters.slice(0, index).map((_, at) => id(at)) }),
        text: letter.slice(letter.indexOf(':') + 2),
        attachments: isLast ? files.map((filename) => ({ filename, content: contentOf(filename) })) : [],
      });
      // Only the last letter can be unread or starred. A received letter counts as answered if the
      // owner wrote the next one. Own letters move to `Sent` only from the inbox; in any other
      // folder the conversation stays together.
      return {
        folder: isOwn && folder === 'INBOX' ? 'Sent' : folder,
        isRead: isOwn || !isLast || !is.includes('unread'),
        isStarred: isLast && is.includes('starred'),
        isAnswered: !isOwn && authors[index + 1] === OWNERS[mailbox],
        receivedMs,
        source: (message as Buffer).toString(),
      };
    }),
  );
}

export async function startSampleMailboxes(folder: string): Promise<{ server: MailServer; accounts: AccountConfig[] }> {
  const mailboxes = Object.entries(OWNERS) as [MailboxName, (typeof OWNERS)[MailboxName]][];
  const server = await startMailServer({
    folder,
    users: Object.fromEntries(mailboxes.map(([, { email }]) => [email, PASSWORD])),
  });
  const now = Date.now();
  for (const [index, [label, owner]] of mailboxes.entries()) {
    const written = await Promise.all(
      CONVERSATIONS.filter(({ mailbox }) => mailbox === label).map((conversation) => write(conversation, now)),
    );
    // A different seed for each mailbox keeps their invented mail from being alike. The owner is
    // passed on so that the conversations are addressed to this person.
    const older = generateMessages(owner.olderMessages, { seed: index + 1, until: now - OLDER_THAN_MS, owner });
    const messages = [
      ...written.flat(),
      ...older.map((message) => ({ ...message, isRead: true, folder: oldFolder(label, message.folder) })),
    ];
    // Called once for each mailbox with all its messages, because the list of subscribed folders
    // is written anew on every call.
    fillMaildir(server, owner.email.split('@')[0]!, messages);
  }
  await server.deliver(OWNERS['Harbour Line'].email, designedLetter(OWNERS['Harbour Line']));
  const accounts = mailboxes.map(([name, { email }]) => accountOn(server, { email, name, password: PASSWORD }));
  return { server, accounts };
}
