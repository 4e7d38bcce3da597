/** A small badge that carries a verdict, such as "no trackers", in the colour of that verdict. */
import { useThemeVariant } from './EmptyStateVisual.tsx';
import type { PlateName } from './names.ts';
import { TavrenIcon } from './TavrenIcon.tsx';

export function TavrenPlate({ name, theme }: { name: PlateName; theme?: 'dark' | 'light' }) {
  const documentTheme = useThemeVariant();
  return (
    <span className="tavren-plate" data-plate={name} data-theme-variant={theme ?? documentTheme} aria-hidden="true">
      <TavrenIcon name={name} />
    </span>
  );
}
