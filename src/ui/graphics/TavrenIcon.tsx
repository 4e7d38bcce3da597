/** Draws an icon in the colour of the text around it. It says nothing to assistive technology: its control does. */
import type { ReactNode } from 'react';
import { ICONS, MIRRORED_ICONS } from './icons.ts';
import type { Direction, FilledIconName, IconName } from './names.ts';

export type IconSize = 16 | 20 | 24;

interface IconBaseProps {
  size?: IconSize;
  /** The icon's own direction, which need not be the document's. */
  direction?: Direction;
}

export type TavrenIconProps = IconBaseProps &
  ({ name: IconName; isFilled?: false } | { name: FilledIconName; isFilled: boolean });

// Thinner than the set's own line: at 16 px it is then as strong as the text beside it.
const STROKE_WIDTH: Record<IconSize, number> = { 16: 1.75, 20: 1.65, 24: 1.5 };

export function TavrenIcon({ name, size = 16, isFilled = false, direction = 'ltr' }: TavrenIconProps) {
  const Drawing = ICONS[name];
  if (!Drawing) throw new Error(`No icon is called "${name}"`);
  const look = { className: 'tavren-icon', strokeWidth: STROKE_WIDTH[size], 'aria-hidden': true, 'data-icon': name };
  const redrawn = isFilled && name === 'select' ? FILLED_SELECT : direction === 'rtl' && RIGHT_TO_LEFT[name];
  if (redrawn) {
    return (
      <svg {...look} width={size} height={size} viewBox="0 0 24 24" fill="none" stroke="currentColor">
        {redrawn}
      </svg>
    );
  }
  return (
    <Drawing
      {...look}
      size={size}
      fill={isFilled ? 'currentColor' : 'none'}
      style={direction === 'rtl' && MIRRORED_ICONS.has(name) ? { transform: 'scaleX(-1)' } : undefined}
    />
  );
}

const FILLED_SELECT = (
  <>
    <circle cx="12" cy="12" r="10" fill="currentColor" />
    <path d="m16 9-5.5 5.5L8 12" stroke="var(--color-surface)" strokeWidth="2.25" />
  </>
);

// Mirroring it would turn its digits round as well.
const RIGHT_TO_LEFT: Partial<Record<IconName, ReactNode>> = {
  'list-numbered': (
    <>
      <path d="M13 5H3M13 12H3M13 19H3" />
      <path d="M18 4h1v5M18 9h2M20.5 20h-3.1c0-1 2.6-1.925 2.6-3.5a1.5 1.5 0 0 0-2.6-1.02" />
    </>
  ),
};
