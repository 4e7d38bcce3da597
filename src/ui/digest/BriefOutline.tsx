/** Grey shapes where the brief will be. */
import { useEffect, useState } from 'react';

const WAITS = 'Your brief is made as soon as you press a key or move the pointer.';
const CARDS = ['first', 'second', 'third', 'fourth'];

const LONG_MS = 8000;
/** Mostly somebody is there at once. */
const ALONE_MS = 1500;

/** `isBegun`: false while nobody is there for whom the brief would be made. */
export function BriefOutline({ isBegun = true }: { isBegun?: boolean }) {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLong(true), isBegun ? LONG_MS : ALONE_MS);
    return () => clearTimeout(timer);
  }, [isBegun]);
  return (
    <div
      className="digest-shapes brief-outline"
      role="status"
      aria-label={isBegun ? 'Tavren is reading your mail for today’s brief' : WAITS}
    >
      {isLong && <p>{isBegun ? 'Your brief takes longer than usual. Your mail is there meanwhile.' : WAITS}</p>}
      {CARDS.map((card) => (
        <div key={card}>
          <b />
          <b />
          <b />
        </div>
      ))}
    </div>
  );
}
