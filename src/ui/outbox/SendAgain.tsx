/** A letter that may have arrived is sent again only by someone who has looked, and never by the second half of a double click. */
import { useState } from 'react';
import { Button } from '../design/Button.tsx';

export function SendAgain({ isBusy, onSend }: { isBusy: boolean; onSend(): void }) {
  const [hasLooked, setLooked] = useState(false);
  if (!hasLooked) {
    return (
      <Button size="small" disabled={isBusy} onClick={() => setLooked(true)}>
        I checked Sent
      </Button>
    );
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of the button that had the focus
    <Button autoFocus size="small" isBusy={isBusy} onClick={({ detail }) => detail <= 1 && onSend()}>
      Send again
    </Button>
  );
}
