/** The people whose mail this device points out. */
import { clearList, firstThose, pageStorage, readList, toggled, writeList } from '../../storedList.ts';

/**
 * Keeps a list of addresses per account and uses it to pick out rows or bring them forward.
 * Addresses are brought to one form on writing, toggling and matching, so case and outer spaces
 * never make two senders of one.
 */
export const VIP_SENDERS_CAP = 100;

export const vipSendersStorageKey = (accountId: string): string => `tavren.classic.vipSenders.${accountId}`;

/** One address, however it is written. Empty: nobody's. */
export const normalizeVipEmail = (address: string | null | undefined): string => address?.trim().toLowerCase() ?? '';

/**
 * Gives each address once, at its first place, and drops empty ones: " AB ", "ab" and "" become
 * just "ab".
 */
const normalised = (addresses: readonly string[]) => [...new Set(addresses.map(normalizeVipEmail).filter(Boolean))];

export const readVipSenders = (accountId: string, storage = pageStorage()): string[] =>
  readList(vipSendersStorageKey(accountId), storage);

/**
 * Duplicates go before the cut, so they take none of the 100 places.
 */
export const writeVipSenders = (accountId: string, addresses: readonly string[], storage = pageStorage()): void =>
  writeList(vipSendersStorageKey(accountId), normalised(addresses).slice(0, VIP_SENDERS_CAP), storage);

export const clearVipSenders = (accountId: string, storage = pageStorage()): void =>
  clearList(vipSendersStorageKey(accountId), storage);

export const toggleVipSender = (addresses: readonly string[], address: string, cap = VIP_SENDERS_CAP): string[] =>
  toggled(normalised(addresses), normalizeVipEmail(address), cap);

type EmailOf<Row> = (row: Row) => string | null | undefined;

function isVipBy<Row>(addresses: readonly string[], emailOf: EmailOf<Row>): (row: Row) => boolean {
  // Built once for all rows. It never holds the empty string, so a row without an address matches
  // nobody.
  const known = new Set(normalised(addresses));
  return (row) => known.has(normalizeVipEmail(emailOf(row)));
}

/** Without any VIP, nobody's mail is theirs. */
export const filterVipRows = <Row>(rows: readonly Row[], addresses: readonly string[], emailOf: EmailOf<Row>): Row[] =>
  rows.filter(isVipBy(addresses, emailOf));

export const boostVipRows = <Row>(rows: readonly Row[], addresses: readonly string[], emailOf: EmailOf<Row>): Row[] =>
  firstThose(rows, isVipBy(addresses, emailOf));
