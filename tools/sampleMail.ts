/**
 * Invents a mailbox that looks like somebody's: conversations with replies, newsletters, receipts, attachments, several
 * folders. The same seed gives the same mail. Every name is made up, and every address ends in ".example".
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { GoogleMailbox } from './gmail/googleMailbox.ts';
import type { MailServer } from './mailServer.ts';
import { createRandom } from './random.ts';

/**
 * One mail as it should lie in a mailbox: the complete message text plus the state that is not
 * part of that text. Levels in `folder` are parted by "/", and `INBOX` stands for the inbox
 * itself; the two functions that fill a mailbox each translate this into their own naming.
 * `receivedMs` counts milliseconds since 1970.
 */
export interface SampleMessage {
  folder: string;
  isRead: boolean;
  isStarred: boolean;
  isAnswered: boolean;
  receivedMs: number;
  source: string;
}

export interface Person {
  name: string;
  email: string;
}

export const SAMPLE_OWNER: Person = { name: 'Alice Moreau', email: 'alice@harbourline.example' };

const DAY_MS = 86_400_000;

/**
 * These lists are built while the module loads. That works because `person` is a function
 * declaration and so exists before its place in the file is reached; as a `const` arrow it would
 * throw here.
 */
const COLLEAGUES =
  `Tomás Okafor, Ingrid Halloran, Priya Castellan, Jonas Wetherby, Mei-Lin Abara, Declan Voss, Noor Lindqvist, Samuel Ferrante, Yuki Brandt, Carmen Idowu, Oskar Penhallow, Ruth Salcedo`
    .split(', ')
    .map((name) => person(name, 'harbourline.example'));

/**
 * The remainder of the index hands out the three domains in turn, so the twelve names fall into
 * three groups of four: the first, fourth, seventh and tenth share `northquay.example`.
 */
const OTHERS =
  `Hugo Marchetti, Elena Strand, Farah Quillon, Ben Ashdown, Lucía Tregarth, Anders Mbeki, Zoë Karlsen, Patrick Imanov, Greta Solano, Kwame Ridley, Nadia Fenwick, Ivo Castellanos`
    .split(', ')
    .map((name, index) => person(name, ['northquay.example', 'brightmeadow.example', 'mailroom.example'][index % 3]!));

const FRIENDS = ['Margot Moreau', 'Theo Moreau', 'Sanne Holloway', 'Rafael Winter', 'Isla Drummond'].map((name) =>
  person(name, 'home.example'),
);

/**
 * The material for one conversation. The whole `opening` becomes the first mail, one paragraph for
 * each entry, while each later mail takes a single entry of `replies`, in order. A word in braces
 * must be a key of `WORDS`, otherwise "undefined" ends up in the text. `folder` holds only what
 * the owner receives; what the owner writes goes to `Sent`.
 */
interface Topic {
  subject: string;
  folder: string;
  people: Person[];
  opening: string[];
  replies: string[];
}

