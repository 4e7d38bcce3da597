/** A notice that stays above the content until its cause is gone or the user puts it away. */
import type { ComponentPropsWithRef, ReactNode } from 'react';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { IconButton } from './Button.tsx';

/**
 * `className` is left out because the banner sets its own; other attributes of a div pass through.
 */
export interface BannerProps extends Omit<ComponentPropsWithRef<'div'>, 'className'> {
  tone: 'info' | 'success' | 'warning' | 'danger';
  title?: string;
  children?: ReactNode;
  actions?: ReactNode;
  /**
   * Without it there is no close button. The banner does not hide itself: the caller has to stop
   * rendering it.
   */
  onDismiss?(): void;
}

/**
 * `rest` is spread after `role` and before `className`, so a caller can replace the role, but not
 * the look.
 */
export function Banner({ tone, title, children, actions, onDismiss, ...rest }: BannerProps) {
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      {...rest}
      className={`tavren-banner tavren-banner--${tone}`}
      data-in-passing
    >
      <TavrenIcon name={`status-${tone}`} />
      <div className="tavren-banner-text">
        {title && (
          <>
            <strong>{title}</strong>{' '}
          </>
        )}
        {children}
      </div>
      {actions && <div className="tavren-banner-actions">{actions}</div>}
      {onDismiss && <IconButton icon="close" label="Dismiss" size="small" hasTooltip={false} onClick={onDismiss} />}
    </div>
  );
}
