/** Buttons: one primary at most in a view, plain for the rest, quiet where a frame would be noise. */
import type { ComponentPropsWithRef, MouseEvent } from 'react';
import { DirectedIcon } from '../graphics/direction.tsx';
import type { IconName } from '../graphics/names.ts';
import type { IconSize } from '../graphics/TavrenIcon.tsx';
import { Spinner } from './Spinner.tsx';

interface ButtonBaseProps extends ComponentPropsWithRef<'button'> {
  look?: 'primary' | 'plain' | 'quiet' | 'danger';
  size?: 'medium' | 'small';
  /** Shows that the work goes on and takes no second click, but keeps the focus where it is. */
  isBusy?: boolean;
}

export interface ButtonProps extends ButtonBaseProps {
  icon?: IconName;
}

function buttonProps({ look = 'plain', size = 'medium', isBusy, className, onClick, ...rest }: ButtonBaseProps) {
  const ignoreClick = (event: MouseEvent) => event.preventDefault();
  return {
    type: 'button' as const,
    ...rest,
    className: ['tavren-button', `tavren-button--${look}`, `tavren-button--${size}`, className]
      .filter(Boolean)
      .join(' '),
    onClick: isBusy ? ignoreClick : onClick,
    ...(isBusy && { 'aria-disabled': true, 'aria-busy': true }),
  };
}

export function Button({ icon, children, ...rest }: ButtonProps) {
  return (
    <button {...buttonProps(rest)}>
      {rest.isBusy ? <Spinner /> : icon && <DirectedIcon name={icon} />}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ButtonBaseProps, 'children'> {
  icon: IconName;
  iconSize?: IconSize;
  /** What it does, for its tooltip and its accessible name. */
  label: string;
  shortcut?: string;
  /** For a button that stays down. */
  isPressed?: boolean;
  hasTooltip?: boolean;
}

export function IconButton({
  icon,
  iconSize = 16,
  label,
  shortcut,
  isPressed,
  hasTooltip = true,
  ...rest
}: IconButtonProps) {
  const { className, ...props } = buttonProps({ look: 'quiet', ...rest });
  return (
    <button
      aria-label={label}
      aria-pressed={isPressed}
      data-tooltip={hasTooltip ? label : undefined}
      data-tooltip-shortcut={hasTooltip ? shortcut : undefined}
      {...props}
      className={`${className} tavren-button--icon`}
    >
      {rest.isBusy ? <Spinner /> : <DirectedIcon name={icon} size={iconSize} />}
    </button>
  );
}
