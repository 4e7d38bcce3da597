/** One row of the sidebar. It draws again only when something that it shows has changed. */
import { memo, type CSSProperties, type ReactNode } from 'react';
import { DirectedIcon } from '../../graphics/direction.tsx';
import type { IconName } from '../../graphics/names.ts';
import type { CountMark } from './countMark.ts';
import { FolderName } from './FolderName.tsx';
import { keepEqual } from './keepEqual.ts';

export interface SidebarRowProps {
  /** By which the sidebar finds what the row stands for. */
  rowKey: string;
  label: string;
  /** The folders above it that are not drawn above it. */
  path?: string | undefined;
  icon?: IconName;
  /** In place of an icon. */
  accountColor?: string;
  depth?: number;
  mark?: CountMark | null;
  tooltip?: string | undefined;
  isCurrent?: boolean;
  /** Given for a row with others below it. */
  isOpen?: boolean | undefined;
  /** The row has no place of its own to open. */
  opensOnlyRows?: boolean;
  canTakeThreads?: boolean;
  /** What its menu is called. Without it there is none. */
  menuLabel?: string | undefined;
}

/** What a row is asked to do is heard by the list around it. */
export const SidebarRow = memo(DrawnRow, (before, next) => keepEqual(before, next) === before);

function DrawnRow(props: SidebarRowProps) {
  const { rowKey, label, path, icon, accountColor, depth = 0, mark, tooltip, isCurrent, isOpen, menuLabel } = props;
  const hasToggle = isOpen !== undefined && !props.opensOnlyRows;
  return (
    <div
      className="folder-line"
      data-row={rowKey}
      data-takes-threads={props.canTakeThreads || undefined}
      data-menu={menuLabel && 'row'}
      data-menu-label={menuLabel}
      style={depth > 0 ? ({ '--depth': depth } as CSSProperties) : undefined}
    >
      <button
        type="button"
        className="folder"
        tabIndex={-1}
        aria-current={isCurrent || undefined}
        aria-expanded={isOpen}
        data-in-passing={props.opensOnlyRows}
        data-tooltip={tooltip}
      >
        {accountColor ? (
          <i className="folder-account" style={{ background: accountColor }} />
        ) : (
          icon && <DirectedIcon name={icon} />
        )}
        <FolderName path={path} label={label} /> {mark && <Mark {...mark} />}
      </button>
      {hasToggle && (
        <button
          type="button"
          className="folder-toggle"
          tabIndex={-1}
          aria-hidden="true"
          data-does="toggle"
          data-in-passing
        >
          <DirectedIcon name={isOpen ? 'chevron-down' : 'chevron-end'} />
        </button>
      )}
    </div>
  );
}

const Mark = ({ look, text, name }: CountMark): ReactNode => (
  <span className={`folder-mark folder-mark--${look}`} role="img" aria-label={name}>
    {text}
  </span>
);
