/**
 * A button for the pointer in a row that can be chosen. Such a row may hold nothing that takes the focus, which stays with
 * its list; the keyboard has the same elsewhere.
 */
import type { ComponentPropsWithRef } from 'react';
import { TavrenIcon, type TavrenIconProps } from '../graphics/TavrenIcon.tsx';

export interface RowButtonProps extends Omit<ComponentPropsWithRef<'span'>, 'children'> {
  label: string;
  icon: TavrenIconProps;
  /** With Shift it means what a click on the row does then: all from the last one to this. */
  leavesRangeToRow?: boolean;
  /** Without it, it says why nothing can be done. */
  onPress?: (() => void) | undefined;
}

export function RowButton({ label, icon, leavesRangeToRow, onPress, ...rest }: RowButtonProps) {
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- see above
    <span
      role="button"
      aria-label={label}
      {...rest}
      onClick={(event) => {
        if (leavesRangeToRow && event.shiftKey) return;
        event.stopPropagation();
        onPress?.();
      }}
    >
      <TavrenIcon {...icon} />
    </span>
  );
}