const TOPICS: Topic[] = [
  {
    subject: 'Timetable for the {place} ferry terminal',
    folder: 'Projects/Ferry terminal',
    people: COLLEAGUES,
    opening: [
      'I put the new timetable for the {place} terminal into the shared folder. The pile work now starts in week {week}, one week later than planned, because the barge is needed elsewhere first.',
      'Could you check whether the electricians can still come before the roof goes on? If they cannot, we lose about {number} days.',
    ],
    replies: [
      'The electricians can come on {day}, but only until noon. I would rather have them for a whole day the week after.',
      'I spoke with the harbour office. They want the quay free by {day}, otherwise everything else can move.',
      'That works. I have changed the plan and told the crane people.',
      'One more thing: the drawings still show the old stairs. Who has the newer version?',
    ],
  },
  {
    subject: 'Budget {year}: questions before {day}',
    folder: 'INBOX',
    people: COLLEAGUES,
    opening: [
      'Before the budget goes to the board on {day}, I need three figures from you: travel, training, and what we expect to pay for the new plotter.',
      'Last year we were {number} percent below plan, mostly because two positions stayed open until autumn.',
    ],
    replies: [
      'Travel stays as it was. For training I would ask for a little more, because two people start in {month}.',
      'The plotter costs {amount} with the service contract. Without it we save {number} percent, but last time that was a false economy.',
      'Thank you, that is all I needed. The draft is attached to my next mail.',
      'Could we talk about this for ten minutes tomorrow? It is quicker than writing.',
    ],
  },
  {
    subject: 'Site visit in {place}',
    folder: 'INBOX',
    people: OTHERS,
    opening: [
      'We would like to show you the finished north wall before the scaffolding comes down. Would {day} in week {week} suit you?',
      'The train arrives at 9:40 and I can pick you up at the station. Please bring boots, the yard is still mud.',
    ],
    replies: [
      '{day} is good. I will bring Jonas, who has not seen the site since spring.',
      'The weather looks bad for that day. Shall we keep the date and decide the evening before?',
      'Lovely, see you then. I have booked a table for four at the place by the lock.',
      'Here are the photographs from the visit. The third one shows the crack I meant.',
    ],
  },
  {
    subject: 'Offer for {number} window frames',
    folder: 'Suppliers',
    people: OTHERS,
    opening: [
      'Thank you for your enquiry. We can deliver {number} frames in oak for {amount}, including transport to {place}. The price holds until the end of {month}.',
      'With aluminium cladding the frames last longer near salt water. I have added that as a second option.',
    ],
    replies: [
      'Thank you. Could you split the delivery in two? We have no dry place for all of them at once.',
      'Two deliveries are possible without extra cost if the first one comes before {month}.',
      'We take the second option. The order follows by post, signed by Ingrid.',
      'The confirmation is attached. Your contact for the delivery is our driver, who calls an hour before he arrives.',
    ],
  },
  {
    subject: 'Sunday lunch',
    folder: 'INBOX',
    people: FRIENDS,
    opening: [
      'Are you free for lunch on Sunday? Your aunt comes too and wants to hear everything about the new flat.',
      'I thought of the lemon chicken, unless somebody has stopped eating chicken again.',
    ],
    replies: [
      'We are coming, all three of us. I bring the dessert.',
      'Sunday is difficult, but I could come for coffee around four.',
      'Perfect. Bring the big bowl back if you find it, I have been looking for it since {month}.',
      'It was so nice to see you all. The recipe is below, as promised: two lemons, not one.',
    ],
  },
  {
    subject: 'Walking tour in {month}',
    folder: 'Family',
    people: FRIENDS,
    opening: [
      'I looked at the map again. If we start in {place} we can do it in {number} short days and sleep in a hut every night but one.',
      'Who has a tent that survived last year?',
    ],
    replies: [
      'Mine has survived, the poles have not. I can borrow one.',
      'The second hut is full on the Saturday. We could go the other way round, then it fits.',
      'Booked! I paid for all of us, that is {amount} each. No hurry.',
      'Do not forget that the last bus back leaves at 17:05. I do not want to run again.',
    ],
  },
  {
    subject: 'Draft of the report on quay {number}',
    folder: 'Projects/Quay survey',
    people: COLLEAGUES,
    opening: [
      'Here is the draft. Chapters one to three are finished, the fourth still lacks the measurements from {place}.',
      'Please look at the table on page {number} most of all. The values from {month} do not agree with what the divers told us.',
    ],
    replies: [
      'I read it on the train. It is clear and to the point, only the summary promises more than chapter three delivers.',
      'The divers were right. The sensor at the east end had slipped by {number} centimetres. I have corrected the table.',
      'Can we send it on {day}? The client asked twice.',
      'Sent. Thank you all, especially for the late evening on {day}.',
    ],
  },
  {
    subject: 'Your application as a draughtsperson',
    folder: 'Archive',
    people: OTHERS,
    opening: [
      'I saw your advertisement and would like to apply. For six years I have drawn harbour buildings, the last two of them in {place}.',
      'My papers are attached. I could start in {month}.',
    ],
    replies: [
      'Thank you for your application. We would like to meet you. Would {day} at ten suit you?',
      'Yes, with pleasure. Shall I bring printed drawings or is a screen enough?',
      'Printed ones, please. We like to lay them on the big table.',
    ],
  },
];

