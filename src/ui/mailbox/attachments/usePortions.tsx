/** Draws the first files of a long list, and others when they are asked for: a letter may bring a hundred thousand. */
import { useState, type ReactElement } from 'react';
import { moveFocus } from '../../focus.ts';

const PORTION = 100;

export function usePortions<File>(files: readonly File[]): { shown: readonly File[]; more: ReactElement | false } {
  const [count, setCount] = useState(PORTION);
  const left = files.length - count;
  return {
    shown: files.slice(0, count),
    more: left > 0 && (
      <li className="attach-note">
        <button
          type="button"
          className="text-button"
          onClick={({ currentTarget }) => {
            // The next step of the Tab key leads to the first that comes.
            moveFocus(currentTarget.closest('li')?.previousElementSibling?.querySelector('button'));
            setCount(count + PORTION);
          }}
        >
          {`Show more files (${left.toLocaleString('en-GB')} left)`}
        </button>
      </li>
    ),
  };
}
