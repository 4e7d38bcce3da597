/** Remembers by whom each cloud-linked mailbox is served, so that routing works offline. Read afresh at each call. */
import { mkdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { AccountId } from '../../engine/accounts.ts';
import { perhaps, present, table } from '../channels/schemas.ts';
import { writeFileAtomicallySync } from '../files/atomicWrite.ts';

const FILE_NAME = 'tavren-mail-rail-map.json';
const FORMAT_VERSION = 1;
const MAX_ENTRIES = 1000;
const MAX_PROVIDER_CHARS = 64;
const MAX_ID_CHARS = 320;

export type Rail = 'engine' | 'platform';

export interface RailMapEntry {
  provider: string;
  rail: Rail;
  /** When the provider was learned, in epoch milliseconds; 0 when nobody knows. */
  resolvedAt: number;
  /** What the cloud last said of the mailbox, for a start without it. */
  row?: { email: string; display_name: string | null; capabilities?: Record<string, boolean> };
  /** The engine has brought all of its mail here once. */
  isRead?: true;
}

export type RailMap = Readonly<Record<AccountId, RailMapEntry>>;

export interface RailMapPorts {
  read(path: string): string;
  write(path: string, text: string): void;
  now(): number;
}

export class RailMapStore {
  readonly filePath: string;
  readonly #ports: RailMapPorts;

  constructor(dir: string, ports: Partial<RailMapPorts> = {}) {
    this.filePath = resolve(join(dir, FILE_NAME));
    this.#ports = {
      read: (path) => readFileSync(path, 'utf8'),
      write(path, text) {
        mkdirSync(dir, { recursive: true });
        writeFileAtomicallySync(path, text, { mode: 0o600 });
      },
      now: Date.now,
      ...ports,
    };
  }

  /** Whatever is wrong with the file reads as an empty map: all that it holds can be learned again. */
  getAll(): RailMap {
    const map: Record<AccountId, RailMapEntry> = {};
    for (const [id, raw] of Object.entries(this.#storedEntries())) {
      const accountId = cleanText(id, MAX_ID_CHARS);
      const entry = parseEntry(raw);
      if (accountId && entry) map[accountId] = entry;
      if (Object.keys(map).length === MAX_ENTRIES) break;
    }
    return Object.freeze(map);
  }

  get(accountId: AccountId): RailMapEntry | null {
    const map = this.getAll();
    return Object.hasOwn(map, accountId) ? (map[accountId] ?? null) : null;
  }

  accountIds(): AccountId[] {
    return Object.keys(this.getAll());
  }

  /** Answers the map as it then is; an entry that makes no sense changes nothing. */
  upsert(accountId: AccountId, provider: string, rail: Rail, resolvedAt = this.#ports.now()): RailMap {
    const map = this.getAll();
    const id = cleanText(accountId, MAX_ID_CHARS);
    const entry = parseEntry({
      ...map[id],
      provider,
      rail,
      resolvedAt: Number.isFinite(resolvedAt) ? resolvedAt : this.#ports.now(),
    });
    return id && entry ? this.#save({ ...map, [id]: entry }) : map;
  }

  /** After the engine has served a mailbox. */
  rememberEngineRail(accountId: AccountId, provider: string): void {
    this.upsert(accountId, provider, 'engine');
  }

  /** Notes more of a mailbox that is in the map. */
  note(accountId: AccountId, more: { [Field in 'row' | 'isRead']?: RailMapEntry[Field] | undefined }): void {
    const entry = this.get(accountId);
    const noted = entry && parseEntry({ ...entry, ...more });
    if (noted && !isDeepStrictEqual(noted, entry)) this.#save({ ...this.getAll(), [accountId]: noted });
  }

  remove(accountId: AccountId): RailMap {
    const map = this.getAll();
    if (!Object.hasOwn(map, accountId)) return map;
    const { [accountId]: _, ...others } = map;
    return this.#save(others);
  }

  #save(accounts: RailMap): RailMap {
    this.#ports.write(this.filePath, JSON.stringify({ v: FORMAT_VERSION, accounts }));
    return Object.freeze(accounts);
  }

  #storedEntries(): Record<string, unknown> {
    try {
      const file = table.parse(JSON.parse(this.#ports.read(this.filePath)));
      // The first format had no envelope.
      if (!Object.hasOwn(file, 'v')) return file;
      return file['v'] === FORMAT_VERSION ? table.parse(file['accounts']) : {};
    } catch {
      return {};
    }
  }
}

const cleanText = (text: string, maxChars: number) => text.trim().slice(0, maxChars);

const ENTRY = z.object({
  provider: z
    .string()
    .transform((name) => cleanText(name, MAX_PROVIDER_CHARS).toLowerCase())
    .refine((name) => name !== ''),
  rail: z.enum(['engine', 'platform']),
  resolvedAt: z.number().catch(0),
  row: perhaps(
    z.object({
      email: z.string(),
      display_name: z.string().nullable(),
      capabilities: perhaps(z.record(z.string(), z.boolean())),
    }),
  ),
  isRead: perhaps(z.literal(true)),
});

function parseEntry(raw: unknown): RailMapEntry | null {
  const entry = ENTRY.safeParse(raw).data;
  return entry ? (present({ ...entry, row: entry.row && present(entry.row) }) as RailMapEntry) : null;
}
