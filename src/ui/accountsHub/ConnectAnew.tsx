/** The way on where stored sign-ins can't be read any more: they are set aside, and there is room for new ones. */
import { useRef, useState } from 'react';
import { getBridge } from '../bridge/bridge.ts';
import { Button, type ButtonProps } from '../design/Button.tsx';
import { useFocusHeir } from '../design/focusHeir.ts';
import { eraseMail } from '../eraseMail.ts';
import { shownFailure } from '../shownFailure.ts';
import { toasts } from '../toast/toasts.ts';

export interface ConnectAnewProps extends Pick<ButtonProps, 'look' | 'size'> {
  /** There is room now. */
  onReady(): unknown;
}

/** After a "no" there is no error either. */
async function makeRoom(): Promise<{ ok: boolean; error?: string }> {
  const { setSignInsAside } = getBridge().accounts;
  try {
    const answer = await setSignInsAside();
    if (answer.ok || answer.reason !== 'mail_locked') return answer;
    const erased = await eraseMail();
    return erased.ok ? await setSignInsAside() : erased;
  } catch (error) {
    return { ok: false, error: shownFailure(error, 'Nothing was changed.') };
  }
}

export function ConnectAnew({ onReady, ...look }: ConnectAnewProps) {
  const [isBusy, setBusy] = useState(false);
  const ref = useRef<HTMLButtonElement>(null);
  useFocusHeir(ref, 'button');
  const setAside = async () => {
    setBusy(true);
    const answer = await makeRoom();
    if (answer.ok) await onReady();
    else if (answer.error) toasts.danger(answer.error);
    setBusy(false);
  };
  return (
    <Button {...look} ref={ref} isBusy={isBusy} onClick={() => void setAside()}>
      Connect anew
    </Button>
  );
}
