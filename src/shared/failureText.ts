/** What to tell a user of a failure: its own words, or `fallback` where it has none. */
export function failureText(failure: unknown, fallback: string): string {
  const words = failure instanceof Error ? failure.message : failure;
  return typeof words === 'string' && words.trim() !== '' ? words : fallback;
}
