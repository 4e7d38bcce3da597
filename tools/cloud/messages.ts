/**
 * Messages of linked mailboxes. With `direction=inbound` the list is the Inbox, a row for each conversation; without a
 * direction it holds every message by itself, wherever it lies. A list has the mail of all mailboxes of that provider.
 */
import type { Address, Email } from 'postal-mime';
import type { Frame } from './cloud.ts';
import type { CloudMessage, LinkedMail } from './linkedMail.ts';
import type { Mailboxes } from './mailboxes.ts';
import { inEnvelope, refusal, type Routes } from './routes.ts';

/**
 * Turns a provider into the channel_type that rows show and that the query's channel_type is
 * compared with. A provider that is no key here gives undefined and so matches no channel that is
 * asked for by name.
 */
const CHANNELS: Record<string, string> = { google: 'gmail', m365: 'email', proton: 'proton' };
/** Another host than the cloud's own. */
export const FILES_ORIGIN = 'https://files.tavren.test';
const MOST_ROWS = 200;
const PREVIEW_LENGTH = 140;

export function createMessages({ secret }: Frame, { linked }: Mailboxes, mail: LinkedMail) {
  const files = {
    /** How often the address of a file leads to another one before the file comes. */
    redirects: 0,
    /** Where it leads instead of to the file. */
    leadsTo: undefined as string | undefined,
  };
  /** Pages that begin further down than `lastOffset` are answered with 503. */
  const listing = { lastOffset: Infinity };
  // Filled when a message's attachments are listed, read when a file is fetched. An entry stays
  // after a fetch, so the same address can be fetched again.
  const offered = new Map<string, { mimeType: string; content: Buffer }>();

  // A channel that is undefined, null or empty lets all mailboxes of the person through.
  const mailboxesOf = (person: string, channel?: string | null) =>
    linked.filter((mailbox) => mailbox.person === person && (!channel || CHANNELS[mailbox.provider] === channel));

  // Looks through the person's mailboxes one after another, so a message of somebody else ends in
  // undefined just as an unknown id does. Ids are compared as text because the path holds text.
  // The whole mailbox is handed back as `all`, since rowOf counts the conversation in it.
  async function find(person: string, id: string | undefined) {
    for (const mailbox of mailboxesOf(person)) {
      const all = await mail.read(mailbox);
      const message = all.find((one) => String(one.id) === id);
      const content = message && (await mail.open([message])).get(message.id);
      // A message whose content did not open counts as not found here, and the search goes on with
      // the next mailbox.
      if (content) return { message, content, all };
    }
    return undefined;
  }

  const routes: Routes = {
    'GET /api/v1/messages': async ({ person, query }) => {
      const [direction, conversation, search] = ['direction', 'chat_external_id', 'search'].map((name) =>
        query.get(name),
      );
      // An offset equal to the limit still passes: with lastOffset 200, offset 200 is answered and
      // 201 is refused. The initial Infinity refuses nothing.
      if (Number(query.get('offset') ?? 0) > listing.lastOffset) return refusal(503, 'on_order');
      const sinceMs = Date.parse(query.get('since') ?? '');
      const untilMs = Date.parse(query.get('until') ?? '');
      // Keeps every message of the mailboxes read, before any filter. The counts in each row come
      // from here, so a search or a date range does not make a conversation look smaller.
      const all: CloudMessage[] = [];
      let chosen: CloudMessage[] = [];
      for (const mailbox of mailboxesOf(person, query.get('channel_type'))) {
        const here = await mail.read(mailbox);
        const hasWords = search ? await mail.search(mailbox, search) : () => true;
        all.push(...here);
        chosen.push(...here.filter(hasWords));
      }
      // A missing or unreadable date is NaN, and any comparison with NaN is false. The negated
      // tests therefore let everything through then, where `dateMs >= sinceMs` would drop every
      // message. The newest come first, and the higher id goes first where dates are equal.
      chosen = chosen
        .filter(
          (message) =>
            (!conversation || message.conversation === conversation) &&
            (direction !== 'inbound' || message.isInInbox) &&
            (direction !== 'outbound' || message.isSent) &&
            !(message.dateMs < sinceMs) &&
            !(message.dateMs > untilMs),
        )
        .sort((one, other) => other.dateMs - one.dateMs || other.id - one.id);
      if (direction === 'inbound') {
        // Needs the sorted list: groupBy keeps the order, so the first of each group is its newest
        // message and the groups themselves stay newest first. The mailbox id in the key keeps
        // apart conversations of the same name in two mailboxes.
        const newest = Map.groupBy(chosen, ({ mailbox, conversation }) => `${mailbox.id} ${conversation}`);
        chosen = [...newest.values()].map((messages) => messages[0]!);
      }
      const offset = Number(query.get('offset') ?? 0);
      // At most 200 rows, whatever is asked: limit=500 with offset=200 gives rows 200 to 399.
      const limit = Math.min(Number(query.get('limit') ?? MOST_ROWS), MOST_ROWS);
      const rows = chosen.slice(offset, offset + limit);
      const contents = new Map<number, Email>();
      // Only the messages of this page are opened, with one call for each mailbox. The results are
      // gathered by message id, so ids must differ between mailboxes too.
      for (const messages of Map.groupBy(rows, ({ mailbox }) => mailbox).values()) {
        const opened = await mail.open(messages);
        for (const { id } of messages) if (opened.has(id)) contents.set(id, opened.get(id)!);
      }
      // A message that did not open drops out of its page, while `total` still counts it. A page
      // can thus be shorter than its limit without being the last. For the Inbox, `total` counts
      // conversations.
      const items = rows.flatMap((message) => {
        const content = contents.get(message.id);
        if (!content) return [];
        return [{ ...rowOf(message, content, all), ...(conversation ? textsOf(message, content) : {}) }];
      });
      return inEnvelope({ items, total: chosen.length });
    },

    'GET /api/v1/messages/:id': async ({ person, path }) => {
      const found = await find(person, path['id']);
      if (!found) return refusal(404, 'message_not_found');
      const { message, content, all } = found;
      return inEnvelope({ ...rowOf(message, content, all), ...textsOf(message, content) });
    },

    'GET /api/v1/messages/:id/attachments': async ({ person, path }) => {
      const found = await find(person, path['id']);
      if (!found) return refusal(404, 'message_not_found');
      const items = filesOf(found.message, found.content).map(({ file, bytes }) => {
        // Each listing gives new names, so the same attachment has another address every time it
        // is listed.
        const name = secret('file');
        offered.set(name, { mimeType: file.mime_type, content: bytes });
        return { ...file, url: `${FILES_ORIGIN}/files/${name}` };
      });
      return inEnvelope({ items });
    },
  };

  const openRoutes: Routes = {
    'GET /files/:name'({ path, query }) {
      const file = offered.get(path['name']!);
      if (!file) return refusal(403, 'expired');
      const hops = Number(query.get('hops') ?? 0);
      // With redirects at 2, the plain address leads to ?hops=1, that one to ?hops=2, and the
      // third request goes to leadsTo or, where that is unset, gets the file. A location of only a
      // query keeps the path, and so the name of the file.
      const next = hops < files.redirects ? `?hops=${hops + 1}` : files.leadsTo;
      if (next) return { status: 302, headers: { location: next } };
      return { status: 200, body: file.content, headers: { 'content-type': file.mimeType } };
    },
  };

  return { files, listing, routes, openRoutes };
}

