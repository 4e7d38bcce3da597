/** The direction of the document, for icons that point along the text. The layout is the same in either. */
import { createContext, useContext, type ReactNode } from 'react';
import type { Direction } from './names.ts';
import { TavrenIcon, type TavrenIconProps } from './TavrenIcon.tsx';

export const DirectionContext = createContext<Direction>('ltr');

export function DirectionProvider({ dir, children }: { dir: Direction; children: ReactNode }) {
  return <DirectionContext value={dir}>{children}</DirectionContext>;
}

/** An icon in the document's direction. */
export function DirectedIcon(props: TavrenIconProps) {
  return <TavrenIcon {...props} direction={useContext(DirectionContext)} />;
}
