/** How the mailboxes are, at the foot of the list: it comes and goes without moving a row. */
import { useRef, type ComponentProps, type ReactNode } from 'react';
import { useFocusHeir } from './focusHeir.ts';

export interface ListStatusProps extends Omit<ComponentProps<'div'>, 'className' | 'ref'> {
  tone: 'progress' | 'warning' | 'danger';
  title: string;
  /** One line, or as much of it as there is room for. */
  text: string;
  /** Text buttons, or a figure. */
  children?: ReactNode;
  /** How much of something is done, from 0 to 1. */
  done?: number;
}

export function ListStatus({ tone, title, text, children, done, ...rest }: ListStatusProps) {
  const statusRef = useRef<HTMLDivElement>(null);
  useFocusHeir(statusRef, '[role=listbox]');
  return (
    <div role="status" {...rest} ref={statusRef} className="list-status" data-tone={tone} data-in-passing>
      {done !== undefined && <span className="list-status-done" style={{ width: `${done * 100}%` }} />}
      <strong>{title}</strong>
      {children} <p data-tooltip={text}>{text}</p>
    </div>
  );
}
