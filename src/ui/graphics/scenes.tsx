/** The drawings of the larger pictures. Their colours come from the theme variant that `graphics.css` sets. */
import type { ReactNode } from 'react';
import type { SceneName } from './names.ts';

/**
 * The width and height span the coordinates that the drawing is made in. The drawing is bare
 * shapes with no `svg` element of its own, so whoever shows it has to supply one. Several open
 * paths set only a stroke and take fill and stroke width from their surroundings; under SVG's
 * initial black fill they would come out as solid shapes.
 */
interface Scene {
  width: number;
  height: number;
  drawing: ReactNode;
}

/**
 * These are references, not colours: the browser resolves them where the drawing stands, so a
 * change of theme recolours it without building the elements anew.
 */
const SOFT = 'var(--scene-soft)';
const PAPER = 'var(--scene-paper)';
const LINE = 'var(--scene-line)';
const FAINT = 'var(--scene-faint)';
const ACCENT = 'var(--scene-accent)';
/**
 * Used for the marks that lie on an `ACCENT` disc, so the two have to stand out from each other in
 * each theme.
 */
const GROUND = 'var(--scene-ground)';

/**
 * Reaches from 4 to 92 in the 96 unit square, which leaves a margin of 4 on each side. It has to
 * come first in a drawing, because SVG paints later shapes over earlier ones.
 */
const Disc = () => <circle cx="48" cy="48" r="44" fill={SOFT} />;

/** A small round seal over the corner of a drawing, with a mark in it. */
const Seal = ({ x, y, r = 11, mark }: { x: number; y: number; r?: number; mark: string }) => (
  <g transform={`translate(${x} ${y})`}>
    <circle r={r + 3} fill={SOFT} />
    <circle r={r} fill={ACCENT} />
    <path d={mark} transform={`scale(${r / 11})`} stroke={GROUND} strokeWidth="2.2" fill="none" />
  </g>
);

/**
 * Marks are drawn around the point 0,0, because `Seal` moves them to its centre, and are sized for
 * a radius of 11. A larger seal scales them, stroke included: at radius 17 the factor is about
 * 1.55, so the stroke of 2.2 becomes 3.4.
 */
const PLUS = 'M0-4.5v9M-4.5 0h9';
/**
 * Runs from (-4.6, 0.3) down to (-1.5, 3.5) and up to (4.5, -3.1), since the pairs after the first
 * are relative steps.
 */
const CHECK = 'm-4.6.3 3.1 3.2 6-6.6';

/** Lines of writing, the first of them the strongest. */
const TextLines = ({ x, y, widths, gap = 7 }: { x: number; y: number; widths: number[]; gap?: number }) => {
  // Each width becomes one horizontal stroke: x 35, y 33, gap 8.5 and widths 26 and 17 give `M35
  // 33h26` and `M35 41.5h17`. The first has a path to itself for its stronger colour. The others
  // can be joined into one path because each starts with an absolute `M`. With a single width the
  // second path is empty and draws nothing.
  const [first, ...others] = widths.map((width, line) => `M${x} ${y + line * gap}h${width}`);
  return (
    <g strokeWidth="2.4">
      <path d={first} stroke={LINE} />
      <path d={others.join('')} stroke={FAINT} />
    </g>
  );
};

/**
 * `Disc` and the coordinates of these drawings are made for this square; the large drawings bring
 * their own ellipse as background instead.
 */
const small = (drawing: ReactNode): Scene => ({ width: 96, height: 96, drawing });
const large = (drawing: ReactNode): Scene => ({ width: 240, height: 160, drawing });

/**
 * The record type asks for a drawing for each `SceneName`, so a new name does not compile until it
 * has one here. The elements are made once, when the module loads, and shared by all renderings.
 * Order within a drawing matters: in `onboarding-welcome` the back of the envelope comes before
 * the letter and its front after it, and the front's paper fill is what hides the letter's lower
 * part.
 */
