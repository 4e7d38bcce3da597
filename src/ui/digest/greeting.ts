/** How the Digest greets: by the time of day, and by the name on one's letters. */
import { localTimeFormat } from '../../shared/localTime.ts';

export interface ShellIdentity {
  /** A name, an address, or a text that stands in for both. */
  email: string;
}

export const IDENTITY_PLACEHOLDERS: readonly string[] = ['Not connected', 'Connected account'];

function shownText(identity: ShellIdentity | undefined): string {
  const text = identity?.email.trim() ?? '';
  return IDENTITY_PLACEHOLDERS.includes(text) ? '' : text;
}

export function greetingName(identity: ShellIdentity | undefined): string | undefined {
  const text = shownText(identity);
  return text.includes('@') ? undefined : text.split(/[\s,]+/).find((word) => word !== '');
}

export function greetingWord(date: Date): string {
  const hour = date.getHours();
  if (hour < 12) return 'Good morning';
  return hour < 18 ? 'Good afternoon' : 'Good evening';
}

export const weekday = localTimeFormat({ weekday: 'long' }, 'en-GB');
const dayAndMonth = localTimeFormat({ day: 'numeric', month: 'long' }, 'en-GB');

export function buildCockpitGreeting(identity: ShellIdentity | undefined, now: Date) {
  const name = greetingName(identity) ?? shownText(identity);
  return {
    greeting: name ? `${greetingWord(now)}, ${name}` : greetingWord(now),
    dateLine: `${weekday.format(now)}, ${dayAndMonth.format(now)}`,
  };
}
