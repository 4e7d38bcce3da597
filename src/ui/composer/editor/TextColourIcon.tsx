/** The letter A over the colour that its control gives, whatever the theme. */
import { TavrenIcon, type IconSize } from '../../graphics/TavrenIcon.tsx';

/** The sizes that icons are drawn for. */
const opticalSize = (size = 24): IconSize => (size <= 16 ? 16 : size <= 20 ? 20 : 24);

export function TextColourIcon({ colour, size }: { colour: string; size?: number }) {
  const drawn = opticalSize(size);
  return (
    <span className="text-colour-icon">
      <TavrenIcon name="text-colour" size={drawn} />
      <i style={{ width: Math.round((drawn * 2) / 3), background: colour }} />
    </span>
  );
}