/**
 * A conversation draws one value for every key here and keeps it to the end, so a place named in
 * the subject is the same in the replies. Adding a key or a value shifts the random sequence, and
 * with it all mail that follows for a given seed.
 */
const WORDS: Record<string, string[]> = {
  place: ['Port Ellery', 'Saltmarsh', 'Windholm', 'Great Orrin', 'Kestrel Bay', 'Lower Tamsin'],
  day: ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday'],
  month: ['January', 'March', 'April', 'June', 'September', 'October', 'November'],
  year: ['2024', '2025', '2026', '2027'],
  week: ['12', '18', '23', '31', '38', '44'],
  number: ['3', '4', '6', '8', '12', '14', '20', '24'],
  amount: ['€ 84', '€ 340', '€ 1,250', '€ 4,780', '€ 12,400'],
};

const NEWSLETTERS = [
  { name: 'The Tide Table', email: 'letters@tidetable.example', title: 'What moved along the coast this week' },
  { name: 'Slow Kitchen', email: 'hello@slowkitchen.example', title: 'Five things to cook when it rains' },
  { name: 'Paper & Plan', email: 'news@paperandplan.example', title: 'Drawing tools that outlive their owners' },
];

const ARTICLES = [
  ['A lighthouse becomes a library', 'Nobody wanted the tower. Then a retired pilot brought four hundred books.'],
  ['Why old brick is back', 'Builders pay more for a used brick than for a new one, and they have a reason.'],
  ['Soup for patient people', 'It takes six hours and needs you for ten minutes of them.'],
  ['The map that was wrong for a century', 'An island was on every chart until somebody tried to land on it.'],
  ['Letters from readers', 'On bicycles, on bread, and on whether gulls remember faces.'],
];

const SHOPS = [
  { name: 'Fenn & Daughters', email: 'orders@fennanddaughters.example', goods: 'drawing ink, 3 bottles' },
  { name: 'Northline Rail', email: 'tickets@northline.example', goods: 'return ticket, second class' },
  { name: 'Greenhook Garden', email: 'shop@greenhook.example', goods: 'apple tree, two years old' },
];

