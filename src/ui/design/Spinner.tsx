/** A short wait. Give it a label where nothing beside it says what is awaited. */

export function Spinner({ label, size = 16 }: { label?: string; size?: number }) {
  const meaning = label ? { role: 'status', 'aria-label': label } : { 'aria-hidden': true };
  return <span className="tavren-spinner" style={{ width: size, height: size }} {...meaning} />;
}
