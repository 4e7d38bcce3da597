/**
 * Fills an encrypted store with as much mail as a long life brings: the same at each run, spread as real mail is. It
 * holds an account with Gmail's labels and a smaller one without.
 */
import type { AttachmentRef, EmailAddress } from '../src/engine/mail.ts';
import { createRandom } from './random.ts';
import { createEncryptedStoreWriter, type StoredMessage } from './storeWriter.ts';

export interface GeneratedStore {
  /** Holds nine of ten conversations, and of these 50,000 of 100,000 in its Inbox. */
  accountId: string;
  otherAccountId: string;
  inboxTotal: number;
  /** A conversation of 20 long messages. */
  longThreadId: string;
  /** In a few conversations, and in every tenth or so. */
  rareWord: string;
  commonWords: [string, string];
}

const ACCOUNT = 'acc:ada@mail.example';
const OTHER_ACCOUNT = 'acc:ada@work.example';
const RARE_WORD = 'zeppelin';
const LAST_MS = Date.UTC(2030, 0, 7, 12);
const MINUTE_MS = 60_000;
/** Most conversations are short: three messages in the middle, and a long tail. */
const SIZES = [1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 4, 5, 6, 7, 8, 8];
const CATEGORIES = [
  'UPDATES',
  'UPDATES',
  'UPDATES',
  'PROMOTIONS',
  'PROMOTIONS',
  'SOCIAL',
  'FORUMS',
  'PERSONAL',
  '',
  '',
];
const COMMON = 'meeting invoice project please thanks report tomorrow schedule contract budget'.split(' ');
const SYLLABLES = 'ba co di fe gu ha ji ko lu ma ne po qui ra se ti vu wo xe za'.split(' ');

export function generateStore(
  path: string,
  keyHex: string,
  conversations = 100_000,
  [account, otherAccount] = [ACCOUNT, OTHER_ACCOUNT],
): GeneratedStore {
  const random = createRandom(7);
  const below = (count: number) => Math.floor(random() * count);
  const isLucky = (chance: number) => random() < chance;
  /** Few words and few people come often, most seldom. */
  const often = <Item>(items: Item[]) => items[Math.floor(items.length * random() ** 3)]!;

  const vocabulary = [...COMMON, ...Array.from({ length: 8000 }, (_, index) => wordOf(index))];
  const people = Array.from({ length: 3000 }, (_, index): EmailAddress => {
    const [first, last] = [wordOf(index), wordOf(index * 7 + 400)];
    return {
      display_name: index % 9 ? `${capital(first)} ${capital(last)}` : null,
      email: `${first}.${last}@mail.example`,
    };
  });
  const text = (words: number) => Array.from({ length: words }, () => often(vocabulary)).join(' ');

  const writer = createEncryptedStoreWriter(path, keyHex);
  const isInInbox = (index: number) => index % 9 < 5;
  let inboxTotal = 0;
  let longThreadId = '';
  for (let index = 0; index < conversations; index++) {
    const isOther = index % 10 === 9;
    const accountId = isOther ? otherAccount : account;
    const me: EmailAddress = { display_name: 'Ada', email: accountId.slice(4) };
    const threadId = `${isOther ? 't-' : 'gml/'}${index.toString(16).padStart(16, '0')}`;
    const isLong = index === conversations - 5;
    const lastMs = LAST_MS - (conversations - index) * 30 * MINUTE_MS;
    const category = CATEGORIES[below(CATEGORIES.length)]!;
    const isInbox = isInInbox(Math.floor(index / 10) * 9 + (index % 10));
    const folders = isInbox ? ['inbox'] : [isLucky(0.9) ? 'archive' : isLucky(0.5) ? 'trash' : 'spam'];
    if (isInbox && !isOther) inboxTotal++;
    if (isLong) longThreadId = threadId;
    if (isLucky(0.15)) folders.push('sent');
    if (isLucky(0.2)) folders.push(`Label_${below(12)}`);
    if (!isOther && category && !folders.includes('trash') && !folders.includes('spam')) {
      folders.push(`CATEGORY_${category}`);
    }
    if (!isOther && isLucky(0.25)) folders.push('IMPORTANT');

    const partner = often(people);
    const size = isLong ? 20 : SIZES[index % SIZES.length]!;
    const isUnread = isLucky(isInbox ? 0.15 : 0.03);
    const isStarred = isLucky(0.02);
    const messages = Array.from({ length: size }, (_, nth): StoredMessage => {
      const body = text(isLong ? 400 : 8 + below(24)) + (index % 2500 === 7 && nth === 0 ? ` ${RARE_WORD}` : '');
      const isMine = nth % 2 === 1;
      return {
        messageId: `${threadId}-${nth}`,
        dateMs: lastMs - (size - 1 - nth) * 47 * MINUTE_MS,
        from: isMine ? me : partner,
        to: [isMine ? partner : me, ...(index % 4 ? [] : [often(people)])],
        text: body,
        html: `<html><body>${isLong ? `<p>${body}</p>`.repeat(8) : `<p>${body}</p>`}</body></html>`,
        isUnread: isUnread && nth === size - 1,
        isStarred: isStarred && nth === 0,
        ...(isLucky(0.06) && { attachments: [attachment(`${threadId}-${nth}`)] }),
      };
    });
    writer.addThread({ threadId, accountId, folders, subject: text(2 + below(6)), messages });
  }
  writer.finish();
  return {
    accountId: account,
    otherAccountId: otherAccount,
    inboxTotal,
    longThreadId,
    rareWord: RARE_WORD,
    commonWords: [COMMON[0]!, COMMON[1]!],
  };
}

function wordOf(index: number): string {
  const base = SYLLABLES.length;
  const places = [index % base, Math.floor(index / base) % base, Math.floor(index / base ** 2) % base];
  return places.map((place) => SYLLABLES[place]).join('') + (index % 3 ? '' : 'n');
}

const attachment = (messageId: string): AttachmentRef => ({
  attachment_id: `${messageId}-a`,
  filename: 'report.pdf',
  mime_type: 'application/pdf',
  size_bytes: 48_211,
  content_id: null,
});

const capital = (word: string) => word[0]!.toUpperCase() + word.slice(1);