/** Yields that many messages, conversation by conversation. */
export function* generateMessages(
  count: number,
  { seed = 1, until = Date.now(), owner = SAMPLE_OWNER } = {},
): Generator<SampleMessage> {
  // A single random sequence feeds everything below. Each draw moves it on, so adding, dropping or
  // reordering one changes all later messages of the same seed. Dates and message ids also depend
  // on `until`, which is the current time unless the caller fixes it.
  const random = createRandom(seed);
  // Needs a list that is not empty and a random value below 1; otherwise the index misses the list
  // and the result is undefined despite the type.
  const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)]!;
  const fill = (text: string, words: Record<string, string>) => text.replace(/\{(\w+)\}/g, (_, key) => words[key]!);
  // Spreads the mail at about twenty messages a day, but over no less than two weeks: 1000
  // messages reach back 50 days, and 60 messages reach back 14 days instead of 3.
  const spanDays = Math.max(14, count / 20);
  let left = count;
  let serial = 0;

  // Puts the headers every kind of mail shares around the given content. `parts` must begin with
  // its own Content-Type header and contain the blank line that ends the headers, which is why it
  // is joined last and why further headers have to come in through `headers`.
  const compose = (options: {
    from: Person;
    to: Person[];
    subject: string;
    sentMs: number;
    headers?: string[];
    parts: string;
  }) => {
    // The serial number keeps ids apart within one run, and the seed keeps apart the ids of
    // mailboxes made with different seeds. The number is raised here, before the Received line
    // below uses it.
    const id = `<${seed}.${++serial}.${options.sentMs.toString(36)}@${options.from.email.split('@')[1]}>`;
    const domain = options.from.email.split('@')[1]!;
    // Random digits in base 36, not computed from the message. `slice(2)` drops the leading "0.",
    // and the repeated digits are cut to at most 72 characters a line. This takes four draws from
    // the shared sequence for every message.
    const signature = Array.from({ length: 4 }, () => random().toString(36).slice(2).repeat(7).slice(0, 72));
    const source = [
      `Return-Path: <${options.from.email}>`,
      `Received: from mx.${domain} (mx.${domain} [192.0.2.${serial % 250}])\r\n\tby mx.harbourline.example with ESMTPS; ${rfcDate(options.sentMs + 2000)}`,
      `Received: from desk.${domain} by mx.${domain} with ESMTPSA; ${rfcDate(options.sentMs + 1000)}`,
      `Authentication-Results: mx.harbourline.example; dkim=pass header.d=${domain};\r\n\tspf=pass smtp.mailfrom=${options.from.email}; dmarc=pass`,
      `DKIM-Signature: v=1; a=rsa-sha256; c=relaxed/relaxed; d=${domain}; s=mail;\r\n\th=from:to:subject:date; b=${signature.join('\r\n\t ')}`,
      `Message-ID: ${id}`,
      `Date: ${rfcDate(options.sentMs)}`,
      `From: ${address(options.from)}`,
      `To: ${options.to.map(address).join(', ')}`,
      `Subject: ${encodeWord(options.subject)}`,
      ...(options.headers ?? []),
      'MIME-Version: 1.0',
      options.parts,
    ].join('\r\n');
    return { id, source };
  };

  // Yields the mails of one thread from oldest to newest, each quoting all before it. The caller
  // may stop in the middle, when enough messages have been made.
  function* conversation(topic: Topic): Generator<SampleMessage> {
    const words = Object.fromEntries(Object.entries(WORDS).map(([key, values]) => [key, pick(values)]));
    const subject = fill(topic.subject, words);
    // Both draws can hit the same person. The set used for `readers` then leaves a conversation
    // between two instead of three.
    const others = [pick(topic.people), pick(topic.people)];
    // Squaring favours short threads. With four replies the factor is 7: a draw of 0.5 gives 1 +
    // floor(1.75) = 2 mails, draws below about 0.38 give a single one, and the longest thread has
    // 7.
    const length = 1 + Math.floor(random() ** 2 * (topic.replies.length + 3));
    // The exponent pulls the start towards `until`: a draw of 0.25 goes back only an eighth of the
    // span. A draw of exactly 0 starts at `until` itself, so the loop below does not run and the
    // conversation yields nothing; the main loop then simply picks something else.
    let sentMs = until - random() ** 1.5 * spanDays * DAY_MS;
    let author = random() < 0.3 ? owner : others[0]!;
    let quoted = '';
    const ids: string[] = [];
    // The second condition keeps mail from being dated at or after `until`, so a thread that began
    // recently can end before its planned length.
    for (let turn = 0; turn < length && sentMs < until; turn++) {
      // The author is always the owner or one of the others, compared as the same object and not
      // by address. At least one reader therefore remains, which the draw of the next author
      // relies on.
      const readers = [owner, ...new Set(others)].filter((reader) => reader !== author);
      // Replies start over when a thread outlasts them: with four replies, turn 5 uses the first
      // one again.
      const sentences = turn === 0 ? topic.opening : [topic.replies[(turn - 1) % topic.replies.length]!];
      const greeting = `Hello ${readers.map(({ name }) => name.split(' ')[0]).join(' and ')},`;
      const own = [greeting, ...sentences.map((text) => fill(text, words)), `Best wishes\r\n${author.name}`];
      const text = own.join('\r\n\r\n');
      // Only the new text is wrapped. The quoted part was wrapped when it was new, and breaking it
      // again would leave pieces of lines without their ">" mark. In-Reply-To names the mail just
      // before, References all earlier ones from the oldest on, which lets mail programs rebuild
      // the thread.
      const { id, source } = compose({
        from: author,
        to: readers,
        subject: turn === 0 ? subject : `Re: ${subject}`,
        sentMs,
        headers: ids.length ? [`In-Reply-To: ${ids.at(-1)}`, `References: ${ids.join(' ')}`] : [],
        parts: body(wrap(text) + quoted, random() < 0.12 ? attachment(pick, subject, random() ** 4) : undefined),
      });
      const isOwn = author === owner;
      // Own mail counts as read, and so does anything older than 20 days; of the rest about 85
      // percent is read. The conditions stop at the first that decides, so own mail takes fewer
      // draws from the sequence than received mail.
      yield {
        folder: isOwn ? 'Sent' : topic.folder,
        isRead: isOwn || random() < 0.85 || until - sentMs > 20 * DAY_MS,
        isStarred: !isOwn && random() < 0.04,
        isAnswered: !isOwn && turn + 1 < length && random() < 0.5,
        receivedMs: sentMs,
        source,
      };
      // Quotes the new text together with the older quotes, so the marks pile up to "> > " with
      // each turn. Trimming turns the mark of an empty line into a bare ">". This must happen
      // before `quoted` is replaced below.
      const lines = (wrap(text) + quoted).split('\r\n').map((line) => `> ${line}`.trim());
      // The first 16 characters of the date are the day without the time, as in "Mon, 06 Jan
      // 2025".
      quoted = `\r\n\r\nOn ${rfcDate(sentMs).slice(0, 16)}, ${author.name} wrote:\r\n${lines.join('\r\n')}`;
      ids.push(id);
      // Drawn from the readers, so nobody answers their own mail.
      author = pick(readers);
      // The next mail follows after 0.02 to just over 2 days, mostly soon: a draw of 0 gives about
      // 29 minutes, and 0.5 gives 0.27 days, about six and a half hours.
      sentMs += (0.02 + random() ** 3 * 2) * DAY_MS;
    }
  }

  function* newsletter(): Generator<SampleMessage> {
    const { name, email, title } = pick(NEWSLETTERS);
    const sentMs = until - random() * spanDays * DAY_MS;
    const articles = [pick(ARTICLES), pick(ARTICLES), pick(ARTICLES)];
    const html = newsletterHtml(name, title, articles);
    const text = [title, ...articles.map((article) => article.join('\r\n'))].join('\r\n\r\n');
    const list = email.replace('@', '.');
    const { source } = compose({
      from: { name, email },
      to: [owner],
      subject: `${title} · No. ${100 + Math.floor(random() * 300)}`,
      sentMs,
      headers: [
        `List-ID: ${name} <${list}>`,
        `List-Unsubscribe: <https://${email.split('@')[1]}/leave/${serial}>, <mailto:leave-${serial}@${email.split('@')[1]}>`,
        'List-Unsubscribe-Post: List-Unsubscribe=One-Click',
      ],
      parts: alternative(text, html),
    });
    const isRead = random() < 0.5;
    const folder = random() < 0.8 ? 'INBOX' : 'Newsletters';
    yield { folder, isRead, isStarred: false, isAnswered: false, receivedMs: sentMs, source };
  }

  function* receipt(): Generator<SampleMessage> {
    const { name, email, goods } = pick(SHOPS);
    const sentMs = until - random() * spanDays * DAY_MS;
    // Always five digits, from 10000 to 99998.
    const order = 10_000 + Math.floor(random() * 89_999);
    const text = `Thank you for your order ${order}.\r\n\r\n${goods}: ${pick(WORDS.amount!)}\r\n\r\nIt leaves our house tomorrow.\r\n${name}`;
    const { source } = compose({
      from: { name, email },
      to: [owner],
      subject: `Your order ${order}`,
      sentMs,
      parts: body(text, attachment(pick, `Invoice ${order}`, random() ** 4)),
    });
    const folder = random() < 0.6 ? 'INBOX' : 'Receipts';
    yield { folder, isRead: random() < 0.9, isStarred: false, isAnswered: false, receivedMs: sentMs, source };
  }

  function* unwanted(): Generator<SampleMessage> {
    // Reaches back 30 days at the most, even where the other mail covers a longer span.
    const sentMs = until - random() * Math.min(spanDays, 30) * DAY_MS;
    const { source } = compose({
      from: { name: 'Prize Office', email: `win${Math.floor(random() * 999)}@bigprizes.example` },
      to: [owner],
      subject: 'You have been chosen!!!',
      sentMs,
      parts: body('Dear winner,\r\n\r\nanswer today and the whole amount is yours.'),
    });
    const folder = random() < 0.7 ? 'Junk' : 'Trash';
    yield { folder, isRead: false, isStarred: false, isAnswered: false, receivedMs: sentMs, source };
  }

  // The shares are 55 percent conversations, 25 newsletters, 15 receipts and 5 unwanted mail. They
  // count draws, not messages, since one conversation can yield several. Messages therefore come
  // out grouped by conversation and not sorted by date.
  while (left > 0) {
    const kind = random();
    const next =
      kind < 0.55 ? conversation(pick(TOPICS)) : kind < 0.8 ? newsletter() : kind < 0.95 ? receipt() : unwanted();
    for (const message of next) {
      // Checked before each yield, so exactly `count` messages come out even if that cuts a
      // conversation short. With one left, the next message is still yielded and the one after it
      // ends the generator.
      if (left-- <= 0) return;
      yield message;
    }
  }
}

