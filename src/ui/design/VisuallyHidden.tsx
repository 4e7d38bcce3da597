/** Text for assistive technology alone. */
import type { ReactNode } from 'react';

export function VisuallyHidden({ children }: { children: ReactNode }) {
  return <span className="tavren-visually-hidden">{children}</span>;
}