function rowOf(message: CloudMessage, content: Email, all: CloudMessage[]) {
  const { mailbox, conversation } = message;
  // The message counts itself too, so a conversation of one has message_count 1. The mailbox is
  // compared as an object, because `all` may span several mailboxes.
  const others = all.filter((other) => other.conversation === conversation && other.mailbox === mailbox);
  const files = filesOf(message, content).map(({ file }) => file);
  // The preview turns every run of whitespace into one space before it is cut at 140 characters.
  // Files that are shown inline are listed among the attachments but do not set has_attachment.
  return {
    id: message.id,
    channel_type: CHANNELS[mailbox.provider],
    account_id: mailbox.address,
    external_id: message.externalId,
    chat_external_id: conversation,
    sender: addressText(content.from ? [content.from] : []),
    recipient_addresses: addressText([...(content.to ?? []), ...(content.cc ?? [])]),
    subject: message.subject,
    body_preview: (content.text ?? '').replace(/\s+/g, ' ').slice(0, PREVIEW_LENGTH),
    received_at: new Date(message.dateMs).toISOString(),
    message_id_header: message.messageId,
    message_count: others.length,
    unread_count: others.filter(({ isRead }) => !isRead).length,
    is_read: message.isRead,
    has_attachment: files.some(({ is_inline }) => !is_inline),
    attachments: files,
  };
}

/**
 * The HTML becomes null when the mailbox lacks the html right or when it is empty. An empty plain
 * text stays an empty text; only a missing one becomes null.
 */
const textsOf = ({ mailbox }: CloudMessage, { text, html }: Email) => ({
  body_text: text ?? null,
  body_html: (mailbox.rights.html && html) || null,
});

const filesOf = ({ id }: CloudMessage, { attachments }: Email) =>
  attachments.map(({ filename, mimeType, related, content }, index) => {
    const bytes = Buffer.from(content as ArrayBuffer);
    const file = {
      id: id * 100 + index,
      filename: filename ?? '',
      mime_type: mimeType,
      size_bytes: bytes.length,
      is_inline: related === true,
    };
    return { file, bytes };
  });

const addressText = (addresses: Address[]): string =>
  addresses
    .flatMap((address) => address.group ?? [address])
    .map(({ name, address }) => (name ? `"${name.replaceAll('"', '')}" <${address}>` : address))
    .join(', ');