/** Writes the mail where the server keeps it, which is far faster than delivering it. */
export function fillMaildir(server: MailServer, user: string, messages: Iterable<SampleMessage>): void {
  const root = join(server.folder, 'mail', user);
  const folders = new Set<string>();
  let serial = 0;
  for (const { folder, isRead, isStarred, isAnswered, receivedMs, source } of messages) {
    // In this layout the inbox is the user's folder itself, and all others lie flat beside its
    // `cur`, with a leading dot and dots between levels: `Projects/Ferry terminal` becomes
    // `.Projects.Ferry terminal`. A dot inside a folder name would be taken for a further level.
    const path = folder === 'INBOX' ? root : join(root, `.${folder.replaceAll('/', '.')}`);
    if (!folders.has(path)) {
      // A Maildir consists of all three directories, even though only `cur` receives files here.
      for (const part of ['cur', 'new', 'tmp']) mkdirSync(join(path, part), { recursive: true });
      folders.add(path);
    }
    const seconds = Math.floor(receivedMs / 1000);
    // Maildir wants the letters in alphabetical order: F for flagged, R for replied, S for seen. A
    // starred, read mail gets "FS", an unread one without marks gets nothing after the comma.
    const flags = `${isStarred ? 'F' : ''}${isAnswered ? 'R' : ''}${isRead ? 'S' : ''}`;
    // Counted in bytes, because a character such as "€" takes three in UTF-8. S is the size of the
    // file and W its size with CRLF line ends. One number serves for both only as long as every
    // source already uses CRLF throughout.
    const size = Buffer.byteLength(source);
    // The serial number separates messages that arrived within the same second. They go to `cur`
    // because names there carry flags, while `new` is for mail no program has looked at yet.
    const file = join(path, 'cur', `${seconds}.M${++serial}P${process.pid}.sample,S=${size},W=${size}:2,${flags}`);
    // Writing sets the file's times to now, so the time of arrival can only be set afterwards.
    writeFileSync(file, source);
    // The server takes the time of arrival from the file.
    utimesSync(file, seconds, seconds);
  }
  // Cuts off the path of the user's folder, the slash and the leading dot, which leaves names like
  // `Projects.Ferry terminal`. The inbox is left out, as its path is `root` itself.
  const subscribed = [...folders].filter((path) => path !== root).map((path) => path.slice(root.length + 2));
  if (subscribed.length > 0) subscribe(root, subscribed);
  // Started as root, the server runs as the owner of its folder.
  if (process.getuid?.() === 0) spawnSync('chown', ['-R', `--reference=${server.folder}`, join(server.folder, 'mail')]);
}

