/** How the mailboxes are, at the foot of the list: it comes and goes without moving a row. */
import type { ComponentPropsWithRef, ReactNode } from 'react';

export interface ListStatusProps extends Omit<ComponentPropsWithRef<'div'>, 'className'> {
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
  return (
    <div role="status" {...rest} className="list-status" data-tone={tone}>
      {done !== undefined && <span className="list-status-done" style={{ width: `${done * 100}%` }} />}
      <strong>{title}</strong>
      {children} <p data-tooltip={text}>{text}</p>
    </div>
  );
}
