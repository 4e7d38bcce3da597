/** Reads a time of day as people type it: "9", "930", "9:30" and "09.30". */
export function readClockTime(typed: string): string | null {
  const found = /^(\d{1,2})[:.h ](\d{0,2})$/.exec(typed.trim()) ?? /^(\d{1,2})(\d\d)?$/.exec(typed.trim());
  const [hour, minute] = [Number(found?.[1] ?? NaN), Number(found?.[2] ?? 0)];
  if (!(hour < 24 && minute < 60)) return null;
  return [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
}
