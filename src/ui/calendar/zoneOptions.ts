/** The zones in which times can be shown. */
import type { SelectOption } from '../design/Field.tsx';

export const zoneName = (zone: string): string => zone.replaceAll('_', ' ');

let options: SelectOption[] | undefined;

export function zoneOptions(): readonly SelectOption[] {
  return (options ??= [
    { value: '', label: 'Device time zone' },
    // Browsers list only the zones of places.
    ...['UTC', ...Intl.supportedValuesOf('timeZone').filter((zone) => zone !== 'UTC')].map((zone) => ({
      value: zone,
      label: zoneName(zone),
    })),
  ]);
}