export const SCENES: Record<SceneName, Scene> = {
  'empty-no-mailbox': small(
    <>
      <Disc />
      <rect x="20" y="30" width="54" height="38" rx="6" fill={PAPER} stroke={LINE} />
      <path d="m21.5 34 21.3 16.2a7 7 0 0 0 8.4 0L72.5 34" stroke={LINE} />
      <Seal x={73} y={67} mark={PLUS} />
    </>,
  ),
  'empty-inbox-zero': small(
    <>
      <Disc />
      <path d="M35 47a13 13 0 0 1 26 0" fill={ACCENT} />
      <path d="M48 24v4.5M31.7 30.7l3.2 3.2M64.3 30.7l-3.2 3.2M25 47h3.5M67.5 47H71" stroke={ACCENT} />
      <path
        d="M22 53h13.5a3 3 0 0 1 2.6 1.5l2.3 4a3 3 0 0 0 2.6 1.5h10a3 3 0 0 0 2.6-1.5l2.3-4a3 3 0 0 1 2.6-1.5H74v13a6 6 0 0 1-6 6H28a6 6 0 0 1-6-6z"
        fill={PAPER}
        stroke={LINE}
      />
    </>,
  ),
  'digest-clear': small(
    <>
      <Disc />
      <rect x="27" y="21" width="42" height="53" rx="6" fill={PAPER} stroke={LINE} />
      <TextLines x={35} y={33} widths={[26, 17, 22, 12]} gap={8.5} />
      <Seal x={67} y={69} mark={CHECK} />
    </>,
  ),
  'ai-gated': small(
    <>
      <Disc />
      <path
        d="M29 24h38a7 7 0 0 1 7 7v24a7 7 0 0 1-7 7H45.5L34 71.5V62h-5a7 7 0 0 1-7-7V31a7 7 0 0 1 7-7z"
        fill={PAPER}
        stroke={LINE}
      />
      <TextLines x={32} y={35.5} widths={[27, 32, 16]} gap={8} />
      <g transform="translate(70 65)">
        <circle r="14" fill={SOFT} />
        <circle r="11" fill={ACCENT} />
        <rect x="-4.5" y="-1.3" width="9" height="6.5" rx="1.5" fill={GROUND} />
        <path d="M-2.6-1.3v-2a2.6 2.6 0 0 1 5.2 0v2" stroke={GROUND} strokeWidth="1.7" />
      </g>
    </>,
  ),
  'onboarding-welcome': large(
    <>
      <ellipse cx="120" cy="84" rx="104" ry="70" fill={SOFT} />
      <g transform="rotate(-7 62 78)">
        <rect x="32" y="48" width="58" height="56" rx="7" fill={PAPER} stroke={FAINT} />
        <path d="M32 62h58M47 43v9M75 43v9" stroke={FAINT} />
        <rect x="41" y="70" width="10" height="9" rx="2" fill={FAINT} />
        <rect x="56" y="70" width="10" height="9" rx="2" fill={ACCENT} />
      </g>
      <g transform="rotate(7 178 78)">
        <rect x="150" y="48" width="58" height="56" rx="7" fill={PAPER} stroke={FAINT} />
        <circle cx="182" cy="66" r="7" fill={FAINT} />
        <path d="M170 90a12 12 0 0 1 24 0" fill={FAINT} />
      </g>
      <path d="m72 76 41.5-31a11 11 0 0 1 13 0L168 76v49a8 8 0 0 1-8 8H80a8 8 0 0 1-8-8z" fill={SOFT} stroke={LINE} />
      <path d="M84 36a6 6 0 0 1 6-6h60a6 6 0 0 1 6 6v60H84z" fill={PAPER} stroke={LINE} />
      <TextLines x={96} y={46} widths={[44, 28, 38, 32]} gap={9.5} />
      <path d="m72 77 41 29.5a12 12 0 0 0 14 0L168 77v48a8 8 0 0 1-8 8H80a8 8 0 0 1-8-8z" fill={PAPER} stroke={LINE} />
    </>,
  ),
  'onboarding-done': large(
    <>
      <ellipse cx="120" cy="84" rx="104" ry="70" fill={SOFT} />
      <path d="M28 66h26M20 82h30M34 98h18" stroke={FAINT} strokeWidth="2.4" />
      <rect x="68" y="44" width="104" height="74" rx="9" fill={PAPER} stroke={LINE} />
      <path d="m71 50 41.5 31a13 13 0 0 0 15 0L169 50" stroke={LINE} />
      <Seal x={170} y={114} r={17} mark={CHECK} />
    </>,
  ),
};
