/** The mark before a command. */
import { DirectedIcon } from '../graphics/direction.tsx';
import type { IconName } from '../graphics/names.ts';

export function CommandGlyph({ glyph }: { glyph: string }) {
  // With "icon:search" the icon named search is drawn; other glyphs are shown as text, hidden from
  // screen readers.
  if (!glyph.startsWith('icon:')) return <span aria-hidden="true">{glyph}</span>;
  return <DirectedIcon name={glyph.slice('icon:'.length) as IconName} size={16} />;
}
