/** Reads who knows which mailboxes. What could not be read is named, and never looks like an empty list. */
import type { AccountSummary } from '../../../engine/accounts.ts';
import { failureText } from '../../../shared/failureText.ts';
import { scrubDiagnosticText } from '../../logs/scrubDiagnosticText.ts';
import type { DiagContext } from '../diagContext.ts';

export const DETAIL_MAX_CHARS = 200;

export type RegistrySource = 'engine' | 'platform' | 'native';

export interface UnavailableMarker {
  source: RegistrySource;
  reason: string;
  detail: string;
}

export type RegistryRead = { ok: true; accounts: AccountSummary[] } | { ok: false; unavailable: UnavailableMarker };

export interface AllRegistries extends Record<RegistrySource, RegistryRead> {
  unavailable: UnavailableMarker[];
}

export const REGISTRY_SOURCES = ['engine', 'platform', 'native'] as const satisfies RegistrySource[];

/** Of any failure: short, and without what names people or lets somebody in. */
export function boundedDetail(error: unknown, otherwise = 'registry read failed (no detail)'): string {
  const clean = scrubDiagnosticText(failureText(error, '')).trim() || otherwise;
  return clean.length > DETAIL_MAX_CHARS ? `${clean.slice(0, DETAIL_MAX_CHARS)}…` : clean;
}

const unavailable = (source: RegistrySource, reason: string, detail: unknown): RegistryRead => ({
  ok: false,
  unavailable: { source, reason, detail: boundedDetail(detail) },
});

async function readEngine({ accounts }: DiagContext): Promise<RegistryRead> {
  try {
    return { ok: true, accounts: await accounts.engineList() };
  } catch (error) {
    return unavailable('engine', 'engine_error', error);
  }
}

async function readPlatform({ accounts }: DiagContext): Promise<RegistryRead> {
  try {
    const read = await accounts.platformList();
    return read.ok ? { ok: true, accounts: read.accounts } : unavailable('platform', read.reason, read.detail);
  } catch (error) {
    return unavailable('platform', 'read_threw', error);
  }
}

function readNative({ accounts }: DiagContext): RegistryRead {
  try {
    return { ok: true, accounts: accounts.nativeList() };
  } catch (error) {
    return unavailable('native', 'native_error', error);
  }
}

export async function readAllRegistries(context: DiagContext): Promise<AllRegistries> {
  const [engine, platform] = await Promise.all([readEngine(context), readPlatform(context)]);
  const reads = { engine, platform, native: readNative(context) };
  const failed = REGISTRY_SOURCES.flatMap((source) => {
    const read = reads[source];
    return read.ok ? [] : [read.unavailable];
  });
  return { ...reads, unavailable: failed };
}

export const rowsOf = (read: RegistryRead): AccountSummary[] => (read.ok ? read.accounts : []);

/** The first that holds it, in this order. */
export const holderOf = (
  registries: AllRegistries,
  accountId: string,
  order: readonly RegistrySource[] = REGISTRY_SOURCES,
): { origin: RegistrySource; summary: AccountSummary } | undefined =>
  order
    .flatMap((origin) => rowsOf(registries[origin]).map((summary) => ({ origin, summary })))
    .find(({ summary }) => summary.account_id === accountId);

export const describeUnavailable = (markers: readonly UnavailableMarker[]): string =>
  markers.map(({ source, reason, detail }) => `${source} inventory unreadable (${reason}: ${detail})`).join('; ');

type Count = number | { unavailable: true; reason: string; detail: string };

export async function safeAccountCounts(
  context: DiagContext,
): Promise<{ counts: Record<RegistrySource, Count>; unavailable: RegistrySource[] }> {
  const registries = await readAllRegistries(context);
  const countOf = (read: RegistryRead): Count => {
    if (read.ok) return read.accounts.length;
    const { reason, detail } = read.unavailable;
    return { unavailable: true, reason, detail };
  };
  const { engine, platform, native } = registries;
  return {
    counts: { engine: countOf(engine), platform: countOf(platform), native: countOf(native) },
    unavailable: registries.unavailable.map(({ source }) => source),
  };
}

export interface MergedAccount {
  summary: AccountSummary;
  origin: RegistrySource;
  /** Its mail can be read from the store of this computer. */
  readerLive: boolean;
}

export async function buildMergedAccounts(
  context: DiagContext,
): Promise<{ rows: MergedAccount[]; registriesUnavailable: UnavailableMarker[] }> {
  const registries = await readAllRegistries(context);
  const readerLive = context.reader.isLive;
  const rows = REGISTRY_SOURCES.flatMap((origin) =>
    rowsOf(registries[origin]).map((summary) => ({ summary, origin, readerLive })),
  );
  return { rows, registriesUnavailable: registries.unavailable };
}
