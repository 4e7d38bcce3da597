/**
 * Suggests recipients while an address is typed: from the engine's address book, which needs neither a connection nor a
 * sign-in. A cloud service may add to them and never takes the place of what the book says. Whom it names too late for one
 * key is there for the next.
 */
import { setTimeout as wait } from 'node:timers/promises';
import * as z from 'zod';
import { IPC } from '../../../bridge/channels.ts';
import type { RecipientSuggestion, RecipientSuggestResult } from '../../../bridge/contacts.ts';
import { isValidRecipientAddress } from '../../shared/compose/recipientAddress.ts';
import { filledText, lenientObject, listOf, nameOrNull, table } from '../channels/schemas.ts';
import type { Channels } from '../channels/channels.ts';
import { foldedWords } from '../../engine/contactWords.ts';
import type { EngineCommandPort } from '../engine/ports.ts';

export const RECIPIENTS_LIMIT_MIN = 1;
export const RECIPIENTS_LIMIT_DEFAULT = 8;
export const RECIPIENTS_LIMIT_MAX = 50;
/** Somebody is typing. Without an answer by then, the address book speaks alone. */
const CLOUD_MS = 250;
/** The same person may be in the book of each mailbox. */
const ROWS_PER_SUGGESTION = 3;
const MOST_REMEMBERED = 50;

export interface LocalContacts {
  /** The engine's rows, best first; rejects when there is no answer. */
  query(prefix: string, limit: number): Promise<unknown[]>;
}

export interface RecipientSources {
  local?: LocalContacts;
  /** What the user's cloud service knows. */
  readCloud?(q: string, limit: number): Promise<RecipientSuggestResult>;
  /** Who is signed in there. Nobody is shown whom somebody else knows. */
  cloudOwner?(): string;
  cloudMs?: number;
}

export function localContactsFromEngine(
  port: Pick<EngineCommandPort, 'sendCommand'>,
  nextId: () => number,
): LocalContacts {
  return {
    async query(prefix, limit) {
      const answer = await port.sendCommand({ command: 'query_contacts', request_id: nextId(), prefix, limit });
      if (answer.event !== 'contacts' || !Array.isArray(answer.contacts)) throw new Error('local_contacts_unavailable');
      return answer.contacts;
    },
  };
}

export const normaliseQuery = (q: unknown): string => (typeof q === 'string' ? q.trim() : '');

export const clampRecipientLimit = (limit: unknown): number =>
  typeof limit === 'number' && Number.isFinite(limit)
    ? Math.min(Math.max(Math.floor(limit), RECIPIENTS_LIMIT_MIN), RECIPIENTS_LIMIT_MAX)
    : RECIPIENTS_LIMIT_DEFAULT;

const filledOrNull = filledText.nullable().catch(null);
const CONTACT = lenientObject({
  display_name: nameOrNull,
  emails: listOf(z.string().refine(isValidRecipientAddress)),
  photo_url: filledOrNull,
  source: z.unknown().optional(),
});

/** A suggestion for each address. Only what the user has typed or a provider keeps is a contact; the others wrote mail. */
export function mapLocalContact(row: unknown): RecipientSuggestion[] {
  const { display_name: name, emails, photo_url: avatarUrl, source } = CONTACT.parse(row);
  return emails.map((email) => ({
    name,
    email,
    avatarUrl,
    source: source === 'learned-from-mail' ? 'recent' : 'contact',
  }));
}

/** The first that names an address counts. */
export function dedupeByEmail(suggestions: readonly RecipientSuggestion[]): RecipientSuggestion[] {
  const seen = new Set<string>();
  return suggestions.filter(({ email }) => {
    const key = email.trim().toLowerCase();
    return !seen.has(key) && seen.add(key);
  });
}

/** As the address book finds people. */
const fits = ({ name, email }: RecipientSuggestion, query: string): boolean =>
  foldedWords([name, email]).includes(foldedWords([query]));

const LATE: RecipientSuggestResult = { ok: false, reason: 'network:timeout' };

export class PlatformRecipientSource {
  readonly #local: LocalContacts | undefined;
  readonly #askCloud: (q: string, limit: number) => Promise<RecipientSuggestResult>;
  readonly #cloudOwner: () => string;
  readonly #cloudMs: number;
  /** Whom the cloud has named lately, and to whom. */
  #named = { owner: '', people: [] as RecipientSuggestion[] };

  constructor({
    local,
    readCloud = async () => ({ ok: false, reason: 'no_jwt' }),
    cloudOwner = () => '',
    cloudMs = CLOUD_MS,
  }: RecipientSources) {
    this.#local = local;
    this.#cloudOwner = cloudOwner;
    this.#cloudMs = cloudMs;
    this.#askCloud = (q, limit) => readCloud(q, limit).catch(() => ({ ok: false, reason: 'network' }));
  }

  #peopleNamedTo(owner: string): RecipientSuggestion[] {
    return this.#named.owner === owner ? this.#named.people : [];
  }

  async #readCloud(query: string, limit: number): Promise<RecipientSuggestResult> {
    const owner = this.#cloudOwner();
    const answer = await this.#askCloud(query, limit);
    if (answer.ok && owner === this.#cloudOwner()) {
      const people = dedupeByEmail([...answer.suggestions, ...this.#peopleNamedTo(owner)]);
      this.#named = { owner, people: people.slice(0, MOST_REMEMBERED) };
    }
    return answer;
  }

  async suggest(request: unknown): Promise<RecipientSuggestResult> {
    const { q, limit: asked } = table.parse(request);
    const query = normaliseQuery(q);
    if (query === '') return { ok: true, suggestions: [] };
    const limit = clampRecipientLimit(asked);
    const fromCloud = this.#readCloud(query, limit);
    let local: RecipientSuggestion[] = [];
    if (this.#local) {
      try {
        local = (await this.#local.query(query, limit * ROWS_PER_SUGGESTION)).flatMap(mapLocalContact);
      } catch {
        // A book that cannot be read is not an empty one.
        return { ok: false, reason: 'local_unavailable' };
      }
    }
    const cloud = await (this.#local
      ? Promise.race([fromCloud, wait(this.#cloudMs, LATE, { ref: false })])
      : fromCloud);
    if (!this.#local && !cloud.ok) return cloud;
    const named = cloud.ok
      ? cloud.suggestions
      : this.#peopleNamedTo(this.#cloudOwner()).filter((person) => fits(person, query));
    return { ok: true, suggestions: dedupeByEmail([...local, ...named]).slice(0, limit) };
  }
}

export function registerRecipientsChannel(channels: Channels, source: PlatformRecipientSource): void {
  channels.handle(IPC.recipients, (_event, request) => source.suggest(request));
}
