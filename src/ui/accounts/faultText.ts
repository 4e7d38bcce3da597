/** What to show of a fault that was thrown: its own words, or `fallback` where it has none. */
export function faultText(fault: unknown, fallback: string): string {
  const words = fault instanceof Error ? fault.message : fault;
  return typeof words === 'string' && words.trim() !== '' ? words : fallback;
}