/**
 * A folder missing here becomes a label of the same name. The empty list for `Archive` is
 * deliberate input to that rule: it is not undefined, so archived mail gets no label at all
 * instead of one called "Archive".
 */
const GOOGLE_LABELS: Record<string, string[]> = {
  INBOX: ['\\Inbox'],
  Sent: ['\\Sent'],
  Drafts: ['\\Draft'],
  Junk: ['\\Spam'],
  Trash: ['\\Trash'],
  Archive: [],
};

export function fillGoogleMailbox(mailbox: GoogleMailbox, messages: Iterable<SampleMessage>): void {
  for (const { folder, isRead, isStarred, isAnswered, receivedMs, source } of messages) {
    const marks: [string, boolean][] = [
      ['\\Seen', isRead],
      ['\\Flagged', isStarred],
      ['\\Answered', isAnswered],
    ];
    // Keeps the names whose mark is set, so a read and starred mail gives `\Seen` and `\Flagged`.
    const flags = marks.filter(([, isSet]) => isSet).map(([flag]) => flag);
    mailbox.add(Buffer.from(source), { labels: GOOGLE_LABELS[folder] ?? [folder], flags, receivedMs });
  }
}

/** Without it, folders count as hidden by their user. */
function subscribe(root: string, folders: string[]): void {
  const levels = folders.map((name) => name.split('.'));
  // Adds every parent of a folder, with tabs between the levels: `Projects.Quay survey` gives
  // "Projects" and "Projects, tab, Quay survey". The set in the next line drops parents that
  // several folders share.
  const withParents = levels.flatMap((path) => path.map((_, depth) => path.slice(0, depth + 1).join('\t')));
  const lines = [...new Set(withParents)].map((name) => `${name}\n`).join('');
  // Replaces the whole list, so all folders of a user have to be passed in one call. The version
  // line and the empty line after it come before the names.
  writeFileSync(join(root, 'subscriptions'), `V\t2\n\n${lines}`);
}

