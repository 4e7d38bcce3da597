/** What the engine reads of a calendar beside its account: where it lies. Secrets travel elsewhere. */
import { CALDAV_CONFIG_URL_KEY, type CalendarAccountWire, PROTON_CONFIG_URL_KEY } from '../../engine/calendar.ts';

export type CalendarProvider = CalendarAccountWire['provider'];

export const CALENDAR_PROVIDERS: readonly CalendarProvider[] = ['caldav', 'proton'];

/** Callers have checked both: whatever gets here unchecked ends here. */
export function calendarAddConfig(provider: string, calendarUrl: string): Record<string, string> {
  const url = calendarUrl.trim();
  if (url === '') throw new Error('calendarAddConfig: empty calendar URL (fail-closed)');
  switch (provider) {
    case 'caldav':
      return { [CALDAV_CONFIG_URL_KEY]: url };
    case 'proton':
      return { [PROTON_CONFIG_URL_KEY]: url };
    default:
      throw new Error(`calendarAddConfig: unknown provider '${provider}' (fail-closed)`);
  }
}
