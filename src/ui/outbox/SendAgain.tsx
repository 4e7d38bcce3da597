/** A letter that may have arrived is sent again only by someone who has looked, and never by the second half of a double click. */
import { useState } from 'react';
import { Button } from '../design/Button.tsx';
import { moveFocus } from '../focus.ts';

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
    <Button ref={moveFocus} size="small" isBusy={isBusy} onClick={({ detail }) => detail <= 1 && onSend()}>
      Send again
    </Button>
  );
}