/**
 * NFD splits an accented letter into the plain letter and its accent, and the pattern then removes
 * the accent: "Tomás Okafor" becomes `tomas.okafor`. Hyphens stay, as in `mei-lin.abara`. Letters
 * that do not split, such as "ø", would vanish from the address. The shown name keeps its accents.
 */
function person(name: string, domain: string): Person {
  const plain = name.normalize('NFD').replace(/[^A-Za-z -]/g, '');
  return { name, email: `${plain.toLowerCase().replace(/ /g, '.')}@${domain}` };
}

/**
 * Mail headers want the zone as a number, where `toUTCString` writes "GMT".
 */
const rfcDate = (ms: number) => new Date(ms).toUTCString().replace('GMT', '+0000');
const isAscii = (text: string) => /^[ -~]*$/.test(text);
const encodeWord = (text: string) => (isAscii(text) ? text : `=?utf-8?B?${Buffer.from(text).toString('base64')}?=`);
/**
 * An encoded name must stand without quotes, because mail programs do not decode it inside them.
 * Plain names are quoted so that characters such as dots or commas need no further care.
 */
const address = ({ name, email }: Person) => `${isAscii(name) ? `"${name}"` : encodeWord(name)} <${email}>`;
/**
 * Breaks after every 76 characters, the longest line MIME allows for base64.
 */
const base64Lines = (data: string | Buffer) => Buffer.from(data).toString('base64').replace(/.{76}/g, '$&\r\n');
/**
 * Turns the last space that leaves at most 76 characters before it into a line break, again and
 * again until the rest of the line fits. The lookahead leaves lines alone that fit already, and a
 * longer word without spaces stays whole.
 */
const wrap = (text: string) => text.replace(/(?![^\r\n]{1,76}$)([^\r\n]{1,76}) /gm, '$1\r\n');

function textPart(type: string, text: string): string {
  return `Content-Type: ${type}; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n${text}\r\n`;
}

/**
 * Each part has to bring its own headers and blank line. The boundary depends only on `kind`, so a
 * multipart must not be nested in another of the same kind, or the inner end would be read as the
 * outer one.
 */
function multipart(kind: string, parts: string[]): string {
  const boundary = `=_${kind}_part`;
  const inner = parts.map((part) => `--${boundary}\r\n${part}\r\n`).join('');
  return `Content-Type: multipart/${kind}; boundary="${boundary}"\r\n\r\n${inner}--${boundary}--\r\n`;
}

/**
 * The order matters: mail programs show the last version they can display, so HTML has to follow
 * the plain text.
 */
const alternative = (text: string, html: string) =>
  multipart('alternative', [textPart('text/plain', text), textPart('text/html', html)]);

const body = (text: string, attached?: string) =>
  attached ? multipart('mixed', [textPart('text/plain', text), attached]) : textPart('text/plain', text);

