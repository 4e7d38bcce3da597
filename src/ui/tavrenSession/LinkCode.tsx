/** The code with which a sign-in is approved in the browser, or on a phone that reads it from the screen. */
import { encode } from 'uqr';
import type { RenderableLink } from '../../../bridge/auth.ts';
import { Button } from '../design/Button.tsx';
import { Spinner } from '../design/Spinner.tsx';
import { moveFocus } from '../focus.ts';

/**
 * `moveFocus` is handed over as the ref itself. Being the same function at each render, it is
 * called when the element appears and not again on later renders, as an inline arrow would be.
 * `tabIndex={-1}` lets a script focus the group without making it a stop for Tab.
 */
export function LinkCode({ link, onCancel }: { link: RenderableLink; onCancel(): void }) {
  return (
    <div ref={moveFocus} className="tavren-link" role="group" aria-label="Approve this sign-in" tabIndex={-1}>
      <p>Continue in your browser, or scan this with a phone that is signed in to Tavren.</p>
      <QrCode text={link.verificationUriComplete} />
      <p className="tavren-link-code">
        <span className="tavren-visually-hidden">Code: </span>
        {link.userCode}
      </p>
      {link.matchCode && (
        <p className="tavren-step-note">
          Approve only where you also see <strong>{link.matchCode}</strong>.
        </p>
      )}
      <p className="tavren-link-wait" role="status">
        <Spinner />
        Waiting for your approval…
      </p>
      <Button onClick={onCancel}>Cancel</Button>
    </div>
  );
}

/** Cameras want some empty room around it. */
const MARGIN = 3;

function QrCode({ text }: { text: string }) {
  // The margin is already part of `data` and `size`, so the drawing below adds no offset: the
  // code's first dark module lies at 3, 3.
  const { data, size } = encode(text, { border: MARGIN });
  // One unit square for each dark module, all in a single path: column 3, row 3 gives `M3
  // 3h1v1h-1z`. Light modules give an empty array, which `flatMap` drops.
  const squares = data.flatMap((row, y) => row.flatMap((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : [])));
  return (
    <svg className="tavren-qr" role="img" aria-label="QR code of the sign-in page" viewBox={`0 0 ${size} ${size}`}>
      <path d={squares.join('')} />
    </svg>
  );
}
