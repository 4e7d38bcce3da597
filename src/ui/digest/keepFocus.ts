import type { MouseEvent } from 'react';
import { moveFocus } from '../focus.ts';

/** For a button that may go with what it stands in: the keyboard stays in the Digest, and on none of the buttons to come. */
export const keepFocus = ({ currentTarget }: MouseEvent<HTMLElement>): void =>
  moveFocus(currentTarget.closest<HTMLElement>('.digest [tabindex="-1"], .tavren-peek'), { preventScroll: true });