/**
 * `share`, from 0 to 1, sets only the length of the table. Callers pass a fourth power, which
 * keeps most tables small: a draw of 0.5 gives 0.0625, so 40 + 250 = 290 repeats of 28 bytes,
 * about 8 KB, while the largest come to about 113 KB before encoding.
 */
function attachment(pick: <T>(from: readonly T[]) => T, title: string, share: number): string {
  // What remains is letters, digits and spaces. The name can therefore stand unescaped in the
  // quoted header values, in the XML of the drawing and between the parentheses of the PDF text.
  const name = title.replace(/[^A-Za-z0-9 ]/g, '').trim();
  const [type, fileName, data] = pick<[string, string, string | Buffer]>([
    ['application/pdf', `${name}.pdf`, pdf(name)],
    [
      'text/csv',
      `${name}.csv`,
      `part,length,weight\r\n${'beam,4.20,88\r\npost,2.10,31\r\n'.repeat(40 + Math.round(share * 4000))}`,
    ],
    ['image/svg+xml', `${name}.svg`, drawing(name)],
  ]);
  const headers = [
    `Content-Type: ${type}; name="${fileName}"`,
    `Content-Disposition: attachment; filename="${fileName}"`,
    'Content-Transfer-Encoding: base64',
  ];
  return `${headers.join('\r\n')}\r\n\r\n${base64Lines(data)}`;
}

function drawing(title: string): string {
  const lines = Array.from({ length: 24 }, (_, index) => `<path d="M0 ${index * 10}H400"/>`).join('');
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 240"><title>${title}</title><g stroke="#357">${lines}</g></svg>`;
}

/** One page with one line of text, as the format wants it: each object's place in the file is listed at its end. */
function pdf(title: string): string {
  // The title must be plain ASCII without parentheses or backslashes: parentheses delimit the
  // string in a PDF, and the length below counts characters where the format means bytes.
  const stream = `BT /F1 24 Tf 72 720 Td (${title}) Tj ET`;
  // The position in this list is the object's number, starting at 1, and entries refer to each
  // other by it, as in "4 0 R" for the text. Inserting one in the middle means renumbering those
  // references.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${stream.length} >>\nstream\n${stream}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ];
  let text = '%PDF-1.4\n';
  // Notes the position before appending the object. The first one starts at 9, right after the
  // header line. Each entry must be exactly 20 bytes long, hence the padding and the space before
  // the line break.
  const places = objects.map((object, index) => {
    const place = text.length;
    text += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  // One more than the objects, because the table begins with the free entry number 0.
  const count = objects.length + 1;
  return `${text}xref\n0 ${count}\n0000000000 65535 f \n${places.join('')}trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${text.length}\n%%EOF\n`;
}

function newsletterHtml(name: string, title: string, articles: string[][]): string {
  const rows = articles.map(
    ([heading, text]) => `<tr><td style="padding:18px 28px;border-top:1px solid #e4e0d8">
<h2 style="margin:0 0 6px;font:600 19px Georgia,serif;color:#22384a">${heading}</h2>
<p style="margin:0;font:15px/1.55 Helvetica,Arial,sans-serif;color:#444">${text}</p>
<p style="margin:10px 0 0"><a href="https://read.example/article" style="color:#b4532a">Read on</a></p></td></tr>`,
  );
  // The template has bare line feeds. They become CRLF at the end, as mail requires and as the
  // sizes in the Maildir file names assume.
  return `<!doctype html>
<html><head><meta charset="utf-8"><title>${title}</title></head>
<body style="margin:0;background:#f4f1ea">
<table role="presentation" width="100%"><tr><td align="center">
<table role="presentation" width="600" style="background:#fff;border-collapse:collapse">
<tr><td style="padding:28px;background:#22384a;color:#fff;font:28px Georgia,serif">${name}</td></tr>
<tr><td style="padding:24px 28px;font:22px Georgia,serif">${title}</td></tr>
${rows.join('\n')}
<tr><td style="padding:20px 28px;font:12px Arial,sans-serif;color:#888">You get this letter because you asked for it.
<a href="https://read.example/leave">Unsubscribe</a><img src="https://read.example/seen.gif" width="1" height="1" alt=""></td></tr>
</table></td></tr></table></body></html>`.replace(/\n/g, '\r\n');
}
