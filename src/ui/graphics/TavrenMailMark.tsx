/** The brand mark: the lines of a brief, the one that needs the reader at the top. */

const BARS = [
  { y: 24, width: 64, tone: 'var(--brand-1)' },
  { y: 41, width: 40, tone: 'var(--brand-2)' },
  { y: 58, width: 58, tone: 'var(--brand-3)' },
  { y: 75, width: 44, tone: 'var(--brand-4)' },
  { y: 92, width: 34, tone: 'var(--brand-5)' },
];

export function TavrenMailMark({ size = 28, className, title }: { size?: number; className?: string; title?: string }) {
  const meaning = title ? { role: 'img', 'aria-label': title } : { 'aria-hidden': true };
  return (
    <svg className={className} width={size} height={size} viewBox="0 0 120 120" {...meaning}>
      {title && <title>{title}</title>}
      {BARS.map(({ y, width, tone }) => (
        <rect key={y} x="28" y={y} width={width} height="11" rx="5.5" fill={tone} />
      ))}
    </svg>
  );
}
