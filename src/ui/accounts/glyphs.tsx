/** Small marks beside the providers' names. The name says it all, so no reader hears of them. */
import type { ReactNode } from 'react';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';

/**
 * The view box equals the drawn size, so the children's coordinates are pixels at this size.
 */
const Glyph = ({ children }: { children: ReactNode }) => (
  <svg viewBox="0 0 20 20" width={20} height={20} aria-hidden="true">
    {children}
  </svg>
);

/**
 * Squares of 7.5 run from 2 to 9.5 and from 10.5 to 18, which leaves a gap of 1.
 */
export const MicrosoftGlyph = () => (
  <Glyph>
    <path fill="#f25022" d="M2 2h7.5v7.5H2z" />
    <path fill="#7fba00" d="M10.5 2H18v7.5h-7.5z" />
    <path fill="#00a4ef" d="M2 10.5h7.5V18H2z" />
    <path fill="#ffb900" d="M10.5 10.5H18V18h-7.5z" />
  </Glyph>
);

/**
 * Arcs of radius 6.65 around the middle share their end points, such as 4.24 6.67 for red and
 * yellow, so a moved point must move in both.
 */
export const GoogleGlyph = () => (
  <Glyph>
    <g fill="none" strokeWidth={3}>
      <path stroke="#ea4335" d="M4.24 6.67A6.65 6.65 0 0 1 14.7 5.3" />
      <path stroke="#fbbc05" d="M4.24 13.33A6.65 6.65 0 0 1 4.24 6.67" />
      <path stroke="#34a853" d="M14.27 15.09A6.65 6.65 0 0 1 4.24 13.33" />
      <path stroke="#4285f4" d="M10.3 10h6.35A6.65 6.65 0 0 1 14.27 15.09" />
    </g>
  </Glyph>
);

export const ProtonGlyph = () => (
  <Glyph>
    <rect x={1.5} y={3.5} width={17} height={13} rx={3.5} fill="#6d4aff" />
    <path fill="none" stroke="#fff" strokeWidth={1.6} strokeLinejoin="round" d="m4.5 7.5 5.5 4.3 5.5-4.3" />
  </Glyph>
);

/**
 * Sized to match the 20 of `Glyph`.
 */
export const ImapGlyph = () => <TavrenIcon name="mail" size={20} />;
