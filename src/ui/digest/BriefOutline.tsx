/** Grey shapes where the brief will be. */

const CARDS = ['first', 'second', 'third', 'fourth'];

export const BriefOutline = () => (
  <div className="digest-shapes brief-outline" role="status" aria-label="Tavren is reading your mail for today’s brief">
    {CARDS.map((card) => (
      <div key={card}>
        <b />
        <b />
        <b />
      </div>
    ))}
  </div>
);
