/** By which an account is told apart at a glance: its name, its colour and its initials. */
import type { CalendarWriteAccount } from '../../../bridge/calendar.ts';
import type { AccountId } from '../../engine/accounts.ts';

export interface AccentColor {
  name: string;
  hex: string;
}

export const ACCOUNT_ACCENT_PALETTE: readonly AccentColor[] = [
  { name: 'Teal', hex: '#0d9488' },
  { name: 'Blue', hex: '#2563eb' },
  { name: 'Violet', hex: '#7c3aed' },
  { name: 'Pink', hex: '#db2777' },
  { name: 'Red', hex: '#dc2626' },
  { name: 'Orange', hex: '#c2410c' },
  { name: 'Green', hex: '#15803d' },
  { name: 'Slate', hex: '#475569' },
];

export type AccountColors = Readonly<Record<AccountId, string>>;

let chosenColors: AccountColors = {};

/** The user's choices, as the settings hold them. */
export function publishAccountColorOverrides(colors: AccountColors | null | undefined): void {
  chosenColors = colors ?? {};
}

export function accountAccentColor(
  accountId: AccountId,
  overrides: AccountColors | null | undefined = chosenColors,
): string {
  const chosen = overrides?.[accountId];
  if (chosen !== undefined && /^#[\da-f]{6}$/i.test(chosen)) return chosen;
  return ACCOUNT_ACCENT_PALETTE[accountColorIndex(accountId)]!.hex;
}

/** All choices, once accounts that have just come with the colour of another one have a free one, while there is any. */
export function colorsWithNew(
  newIds: readonly AccountId[],
  allIds: readonly AccountId[],
  chosen: AccountColors,
): AccountColors {
  const colors = { ...chosen };
  const colorOf = (accountId: AccountId) => accountAccentColor(accountId, colors).toLowerCase();
  for (const accountId of newIds) {
    if (accountId in colors) continue;
    const taken = new Set(allIds.filter((id) => id !== accountId).map(colorOf));
    const free = ACCOUNT_ACCENT_PALETTE.find(({ hex }) => !taken.has(hex));
    if (free && taken.has(colorOf(accountId))) colors[accountId] = free.hex;
  }
  return colors;
}

/** Its place in the palette while the user has chosen no other colour. */
export function accountColorIndex(accountId: AccountId): number {
  let hash = 0;
  for (const character of accountId) hash = (hash * 31 + character.codePointAt(0)!) % 1_000_003;
  return hash % ACCOUNT_ACCENT_PALETTE.length;
}

export const calendarLabel = ({ displayName, email, accountId }: CalendarWriteAccount): string =>
  displayName?.trim() || email?.trim() || accountId;

/** From the first and the last word; an address gives those of its local part. */
export function accountInitials(label: string): string {
  const words = (label.includes('@') ? label.slice(0, label.indexOf('@')) : label).match(/[\p{L}\p{N}]+/gu) ?? [];
  const ends = words.length > 1 ? [words[0], words.at(-1)] : words;
  return ends
    .map((word) => /./u.exec(word ?? '')?.[0])
    .join('')
    .toUpperCase();
}
