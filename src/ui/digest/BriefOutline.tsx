/** Grey shapes where the brief will be. */
import { useEffect, useState } from 'react';

const CARDS = ['first', 'second', 'third', 'fourth'];

const LONG_MS = 8000;

export function BriefOutline() {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLong(true), LONG_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div
      className="digest-shapes brief-outline"
      role="status"
      aria-label="Tavren is reading your mail for today’s brief"
    >
      {isLong && <p>Your brief takes longer than usual. Your mail is there meanwhile.</p>}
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
